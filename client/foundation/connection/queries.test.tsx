import { QueryClientProvider } from '@tanstack/react-query'
import { act, renderHook, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { aParty } from '../../testing/records.ts'
import { mockServer, refusal, signIn } from '../../testing/server.ts'
import { createLiveRegion } from '../text/screenReader.ts'
import { sendFile } from './files.ts'
import { cachedAnswersKey, writeToLocalStorage } from './localStorage.ts'
import { setOnline } from './online.ts'
import { queryString, refreshShopData, useShopQuery, waitForRefresh } from './queries.ts'
import { cachePersister, queryCache } from './queryCache.ts'
import { apiPatch, apiPost, apiRequest } from './requests.ts'
import { useSession } from './session.ts'

const wrapper = ({ children }: { children: React.ReactNode }) => (
  <QueryClientProvider client={queryCache}>{children}</QueryClientProvider>
)
const { id } = aParty()
const readStoredCache = () => localStorage.getItem(cachedAnswersKey)

beforeEach(() => signIn())
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  useSession.getState().logout()
})

const newParty = { name: 'Ali', kinds: ['customer' as const] }
const file = new File(['x'], 'logo.png')
test.each([
  { write: 'a new party', send: () => apiPost('/api/v1/parties', newParty), asked: ['one', 'all'] },
  {
    write: 'a change of the party',
    send: () => apiPatch(`/api/v1/parties/${id}`, newParty),
    asked: ['one', 'all'],
  },
  {
    write: 'the upload of a logo',
    send: () => sendFile('/api/v1/shops/current/logo', file, 'x'),
    asked: ['one', 'all'],
  },
  // The page of the deleted party is still open. Reloading it would show an error.
  {
    write: 'the deletion of the party',
    send: () => apiRequest('DELETE', `/api/v1/parties/${id}`),
    asked: ['all'],
  },
  {
    write: 'a write that another write follows',
    send: () => apiPost('/api/v1/parties', newParty, { skipScreenRefresh: true }),
    asked: [],
  },
  {
    write: 'a POST request that only reads',
    send: () => apiPost('/api/v1/barcodes/count', { codes: [] }),
    asked: [],
  },
])(
  'after $write, the open screens of one party and of all parties reload: $asked',
  async ({ send, asked }) => {
    const requests = mockServer()
    const read = () => [useShopQuery(`/api/v1/parties/${id}`).data, useShopQuery('/api/v1/parties').data]
    const { result } = renderHook(read, { wrapper })
    await waitFor(() => expect(result.current).not.toContain(undefined))
    requests.length = 0
    await send()
    await waitForRefresh()
    const names: Record<string, string> = { 'GET /parties/:id': 'one', 'GET /parties': 'all' }
    expect(requests.flatMap(({ address }) => names[address] ?? [])).toEqual(asked)
  },
)

const save = () => apiPost('/api/v1/parties', newParty)
const remove = () => apiRequest('DELETE', `/api/v1/parties/${id}`)
const cancel = () => apiPost(`/api/v1/returns/${id}/void?preview_token=1`, { reason: 'twice' })
const remind = () => apiPost(`/api/v1/installments/${id}/remind`)
test.each([
  { writes: 'a record is saved', send: [save], heard: 'Saved' },
  { writes: 'a record is deleted', send: [remove], heard: 'Deleted' },
  { writes: 'a return is voided', send: [cancel], heard: 'Deleted' },
  { writes: 'a reminder is sent', send: [remind], heard: '' },
  { writes: 'two records are saved in a row', send: [save, save], heard: 'Saved' },
  { writes: 'a record is saved and a write refused', send: [save, remove], isRefused: true, heard: '' },
])('after $writes, a screen reader announces "$heard"', async ({ send, isRefused, heard }) => {
  mockServer(isRefused ? { 'DELETE /parties/:id': refusal(409, 'party_balance_open') } : {})
  const region = createLiveRegion()
  region.replaceChildren()
  const announcements: (string | null)[] = []
  const observer = new MutationObserver(() => announcements.push(region.textContent))
  observer.observe(region, { childList: true })
  for (const write of send) {
    await write().catch(() => {})
    await waitForRefresh()
  }
  await new Promise((resolve) => setTimeout(resolve, 500))
  observer.disconnect()
  expect(announcements).toEqual(heard ? [heard] : [])
})

test('a list with a new filter doesn’t show the rows of the previous filter while it loads', async () => {
  mockServer({ 'GET /parties': ({ query }) => [aParty({ name: query.kind })] })
  const { result, rerender } = renderHook(
    ({ kind }) => useShopQuery(`/api/v1/parties?kind=${kind}`).data?.[0]?.name,
    { wrapper, initialProps: { kind: 'customer' } },
  )
  await waitFor(() => expect(result.current).toBe('customer'))
  rerender({ kind: 'supplier' })
  expect(result.current).toBeUndefined()
  await waitFor(() => expect(result.current).toBe('supplier'))
})

test.each([
  { until: 'the lists are loaded', after: 4_000, happens: 'answer' },
  { until: 'the connection is lost', after: 4_000, happens: 'offline' },
  { until: 'ten seconds have passed', after: 10_000, happens: 'nothing' },
  { until: 'ten seconds pass, despite a reload', after: 10_000, happens: 'reload' },
])('after a write, the form waits for the refreshed lists until $until', async ({ after, happens }) => {
  mockServer()
  const { result } = renderHook(() => useShopQuery('/api/v1/ledger/accounts').data, { wrapper })
  await waitFor(() => expect(result.current).toEqual([]))
  vi.useFakeTimers()
  mockServer({}, () => new Promise((given) => happens === 'answer' && setTimeout(given, after)))
  if (happens === 'offline') setTimeout(() => setOnline(false), after)
  if (happens === 'reload') {
    window.dispatchEvent(new Event('pagehide'))
    // When a page is reloaded, the browser aborts its requests, which looks like a lost connection.
    setTimeout(() => setOnline(false), 1_000)
    setTimeout(() => window.dispatchEvent(new Event('pageshow')), after - 1_000)
  }
  const done = vi.fn()
  void refreshShopData().then(done)
  await vi.advanceTimersByTimeAsync(after - 100)
  expect(done).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(200)
  expect(done).toHaveBeenCalled()
})

test('a list requested before a write but answered after the write is loaded again', async () => {
  const names = ['Sajid']
  let sendAnswer = () => {}
  let slow = new Promise<void>((done) => (sendAnswer = done))
  const requests = mockServer({
    'GET /parties': async () => {
      const answer = names.map((name) => aParty({ name }))
      await slow
      return answer
    },
    'POST /parties': ({ body }) => {
      names.push(body.name)
      return aParty(body)
    },
  })
  const open = () => renderHook(() => useShopQuery(parties).data?.map(({ name }) => name), { wrapper })
  const { result, unmount } = open()
  await waitFor(() => expect(requests).toHaveLength(1))
  await apiPost(parties, newParty)
  sendAnswer()
  await waitFor(() => expect(result.current).toEqual(['Sajid', 'Ali']))

  // A list is also loaded again if its screen is closed before the answer arrives.
  slow = new Promise<void>((done) => (sendAnswer = done))
  void refreshShopData()
  unmount()
  await apiPost(parties, { ...newParty, name: 'Zain' })
  const onRefreshed = vi.fn()
  void waitForRefresh().then(onRefreshed)
  await waitFor(() => expect(onRefreshed).toHaveBeenCalled())
  sendAnswer()
  await waitFor(() => expect(queryCache.isFetching()).toBe(0))
  const again = open()
  await waitFor(() => expect(again.result.current).toEqual(['Sajid', 'Ali', 'Zain']))
})

const parties = '/api/v1/parties'
test.each([
  { device: 'with plenty of storage', room: 5_000_000, waiting: 0, kept: [parties, 'dashboard', 'ledger'] },
  { device: 'with little storage', room: 100_000, waiting: 0, kept: [parties, 'dashboard'] },
  {
    device: 'that needs storage for waiting writes',
    room: 200_000,
    waiting: 100_000,
    kept: [parties, 'dashboard'],
  },
  { device: 'with storage for only one answer', room: 85_000, waiting: 0, kept: [parties] },
])('a device $device caches the answers $kept', ({ room, waiting, kept }) => {
  const { setItem } = Storage.prototype
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, storageKey, text) {
    if (Object.values({ ...this, [storageKey]: text }).join('').length > room) throw new DOMException('full')
    setItem.call(this, storageKey, text)
  })
  const sizes = { audit: 2_000_000, ledger: 60_000, dashboard: 10_000, [parties]: 80_000 }
  for (const [name, size] of Object.entries(sizes)) queryCache.setQueryData(['shop', name], 'x'.repeat(size))
  cachePersister.save()
  expect(writeToLocalStorage('waiting', 'x'.repeat(waiting))).toBe(true)
  queryCache.clear()
  cachePersister.restore()
  expect(
    queryCache
      .getQueryCache()
      .getAll()
      .map(({ queryKey }) => queryKey[1]),
  ).toEqual(kept)
})

test('a new release discards the answers that an older release has cached', () => {
  queryCache.setQueryData(['shop', 'purchases'], [{ no: 'PUR-1' }])
  cachePersister.save()
  localStorage.setItem(cachedAnswersKey, readStoredCache()!.replace('queryCache', 'queryCache-of-yesterday'))
  queryCache.clear()
  cachePersister.restore()
  expect([queryCache.getQueryCache().getAll(), readStoredCache()]).toEqual([[], null])
})

test('each branch has its own cached answers, which are shown immediately when the user switches back', async () => {
  signIn({}, ['shop', 'other'])
  const requests = mockServer({
    'GET /parties/:id': ({ headers }) => aParty({ name: `Ali of ${headers['X-Shop-Id']}` }),
  })
  const { result } = renderHook(() => useShopQuery(`/api/v1/parties/${id}`).data?.name, {
    wrapper,
  })
  await waitFor(() => expect(result.current).toBe('Ali of shop'))
  act(() => useSession.getState().setActiveShop('other'))
  expect(result.current).toBeUndefined()
  await waitFor(() => expect(result.current).toBe('Ali of other'))
  act(() => useSession.getState().setActiveShop('shop'))
  expect(result.current).toBe('Ali of shop')
  expect(requests).toHaveLength(2)
})

test('a search shows the previous results until the new ones arrive, and is not cached on the device', async () => {
  signIn({}, ['shop', 'other'])
  mockServer({ 'GET /parties': ({ query }) => [aParty({ name: query.q })] })
  const { result, rerender } = renderHook(
    ({ q }) => useShopQuery(`/api/v1/parties?q=${q}`, { search: true }).data?.[0]?.name,
    {
      wrapper,
      initialProps: { q: 'as' },
    },
  )
  await waitFor(() => expect(result.current).toBe('as'))
  rerender({ q: 'asif' })
  expect(result.current).toBe('as')
  await waitFor(() => expect(result.current).toBe('asif'))
  cachePersister.save()
  expect(readStoredCache()).not.toContain('asif')
  act(() => useSession.getState().setActiveShop('other'))
  expect(result.current).toBeUndefined()
})

test('a sign-out deletes the cached answers from memory and from the device', () => {
  vi.useFakeTimers()
  queryCache.setQueryData(['shop', 'profit'], 90_000)
  vi.advanceTimersByTime(500)
  expect(readStoredCache()).toContain('90000')

  queryCache.setQueryData(['shop', 'profit'], 95_000)
  useSession.getState().logout()
  vi.advanceTimersByTime(1_000)
  expect([readStoredCache(), queryCache.getQueryData(['shop', 'profit'])]).toEqual([null, undefined])
})

test.each([
  { copy: 'a cache that is 23 hours old', hours: 23, user: 'bilal', shown: 90_000 },
  { copy: 'a cache that is 25 hours old', hours: 25, user: 'bilal', shown: undefined },
  { copy: 'another user’s cache', hours: 1, user: 'ali', shown: undefined },
])('a reloaded page restores from $copy: $shown', ({ hours, user, shown }) => {
  vi.useFakeTimers()
  queryCache.setQueryData(['shop', 'profit'], 90_000)
  cachePersister.save()
  const copy = readStoredCache()!
  signIn({ id: user })
  queryCache.clear()
  localStorage.setItem('veltora.cache', copy)
  vi.setSystemTime(Date.now() + hours * 3_600_000)
  cachePersister.restore()
  expect(queryCache.getQueryData(['shop', 'profit'])).toBe(shown)
  // The restored answer is shown immediately, but the first screen that uses it loads it again.
  if (shown) expect(queryCache.getQueryState(['shop', 'profit'])?.isInvalidated).toBe(true)
})

test('lists load from a reachable server even if the browser reports that it is offline', async () => {
  mockServer({ 'GET /parties': [aParty()] })
  const { result, rerender } = renderHook(({ on }) => useShopQuery(on ? '/api/v1/parties' : null).data, {
    wrapper,
    initialProps: { on: false },
  })
  act(() => void window.dispatchEvent(new Event('offline')))
  rerender({ on: true })
  await waitFor(() => expect(result.current).toEqual([aParty()]))
})

test('a URL contains only the filters that are set', () => {
  expect(queryString({ q: 'a \u2068b\u2069&c', kind: '', city: null, days: 0, open: false })).toBe(
    '?q=a+b%26c&days=0&open=false',
  )
  expect(queryString({ q: '', kind: undefined })).toBe('')
})

test('if the lists for offline use fill the storage, the app does not try to save other answers one by one', () => {
  const fullStorage = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('QuotaExceededError')
  })
  queryCache.setQueryData(['shop', '/api/v1/parties?kind=customer'], 'x'.repeat(5_000_000))
  for (const day of Array(50).keys()) queryCache.setQueryData(['shop', `/api/v1/reports/day?day=${day}`], [])
  cachePersister.save()
  expect(fullStorage.mock.calls.length).toBeLessThan(5)
})
