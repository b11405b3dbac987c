/*
 * Runs the queued history in a real router and checks which page is open after quick or unusual
 * navigations. Each test mounts its own router through `openTab`, starts steps with `do` and waits
 * for the result with `waitForUrl`. Steps that follow each other without a wait are the point of
 * several tests, because the queue has to keep them in order. `window.history.back()` plays the
 * browser's own button, which doesn't go through the queue.
 */
import { act, renderHook, screen, waitFor } from '@testing-library/react'
import { useState } from 'react'
import { unstable_HistoryRouter as HistoryRouter, useLocation, useNavigate } from 'react-router'
import { expect, test, vi } from 'vitest'
import { createQueuedHistory } from './browserHistory.ts'
import { PageHeader } from './foundation/kit/index.ts'
import { stackSheet } from './foundation/kit/sheetStack.ts'
import { useWizardStep } from './foundation/wizardStep.ts'

/**
 * Set by `openTab` before rendering, because the wrapper reads it.
 */
let history: ReturnType<typeof createQueuedHistory>

function openTab() {
  history = createQueuedHistory()
  const { result } = renderHook(
    () => {
      const [step, setStep] = useState(0)
      const { pathname, search } = useLocation()
      return { at: pathname + search, open: useNavigate(), wizard: useWizardStep(step, setStep, 2) }
    },
    {
      wrapper: ({ children }) => (
        <HistoryRouter history={history}>
          <PageHeader title="expense.title" />
          {children}
        </HistoryRouter>
      ),
    },
  )
  // `result.current` is read at the moment of the call, so each step gets the functions of the
  // latest render. The URL needs polling, because the browser reports a Back later and not during
  // the call.
  return {
    do: (what: (tab: typeof result.current) => void) => act(() => what(result.current)),
    waitForUrl: (address: string) => waitFor(() => expect(result.current.at).toBe(address)),
  }
}

test('a page opened right after saving a sale stays open, and Back skips the second step of the sale', async () => {
  const tab = openTab()
  tab.do(({ open }) => void open('/stock'))
  tab.do(({ open }) => void open('/sale/new'))
  // Steps count from 0 in the code and from 1 in the URL, so index 1 appears as `step=2`.
  tab.do(({ wizard }) => wizard.go(1))
  await tab.waitForUrl('/sale/new?step=2')
  tab.do(({ wizard }) => wizard.finish(2))
  // Opened without a wait after `finish`, so this page must not be lost to whatever navigation the
  // wizard still has to complete.
  tab.do(({ open }) => void open('/expenses'))
  await tab.waitForUrl('/expenses')
  for (const before of ['/sale/new', '/stock']) {
    tab.do(() => window.history.back())
    await tab.waitForUrl(before)
  }
})

test('a page opened right after a tap on "Back" stays open', async () => {
  const tab = openTab()
  tab.do(({ open }) => void open('/stock'))
  tab.do(({ open }) => void open('/khata'))
  tab.do(() => screen.getByRole('button', { name: /Back/ }).click())
  // The tap on Back hasn't finished yet. If this page were added at once, the late Back would
  // close it.
  tab.do(({ open }) => void open('/expenses'))
  await tab.waitForUrl('/expenses')
  tab.do(() => window.history.back())
  // Reaching /stock proves the order: /khata was left first, and /expenses was then added directly
  // after /stock.
  await tab.waitForUrl('/stock')
})

test('the next page still opens after a Back with no page to go back to', async () => {
  const tab = openTab()
  // Going back 99 pages gives an index below 0, so `goAndWait` starts no timer and the next page
  // can open at once.
  tab.do(({ open }) => void open(-99))
  tab.do(({ open }) => void open('/khata'))
  await tab.waitForUrl('/khata')
})

test('the next page still opens after a Back from an in-page link', async () => {
  const tab = openTab()
  tab.do(({ open }) => void open('/welcome'))
  await tab.waitForUrl('/welcome')
  // This entry has no `idx`. `undefined + -1` is NaN, which isn't below 0, so the queue does wait
  // here and has to be released again.
  tab.do(() => window.history.pushState(null, '', '#prices'))
  tab.do(({ open }) => void open(-1))
  tab.do(({ open }) => void open('/login'))
  await tab.waitForUrl('/login')
})

test('Back leaves the page only after the open sheet is closed', async () => {
  const tab = openTab()
  tab.do(({ open }) => void open('/stock'))
  tab.do(({ open }) => void open('/khata'))
  const backs: string[] = []
  const removeSheet = stackSheet({
    layer: document.createElement('div'),
    close: () => {},
    back() {
      backs.push('back')
      // The sheet stays open at the first Back and is removed at the second, so the page has to
      // survive both.
      if (backs.length === 2) removeSheet()
    },
  })
  for (const count of [1, 2]) {
    tab.do(() => window.history.back())
    await waitFor(() => expect(backs).toHaveLength(count))
    // The browser's URL is checked as well as the router's, because the router isn't told about a
    // Back that an open sheet takes.
    await waitFor(() => expect(window.location.pathname).toBe('/khata'))
    await tab.waitForUrl('/khata')
  }
  tab.do(() => window.history.back())
  await tab.waitForUrl('/stock')
})

test('two quick Backs on an open sheet close only the sheet, and keep the page and its URL', async () => {
  const tab = openTab()
  // Several pages lie before the last one, so a return that stops too early would show a wrong
  // URL.
  for (const path of ['/stock', '/expenses', '/khata']) tab.do(({ open }) => void open(path))
  const removeSheet = stackSheet({ layer: document.createElement('div'), close: () => removeSheet() })
  // Simulate the second Back: it comes while the browser returns from the first one, and replaces that navigation.
  const goSpy = vi.spyOn(window.history, 'go').mockImplementationOnce(() => window.history.back())
  tab.do(() => window.history.back())
  // If /khata has index 3, the first Back asks for a return by 1, but the simulated second Back
  // leads to index 1. The second call must then go forward by 3 - 1 = 2.
  await waitFor(() => expect(goSpy).toHaveBeenCalledTimes(2))
  await waitFor(() => expect(window.location.pathname).toBe('/khata'))
  await tab.waitForUrl('/khata')
  tab.do(() => window.history.back())
  await tab.waitForUrl('/expenses')
})
