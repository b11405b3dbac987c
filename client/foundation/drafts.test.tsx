import { act, renderHook } from '@testing-library/react'
import { useState } from 'react'
import { MemoryRouter, useLocation, useNavigate } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useWizardStep } from './wizardStep.ts'

let drafts: typeof import('./drafts.ts')
/** Loads the page anew: what it held in memory is gone, what lies in the tab's storage stays. */
async function reload() {
  vi.resetModules()
  drafts = await import('./drafts.ts')
}
const open = (key: string | null = 'sale.lines', initial = 'empty') =>
  renderHook(() => drafts.useDraftState(key, initial)).result
const fill = (field: ReturnType<typeof open>, value: string) => act(() => field.current[1](value))

beforeEach(reload)
afterEach(() => vi.useRealTimers())

test.each([
  { minutes: 10, opensWith: 'one phone' },
  { minutes: 31, opensWith: 'empty' },
])('a form reloaded after $minutes minutes opens with: $opensWith', async ({ minutes, opensWith }) => {
  vi.useFakeTimers({ toFake: ['Date'] })
  fill(open(), 'one phone')
  vi.setSystemTime(Date.now() + minutes * 60_000)
  await reload()
  drafts.noteDraftPath(location.pathname)
  expect(open().current[0]).toBe(opensWith)
})

/** In the page as it is loaded now. */
const signIn = async (id: string) => (await import('../testing/server.ts')).signIn({ id })

test('a draft is there for its own user alone, and gone once another one has signed in', async () => {
  await signIn('bilal')
  fill(open('purchase.cost'), '40,000')
  await reload()
  expect(open('purchase.cost').current[0]).toBe('40,000')

  drafts.presetDrafts('sale.', { lines: "Bilal's" })
  await signIn('ali')
  expect(sessionStorage).toHaveLength(0)
  expect([open(), open('purchase.cost')].map((field) => field.current[0])).toEqual(['empty', 'empty'])

  // Somebody signs in from another tab while this one is loading: only the draft itself can tell whose it is.
  fill(open('purchase.cost'), "Ali's")
  localStorage.setItem('veltora.auth', localStorage.getItem('veltora.auth')!.replace('"ali"', '"bilal"'))
  await reload()
  expect(open('purchase.cost').current[0]).toBe('empty')
})

test('coming back to a form from another screen opens it empty', () => {
  fill(open(), 'one phone')
  drafts.noteDraftPath('/stock')
  drafts.noteDraftPath(location.pathname)
  expect(open().current[0]).toBe('empty')
})

test('a saved form leaves no draft, even while it stays open', async () => {
  const form = open()
  fill(form, 'one phone')
  fill(open('purchase.lines'), 'ten phones')
  drafts.clearDrafts('sale.')
  fill(form, 'thank you')
  expect(Object.keys(sessionStorage)).toEqual(['draft:purchase.lines'])
  fill(open(), 'the next one')
  expect(sessionStorage.getItem('draft:sale.lines')).toContain('the next one')
})

test('a form handed over filled in is so once, whatever was stored', () => {
  fill(open(), 'one phone')
  drafts.presetDrafts('sale.', { lines: 'from WhatsApp' })
  expect(open().current[0]).toBe('from WhatsApp')
  drafts.noteDraftPath('/stock')
  expect(open().current[0]).toBe('empty')
})

test('a field without a key is never stored', () => {
  fill(open(null), 'one phone')
  expect(sessionStorage).toHaveLength(0)
})

/** A wizard of three steps, the last of them done. */
function openWizard(address: string, firstStep = 0) {
  const { result } = renderHook(
    () => {
      const [step, setStep] = useState(firstStep)
      return {
        step,
        search: useLocation().search,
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
  wizard.browser(-1)
  expect(wizard.at()).toBe('2?party=7')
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
