import { act, renderHook, waitFor } from '@testing-library/react'
import { useState } from 'react'
import { unstable_HistoryRouter as HistoryRouter, useLocation, useNavigate } from 'react-router'
import { expect, test } from 'vitest'
import { openBrowserHistory } from './browserHistory.ts'
import { useWizardStep } from './foundation/wizardStep.ts'

function openTab() {
  const history = openBrowserHistory()
  const { result } = renderHook(
    () => {
      const [step, setStep] = useState(0)
      const { pathname, search } = useLocation()
      return { at: pathname + search, open: useNavigate(), wizard: useWizardStep(step, setStep, 2) }
    },
    { wrapper: ({ children }) => <HistoryRouter history={history}>{children}</HistoryRouter> },
  )
  return {
    do: (what: (tab: typeof result.current) => void) => act(() => what(result.current)),
    isAt: (address: string) => waitFor(() => expect(result.current.at).toBe(address)),
  }
}

test('a page opened the moment a sale is saved stays, and the way back from it leads past the steps of the sale', async () => {
  const tab = openTab()
  tab.do(({ open }) => void open('/stock'))
  tab.do(({ open }) => void open('/sale/new'))
  tab.do(({ wizard }) => wizard.go(1))
  await tab.isAt('/sale/new?step=2')
  tab.do(({ wizard }) => wizard.finish(2))
  tab.do(({ open }) => void open('/expenses'))
  await tab.isAt('/expenses')
  for (const before of ['/sale/new', '/stock']) {
    tab.do(() => window.history.back())
    await tab.isAt(before)
  }
})

test('where there is nothing to go back to, the next page still opens', async () => {
  const tab = openTab()
  tab.do(({ open }) => void open(-99))
  tab.do(({ open }) => void open('/khata'))
  await tab.isAt('/khata')
})
