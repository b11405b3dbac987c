import { expect, test, vi } from 'vitest'
import { ItemPicker } from './accessories/ItemPicker.tsx'
import { offlineListPaths, queryCache } from './foundation/connection/queryCache.ts'
import { keepOfflineListsFresh } from './offlineLists.ts'
import { ExpensesPage } from './parties/expenses/ExpensesPage.tsx'
import { KhataPage } from './parties/khata/KhataPage.tsx'
import { PartyPicker } from './parties/PartyPicker.tsx'
import { DeviceForm } from './stock/form/DeviceForm.tsx'
import { blankDeviceLine } from './stock/form/line.ts'
import { openScreen } from './testing/screen.tsx'
import { mockServer, refusal, signIn } from './testing/server.ts'
import { SaleWizard } from './trade/sale/SaleWizard.tsx'

const listCachedKeys = () =>
  queryCache
    .getQueryCache()
    .getAll()
    .map(({ queryHash }) => queryHash)

test('the lists that the counter’s forms need are prefetched for offline use under the same URLs', async () => {
  mockServer({
    'GET /catalogue/brands': [{ id: 'b', name: 'B', name_ur: null, is_global: true, model_count: 1 }],
  })
  signIn({ role: 'salesman' })
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(false)
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const abortController = new AbortController()
  void keepOfflineListsFresh(abortController.signal)
  await vi.advanceTimersByTimeAsync(20_000)
  abortController.abort()
  vi.useRealTimers()
  const prefetchedKeys = listCachedKeys()

  const ignore = () => {}
  await openScreen(
    <>
      <SaleWizard />
      <PartyPicker kind="supplier" label="party.name" value={null} onChange={ignore} />
      <DeviceForm initialLine={{ ...blankDeviceLine(), brand_id: 'b' }} onSave={ignore} />
      <ItemPicker mode="buy" onPick={ignore} />
      <ExpensesPage />
      <KhataPage />
    </>,
    'salesman',
  )
  // The forms request the prefetched lists only with the same query. Another query would miss the cache while offline.
  const nameOf = (key: string) => String(JSON.parse(key)[1]).split('?')[0]
  const names = prefetchedKeys.map(nameOf)
  expect(
    listCachedKeys().filter((key) => names.includes(nameOf(key)) && !prefetchedKeys.includes(key)),
  ).toEqual([])
  expect(new Set(names)).toEqual(new Set(offlineListPaths))
})

test('an outdated page stops requesting the offline lists after the server has refused them', async () => {
  const requests = mockServer({}, () => refusal(409, 'older_screen'))
  signIn({ role: 'salesman' })
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(false)
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const abortController = new AbortController()
  void keepOfflineListsFresh(abortController.signal)
  await vi.advanceTimersByTimeAsync(20_000)
  const firstRequestCount = requests.length
  expect(firstRequestCount).toBeGreaterThan(0)
  await vi.advanceTimersByTimeAsync(60_000)
  abortController.abort()
  vi.useRealTimers()
  expect(requests).toHaveLength(firstRequestCount)
})
