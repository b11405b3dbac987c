import { expect, test, vi } from 'vitest'
import { ItemPicker } from './accessories/ItemPicker.tsx'
import { offlineListPaths, queryCache } from './foundation/connection/queryCache.ts'
import { keepOfflineListsFresh } from './offlineLists.ts'
import { ExpensesPage } from './parties/expenses/ExpensesPage.tsx'
import { PartyPicker } from './parties/PartyPicker.tsx'
import { DeviceForm } from './stock/form/DeviceForm.tsx'
import { blankDeviceLine } from './stock/form/line.ts'
import { openScreen } from './testing/screen.tsx'
import { mockServer, refusal, signIn } from './testing/server.ts'
import { SaleWizard } from './trade/sale/SaleWizard.tsx'

const heldKeys = () =>
  queryCache
    .getQueryCache()
    .getAll()
    .map(({ queryHash }) => queryHash)

test('what the forms of the counter ask for has been read at the same addresses', async () => {
  mockServer({
    'GET /catalogue/brands': [{ id: 'b', name: 'B', name_ur: null, is_global: true, model_count: 1 }],
  })
  signIn({ role: 'salesman' })
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(false)
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const leaving = new AbortController()
  void keepOfflineListsFresh(leaving.signal)
  await vi.advanceTimersByTimeAsync(20_000)
  leaving.abort()
  vi.useRealTimers()
  const ahead = heldKeys()

  const ignore = () => {}
  await openScreen(
    <>
      <SaleWizard />
      <PartyPicker kind="supplier" label="party.name" value={null} onChange={ignore} />
      <DeviceForm initialLine={{ ...blankDeviceLine(), brand_id: 'b' }} onSave={ignore} />
      <ItemPicker mode="buy" onPick={ignore} />
      <ExpensesPage />
    </>,
    'salesman',
  )
  // Of the lists that are kept for it, none is asked for in another way.
  const nameOf = (key: string) => String(JSON.parse(key)[1]).split('?')[0]
  const names = ahead.map(nameOf)
  expect(heldKeys().filter((key) => names.includes(nameOf(key)) && !ahead.includes(key))).toEqual([])
  expect(new Set(names)).toEqual(new Set(offlineListPaths))
})

test('a page that stayed open during an update doesn’t ask for the refused lists every half minute', async () => {
  const requests = mockServer({}, () => refusal(409, 'older_screen'))
  signIn({ role: 'salesman' })
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(false)
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const leaving = new AbortController()
  void keepOfflineListsFresh(leaving.signal)
  await vi.advanceTimersByTimeAsync(20_000)
  const firstRequestCount = requests.length
  expect(firstRequestCount).toBeGreaterThan(0)
  await vi.advanceTimersByTimeAsync(60_000)
  leaving.abort()
  vi.useRealTimers()
  expect(requests).toHaveLength(firstRequestCount)
})
