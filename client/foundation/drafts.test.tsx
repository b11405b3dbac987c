import { act, cleanup, fireEvent, renderHook, screen } from '@testing-library/react'
import { useState } from 'react'
import { type InitialEntry, MemoryRouter, Route, Routes, useLocation, useNavigate } from 'react-router'
import { afterEach, expect, test, vi } from 'vitest'
import { signIn } from '../testing/server.ts'
import { useSession } from './connection/session.ts'
import * as drafts from './drafts.ts'
import { useWizardStep } from './wizardStep.ts'

afterEach(() => vi.useRealTimers())

/** Opens a tab with the given browser history, and a form with a draft at `/sale/new`. */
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
/** The entry of the open form. */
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
  // The next step of a wizard changes the URL, but keeps the draft.
  tab.go('/sale/new?step=2')
  fill('one phone')
  vi.setSystemTime(Date.now() + minutes * 60_000)
  cleanup()
  openTab([tab.entry()])
  expect(field().value).toBe(opensWith)
})

test('unsaved input survives an update of a page that was open overnight, but a bill being edited is loaded again', () => {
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
  // After the update, the draft lasts for another half hour. A second reload doesn't extend it.
  vi.setSystemTime(Date.now() + 31 * 60_000)
  cleanup()
  drafts.takeOverDrafts()
  openTab([tab.entry()])
  expect(field().value).toBe('empty')
})

test('a draft is deleted when another user signs in', () => {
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
  const switchShop = (shop: string) => act(() => useSession.getState().setActiveShop(shop))
  signIn({}, ['mall', 'saddar'])
  const tab = openTab(['/sale/new'])
  fill('one phone')
  tab.go('/more/settings')
  switchShop('saddar')
  tab.go(-1)
  expect(field().value).toBe('empty')
  switchShop('mall')
  expect(field().value).toBe('one phone')
})

test('an entry keeps its idempotency key as long as its draft exists, and the next entry gets a new key', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const tab = openTab(['/sale/new'])
  const { key } = entry
  // Simulates a first try without an answer: `sendEntry` assigns the key, which also stores it in the draft.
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

test('a reloaded form still marks its entry as a possible duplicate, until the entry is saved', () => {
  const tab = openTab(['/sale/new'])
  fill('a cable')
  // The last customer bought the same, and his sale has no answer yet. So this sale gets the key of his sale.
  Object.assign(entry, { isTypedAnew: true, key: 'his' })
  cleanup()
  openTab([tab.entry()])
  expect(entry).toMatchObject({ isTypedAnew: true, key: 'his' })
  entry.end()
  expect(entry.isTypedAnew).toBe(false)
})

test('a late answer ends only its own entry, not the next entry in the same form', () => {
  const tab = openTab(['/sale/new'])
  const unansweredEntry = entry
  tab.go('/stock')
  tab.go('/sale/new')
  fill('the next customer')
  unansweredEntry.end()
  fill('his phone')
  cleanup()
  openTab([tab.entry()])
  expect(field().value).toBe('his phone')
})

test('going back to a form restores its draft, but opening the form again shows it empty', () => {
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

test('the menu continues an open form, but opens an empty form while a bill is being edited', () => {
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

test('a saved form stores no draft until its next entry begins', () => {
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

test('prefilled values appear only the first time a form is opened', () => {
  const tab = openTab()
  drafts.presetDrafts('sale.', { lines: 'from WhatsApp' })
  tab.go('/sale/new')
  expect(field().value).toBe('from WhatsApp')
  tab.go('/stock')
  tab.go('/sale/new')
  expect(field().value).toBe('empty')
})

test('a field without a draft key is never stored', () => {
  renderHook(() => drafts.useDraftState(null, 'one phone'))
  expect(sessionStorage).toHaveLength(0)
})

/** Opens a wizard with three steps. The last step shows that the entry was saved. */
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

test('the browser’s back and forward buttons move between a wizard’s steps until the entry is saved', () => {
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
  // After the entry was saved, "back" leaves the wizard, because its steps are no longer in the browser's history.
  wizard.browser(-1)
  expect(wizard.path()).toBe('/stock')
})

test('going to the wizard step that is already open adds no history entry, so that a reload finds the draft', () => {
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

test('a URL with a wizard step that was never reached opens the first step', () => {
  const wizard = openWizard('/sale/new?step=2')
  expect(wizard.at()).toBe('0')
  wizard.go(1)
  wizard.back()
  expect(wizard.at()).toBe('0')
})
