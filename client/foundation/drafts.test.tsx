import { act, cleanup, fireEvent, renderHook, screen } from '@testing-library/react'
import { useState } from 'react'
import { type InitialEntry, MemoryRouter, Route, Routes, useLocation, useNavigate } from 'react-router'
import { afterEach, expect, test, vi } from 'vitest'
import { signIn } from '../testing/server.ts'
import { useSession } from './connection/session.ts'
import * as drafts from './drafts.ts'
import { useWizardStep } from './wizardStep.ts'

afterEach(() => vi.useRealTimers())

/** A tab with the history that the addresses stand for, and one long form at `/sale/new`. */
function openTab(entries: InitialEntry[] = ['/']) {
  const { result } = renderHook(
    () => {
      return { location: useLocation(), go: useNavigate() }
    },
    {
      wrapper: ({ children }) => (
        <MemoryRouter initialEntries={entries}>
          {children}
          <Routes>
            <Route path="/sale/new" element={<Screen />} />
            <Route path="*" element={null} />
          </Routes>
        </MemoryRouter>
      ),
    },
  )
  return {
    go: (to: string | number) => act(() => void result.current.go(to as string)),
    entry: () => result.current.location,
  }
}
const Screen = () => <Form key={drafts.useFormKey()} />
/** What the open form would send. */
let entry: drafts.DraftedEntry
function Form() {
  entry = drafts.useDraftedEntry('sale.')
  const [value, setValue] = drafts.useDraftState('sale.lines', 'empty')
  return <input value={value} onChange={({ target }) => setValue(target.value)} />
}
const field = () => screen.getByRole<HTMLInputElement>('textbox')
const fill = (value: string) => fireEvent.change(field(), { target: { value } })

test.each([
  { minutes: 10, opensWith: 'one phone' },
  { minutes: 31, opensWith: 'empty' },
])('a form reloaded after $minutes minutes opens with: $opensWith', ({ minutes, opensWith }) => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const tab = openTab()
  tab.go('/sale/new')
  // The wizard's next step.
  tab.go('/sale/new?step=2')
  fill('one phone')
  vi.setSystemTime(Date.now() + minutes * 60_000)
  cleanup()
  openTab([tab.entry()])
  expect(field().value).toBe(opensWith)
})

test('what was typed on a page that stayed open over night is there in the new release, but an edit is loaded anew', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const tab = openTab(['/sale/new'])
  fill('one phone')
  const openReplacedBill = (initialValue: string) =>
    renderHook(() => drafts.useDraftState('sale.replaces', initialValue)).result.current[0]
  openReplacedBill('bill 7')
  expect(openReplacedBill('loaded anew')).toBe('bill 7')
  vi.setSystemTime(Date.now() + 9 * 3_600_000)
  cleanup()
  drafts.takeOverDrafts()
  openTab([tab.entry()])
  expect(field().value).toBe('one phone')
  expect(openReplacedBill('loaded anew')).toBe('loaded anew')
  // The half hour begins again, but only once.
  vi.setSystemTime(Date.now() + 31 * 60_000)
  cleanup()
  drafts.takeOverDrafts()
  openTab([tab.entry()])
  expect(field().value).toBe('empty')
})

test('a draft is there for its own user alone, and gone once another one has signed in', () => {
  const stored = () => Object.keys(sessionStorage).filter((key) => key.startsWith('draft:'))
  signIn({ id: 'bilal' })
  const tab = openTab(['/sale/new'])
  fill('40,000')
  drafts.presetDrafts('sale.', { lines: "Bilal's" })
  tab.go('/stock')
  signIn({ id: 'ali' })
  expect(stored()).toEqual([])
  tab.go('/sale/new')
  expect(field().value).toBe('empty')
})

test('a draft stays in the branch in which it was begun', () => {
  const work = (shop: string) => act(() => useSession.getState().setActiveShop(shop))
  signIn({}, ['mall', 'saddar'])
  const tab = openTab(['/sale/new'])
  fill('one phone')
  tab.go('/more/settings')
  work('saddar')
  tab.go(-1)
  expect(field().value).toBe('empty')
  work('mall')
  expect(field().value).toBe('one phone')
})

test('an entry keeps its key for as long as its draft lives, and no longer', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const tab = openTab(['/sale/new'])
  const { key } = entry
  // A first try, whose answer is lost.
  entry.key = key
  vi.setSystemTime(Date.now() + 25 * 60_000)
  fill('one phone')
  vi.setSystemTime(Date.now() + 25 * 60_000)
  cleanup()
  openTab([tab.entry()])
  expect([field().value, entry.key]).toEqual(['one phone', key])

  act(() => entry.end())
  cleanup()
  openTab([tab.entry()])
  expect(field().value).toBe('empty')
  expect(entry.key).not.toBe(key)
})

test('the question whether it is the same entry comes again after a reload, until the entry has ended', () => {
  const tab = openTab(['/sale/new'])
  fill('a cable')
  // The last customer bought the same, and the answer to his sale is still on the way.
  Object.assign(entry, { isTypedAnew: true, key: 'his' })
  cleanup()
  openTab([tab.entry()])
  expect(entry).toMatchObject({ isTypedAnew: true, key: 'his' })
  entry.end()
  expect(entry.isTypedAnew).toBe(false)
})

test('a late answer ends its own entry, not the one that stands in the form by then', () => {
  const tab = openTab(['/sale/new'])
  const late = entry
  tab.go('/stock')
  tab.go('/sale/new')
  fill('the next customer')
  late.end()
  fill('his phone')
  cleanup()
  openTab([tab.entry()])
  expect(field().value).toBe('his phone')
})

test('going back to a form finds it as it was left, and opening it anew an empty one', () => {
  const tab = openTab()
  tab.go('/sale/new')
  fill('24 phones')
  tab.go('/stock')
  tab.go('/sale/new')
  expect(field().value).toBe('empty')
  fill('a cable')
  entry.end()
  tab.go('/')
  tab.go(-1)
  expect(field().value).toBe('empty')
  tab.go(-2)
  expect(field().value).toBe('24 phones')
})

test('the menu goes on with an open form, but in the middle of an edit it means a new one', () => {
  const tab = openTab()
  tab.go('/sale/new')
  fill('one phone')
  tab.go('/sale/new')
  expect(field().value).toBe('one phone')
  tab.go('/sales/7')
  tab.go('/sale/new?replace=7')
  fill('bill 7')
  tab.go('/sale/new?replace=7&step=2')
  tab.go('/sale/new')
  expect(field().value).toBe('empty')
  tab.go(-1)
  expect(field().value).toBe('bill 7')
})

test('a saved form leaves no draft while it stays open, until it takes the next entry', () => {
  openTab(['/sale/new'])
  fill('one phone')
  const stored = () => Object.entries(sessionStorage).filter(([key]) => key.includes('sale.'))
  expect(stored()).toHaveLength(1)
  entry.end()
  fill('thank you')
  expect(stored()).toEqual([])
  entry.begin()
  fill('the next one')
  expect(stored()).toContainEqual([expect.stringContaining('sale.lines'), '"the next one"'])
})

test('a form handed over filled in is so once', () => {
  const tab = openTab()
  drafts.presetDrafts('sale.', { lines: 'from WhatsApp' })
  tab.go('/sale/new')
  expect(field().value).toBe('from WhatsApp')
  tab.go('/stock')
  tab.go('/sale/new')
  expect(field().value).toBe('empty')
})

test('a field without a key is never stored', () => {
  renderHook(() => drafts.useDraftState(null, 'one phone'))
  expect(sessionStorage).toHaveLength(0)
})

/** A wizard of three steps, the last of them done. */
function openWizard(address: string, firstStep = 0) {
  const { result } = renderHook(
    () => {
      const [step, setStep] = useState(firstStep)
      return {
        step,
        ...useLocation(),
        browser: useNavigate(),
        ...useWizardStep(step, setStep, 2),
      }
    },
    {
      wrapper: ({ children }) => <MemoryRouter initialEntries={['/stock', address]}>{children}</MemoryRouter>,
    },
  )
  return {
    go: (step: number) => act(() => result.current.go(step)),
    back: () => act(() => result.current.back!()),
    browser: (by: number) => act(() => void result.current.browser(by)),
    hasBack: () => result.current.back !== undefined,
    at: () => `${result.current.step}${result.current.search}`,
    path: () => result.current.pathname,
    entry: () => result.current.key,
  }
}

test('the browser’s back and forward walk through a wizard, as far as it was filled in', () => {
  const wizard = openWizard('/sale/new?party=7')
  expect(wizard.hasBack()).toBe(false)
  wizard.go(1)
  expect(wizard.at()).toBe('1?party=7&step=2')
  wizard.browser(-1)
  expect(wizard.at()).toBe('0?party=7')
  wizard.browser(1)
  expect(wizard.at()).toBe('1?party=7&step=2')
  wizard.back()
  expect(wizard.at()).toBe('0?party=7')
  wizard.go(1)
  wizard.go(2)
  expect(wizard.at()).toBe('2?party=7')
  expect(wizard.hasBack()).toBe(false)
  // None of its own steps lies between the receipt and the screen before.
  wizard.browser(-1)
  expect(wizard.path()).toBe('/stock')
})

test('what is added to an open step makes no new entry: a reload at that moment would not find the form again', () => {
  const wizard = openWizard('/sale/new')
  wizard.go(1)
  const entry = wizard.entry()
  wizard.go(1)
  expect(wizard.entry()).toBe(entry)
})

test('a wizard restored on its second step goes back to the first, not out of the wizard', () => {
  const wizard = openWizard('/sale/new?step=2', 1)
  wizard.back()
  expect(wizard.at()).toBe('0')
})

test('a step that was never reached is not opened, and going back from the next one stays in the wizard', () => {
  const wizard = openWizard('/sale/new?step=2')
  expect(wizard.at()).toBe('0')
  wizard.go(1)
  wizard.back()
  expect(wizard.at()).toBe('0')
})
