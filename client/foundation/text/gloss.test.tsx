/*
 * Tests how labels with an Urdu trade word in brackets are split and rendered, and how a shop's
 * own label replaces a built-in text.
 */
import { act, render } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { applyCpidLabel } from './cpid.ts'
import { GlossText, glossTerms, LabelExplanation, splitGloss } from './gloss.tsx'
import { switchLanguage, translator } from './translator.ts'

// A term needs text and a space before its bracket, and must not contain brackets itself.
test.each([
  ['I will get (lene hain)', 'lene hain'],
  ['To whom (kis ko)', undefined],
  ['I will get(lene hain)', undefined],
  ['(lene hain)', undefined],
  ['Money (in (lena))', undefined],
  ['Save', undefined],
])('the Urdu trade word in the label "%s" is %s', (text, term) => {
  expect(splitGloss(text).term).toBe(term)
  const { container } = render(<GlossText text={text} />)
  expect(container.textContent).toBe(text)
  // Without a term, both sides are undefined.
  expect(container.querySelector('[data-gloss]')?.textContent).toBe(term && `(${term})`)
  // This count has to be changed along with the terms in `glossTerms`.
  expect(glossTerms.size).toBe(26)
})

test('an explanation with `englishOnly` is shown in English, but not in Roman Urdu', () => {
  const { container } = render(<LabelExplanation k="say.gotShort" englishOnly />)
  const read = (language: 'en' | 'roman') => {
    act(() => switchLanguage(language))
    return container.textContent
  }
  expect([read('en'), read('roman')]).toEqual(['Udhaar ke paise wapas mile', ''])
})

test('a shop’s own name for CP ID is used in every language until the shop removes it', () => {
  const redraw = vi.spyOn(translator, 'redrawTexts')
  const read = () => [translator.lookup('stock.pta.cpid', 'en'), translator.lookup('wa.pta.cpid', 'ur')]
  applyCpidLabel(' Patch ')
  // After trimming, this label equals the stored one, so `applyCpidLabel` returns before it
  // redraws.
  applyCpidLabel('Patch')
  expect(read()).toEqual(['Patch', 'Patch'])
  expect(redraw).toHaveBeenCalledTimes(1)
  // A label of spaces is trimmed to nothing, which deletes the shop's words.
  applyCpidLabel('  ')
  expect(read()).toEqual(['CP ID', 'CP ID'])
})

test('the long Urdu word for exchange is split by an invisible character, so that it doesn’t rise above its line', () => {
  const { container } = render(<GlossText text="نیا ایکسچینج" />)
  // The zero-width non-joiner keeps the letters on its two sides from joining.
  expect(container.textContent).toBe('نیا ایکس\u200cچینج')
})
