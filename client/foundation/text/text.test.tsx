/*
 * Checks how texts reach the screen: the choice of language, the filling of placeholders, the
 * invisible direction marks and the English singular. The language is shared state outside the
 * components, so tests that depend on it switch it themselves, inside `act` when a component has
 * to redraw.
 */
import { act, fireEvent, render } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { handleCopy } from './invisibleMarks.ts'
import { singular } from './singular.ts'
import { currentTranslator, fillIn, switchLanguage } from './translator.ts'
import { useUiLanguage } from './uiLanguage.ts'

function Sample() {
  const { pick, dir } = useUiLanguage()
  // The last text exists in Urdu alone, to show what the other languages fall back to.
  return [pick('common.save'), pick({ en: 'Bill 7', ur: 'بل 7' }), pick({ ur: 'صرف اردو' }), dir].join(' | ')
}

test('a screen shows the chosen language, or another language if a text isn’t translated', () => {
  const { container } = render(<Sample />)
  const shows = (language: 'en' | 'roman' | 'ur') => {
    act(() => switchLanguage(language))
    return container.textContent
  }
  expect(shows('ur')).toBe('محفوظ کریں | بل 7 | صرف اردو | rtl')
  expect(shows('en')).toBe('Save | Bill 7 | صرف اردو | ltr')
  // Without a Roman Urdu version, the English one is shown.
  expect(shows('roman')).toContain('| Bill 7 |')
  expect(document.documentElement.dir).toBe('ltr')
})

test('values keep their order inside an Urdu text', () => {
  expect(fillIn('{{n}} of {{n}}, {{who}}', { n: 3, who: 'Ali' })).toBe('3 of 3, Ali')
  // The value is isolated together with its "Rs.", joined by a no-break space. A placeholder
  // without a value stays as it is.
  expect(fillIn('Rs. {{n}} باقی، {{x}}', { n: 500 })).toBe('\u2068Rs.\u00a0500\u2069 باقی، {{x}}')
  expect(fillIn('Rs. {{a}} – {{b}}', { a: '46,500', b: '47,000' })).toBe('Rs. 46,500 – 47,000')
  // A word joiner after each hyphen keeps the date in one piece.
  expect(fillIn('اگلی تاریخ: {{day}}', { day: '18-01-2027' })).toBe(
    'اگلی تاریخ: \u206818-\u206001-\u20602027\u2069',
  )
  expect(fillIn('بیٹری {{n}}%', { n: 90 })).toBe('بیٹری \u206890%\u2069')
})

test('invisible direction marks are only in texts on the screen, not in copied texts or messages', () => {
  act(() => switchLanguage('ur'))
  const plain = currentTranslator()('remind.sentN', { n: 7 })
  // The pattern also forbids an opening brace, so it fails if the placeholder wasn't filled.
  expect(plain).toMatch(/^[^\u2068\u2069{]*7[^\u2068\u2069{]*$/)

  const { container } = render(<p>{fillIn(currentTranslator()('remind.sentN'), { n: 7 })}</p>)
  // Proves that the shown text has marks. Without them `handleCopy` returns early and never calls
  // `setData`.
  expect(container.textContent).not.toBe(plain)
  document.getSelection()!.selectAllChildren(container)
  container.addEventListener('copy', handleCopy)
  const setData = vi.fn()
  fireEvent.copy(container, { clipboardData: { setData } })
  expect(setData).toHaveBeenCalledWith('text/plain', plain)
})

const Late = ({ count }: { count: number }) => useUiLanguage().pick('counter.lendLate', count)

test('a text with a count of 1 uses the singular', () => {
  const counted = (language: 'en' | 'ur', count: number) => {
    act(() => switchLanguage(language))
    return render(<Late count={count} />).container.textContent
  }
  // The noun is adjusted although the text itself doesn't show the number.
  expect([counted('en', 1), counted('en', 2)]).toEqual([
    'person late returning len-den',
    'people late returning len-den',
  ])
  expect(counted('ur', 1)).toBe(counted('ur', 2))
  expect(singular('Returns')).toBe('Return')
  // The whole value must be 1, so 11 keeps its plural.
  expect(fillIn('{{n}} days ago, {{m}} entries', { n: 1, m: 11 })).toBe('1 day ago, 11 entries')
  // Nouns in "ches" lose "es", not just the "s".
  expect(fillIn('{{n}} smartwatches', { n: 1 })).toBe('1 smartwatch')
  act(() => switchLanguage('en'))
})
