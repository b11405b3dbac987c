import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, fireEvent, render, renderHook, screen } from '@testing-library/react'
import { MemoryRouter } from 'react-router'
import { beforeEach, expect, test, vi } from 'vitest'
import type { ExpenseRequest } from '../../../contract/money/expenses.ts'
import { clearOutbox } from '../../testing/outbox.ts'
import { dropConnection, type MockRequest, mockServer, refusal, signIn } from '../../testing/server.ts'
import { createLiveRegion } from '../text/screenReader.ts'
import { switchLanguage } from '../text/translator.ts'
import { OfflineBanner } from './OfflineBanner.tsx'
import { setOnline } from './online.ts'
import { isQueued, type OutboxItem, useOutbox } from './outbox.ts'
import { flushOutbox, permissionsFor, sendOutboxItem } from './sendOutbox.ts'
import { useSession } from './session.ts'
import { useShopMutation } from './shopMutation.ts'
import { WaitingList } from './WaitingList.tsx'

const cache = new QueryClient({ defaultOptions: { mutations: { networkMode: 'always' } } })
const outbox = useOutbox.getState
const readStoredQueue = (): OutboxItem[] =>
  JSON.parse(localStorage.getItem('veltora.outbox') ?? '{"queue":[]}').queue

beforeEach(() => {
  vi.restoreAllMocks()
  clearOutbox()
  signIn()
})

const queue = { kind: 'expense' as const, label: ({ amount }: ExpenseRequest) => `Tea · Rs. ${amount}` }
const keyOf = ({ headers }: MockRequest) => headers['Idempotency-Key']
const tea = (amount: number) => ({ category_id: 'tea', amount })

/** Opens an expense form. By default, its entries can wait on the device. `save` sends an expense and waits for the answer. */
function openForm(options: object = { queue }) {
  const { result } = renderHook(() => useShopMutation('POST', () => '/api/v1/expenses', options), {
    wrapper: ({ children }) => <QueryClientProvider client={cache}>{children}</QueryClientProvider>,
  })
  const send = (expense: ExpenseRequest): Promise<unknown> => result.current.mutateAsync(expense)
  return { send, save: async (expense: ExpenseRequest) => act(() => send(expense)) }
}
const anItem = (
  id: string,
  shopId = 'shop',
  userId: string | null = 'bilal',
): Omit<OutboxItem, 'createdAt'> => ({
  id,
  kind: 'expense',
  method: 'POST',
  path: '/api/v1/expenses',
  body: tea(50),
  shopId,
  userId,
  userName: undefined,
  label: id,
  error: null,
})
const queueItem = (...item: Parameters<typeof anItem>) => outbox().put(anItem(...item))
/** Fires the event by which a tab learns that another tab has changed the stored list. */
const notifyTabs = () => window.dispatchEvent(new StorageEvent('storage', { key: 'veltora.outbox' }))

test('an offline write is queued on the device with its original idempotency key', async () => {
  const requests = mockServer({}, dropConnection)
  const answer = await openForm().save(tea(500))
  const key = requests[0]!.headers['Idempotency-Key']
  expect(isQueued(answer) && answer.id).toBe(key)
  expect(readStoredQueue()).toMatchObject([
    {
      id: key,
      method: 'POST',
      path: '/api/v1/expenses',
      body: tea(500),
      shopId: 'shop',
      label: 'Tea · Rs. 500',
    },
  ])
})

test('if the device is already known to be offline, an unanswered write is queued within five seconds', async () => {
  vi.useFakeTimers()
  vi.stubGlobal(
    'fetch',
    (_: string, { signal }: { signal: AbortSignal }) =>
      new Promise((_, reject) => signal.addEventListener('abort', reject)),
  )
  setOnline(false)
  const saving = openForm().send(tea(500))
  await act(() => vi.advanceTimersByTimeAsync(5_000))
  vi.useRealTimers()
  expect(readStoredQueue()).toHaveLength(1)
  await act(() => saving)
})

test('a write that fails with an expired access token is queued if the user has signed out meanwhile', async () => {
  mockServer({
    'POST /expenses': () => {
      useSession.getState().logout()
      return refusal(401, 'signed_out')
    },
  })
  await openForm().save(tea(500))
  expect(readStoredQueue()).toMatchObject([{ body: tea(500), shopId: 'shop', userId: 'bilal', error: null }])
})

test('a write approved with the owner’s PIN is not queued offline, and the PIN is not stored on the device', async () => {
  mockServer({}, dropConnection)
  // The PIN has five digits, because a group of four could also be part of a random id.
  const approvedExpense = { ...tea(500), approval_pin: '98765' }
  await expect(openForm().save(approvedExpense)).rejects.toMatchObject({
    code: 'offline',
  })
  expect(JSON.stringify(localStorage)).not.toMatch(/\b98765\b/)
})

test.each([
  { device: 'full of cached answers', fullWithout: false, saved: true },
  { device: 'full of other data', fullWithout: true, saved: false },
])('on a device $device, an offline write is queued: $saved', async ({ fullWithout, saved }) => {
  localStorage.setItem('veltora.cache', 'figures')
  const { setItem } = Storage.prototype
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, storageKey, text) {
    if (fullWithout || this.getItem('veltora.cache')) throw new DOMException('full', 'QuotaExceededError')
    setItem.call(this, storageKey, text)
  })
  mockServer({}, dropConnection)
  const answer = await openForm()
    .save(tea(500))
    .catch((error) => error)
  expect(isQueued(answer)).toBe(saved)
  expect(outbox().queue).toHaveLength(saved ? 1 : 0)
  if (!saved) expect(answer).toMatchObject({ code: 'no_room' })
})

test('a refused write stays in the waiting list if the device has no room for its corrected version', () => {
  queueItem('a')
  outbox().setError('a', 'Refused')
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  expect(outbox().put({ ...anItem('a'), body: tea(60) })).toBe(false)
  expect(outbox().queue).toMatchObject([{ body: tea(50), error: 'Refused' }])
})

test.each([
  {
    second: 'breaks a business rule',
    answer: () => refusal(422, 'not_sellable'),
    left: { b: 'English not_sellable' },
  },
  {
    second: 'is still being processed',
    answer: () => refusal(409, 'in_progress'),
    left: { b: null, c: null },
  },
  { second: 'gets a server error', answer: () => refusal(503), left: { b: null, c: null } },
  { second: 'is rate-limited', answer: () => refusal(429, 'slow_down'), left: { b: null, c: null } },
  { second: 'gets no answer', answer: dropConnection, left: { b: null, c: null } },
  {
    second: 'is sent after the sign-in has expired',
    answer: () => refusal(401, 'signed_out'),
    left: { b: null, c: null },
  },
])(
  'if the second of three queued writes $second, only unsaved writes stay in the waiting list',
  async ({ answer, left }) => {
    for (const id of ['a', 'b', 'c']) queueItem(id)
    const requests = mockServer({}, (asked) =>
      ['a', 'c'].includes(keyOf(asked) ?? '') ? undefined : answer(),
    )
    await flushOutbox(cache)
    expect(Object.fromEntries(readStoredQueue().map(({ id, error }) => [id, error]))).toEqual(left)
    expect(requests[0]!.headers).toMatchObject({ 'Idempotency-Key': 'a', 'X-Shop-Id': 'shop' })
    expect(Date.parse(requests[0]!.headers['X-Made-At']!)).toBeLessThanOrEqual(Date.now())
    expect(outbox().sending).toBe(false)
  },
)

test('a refused write is sent again only at the user’s request, and a deleted write never', async () => {
  for (const id of ['a', 'b', 'c']) queueItem(id)
  outbox().setError('a', 'English not_sellable')
  const requests = mockServer({}, () => void outbox().remove('c'))
  await flushOutbox(cache)
  expect(requests.map(keyOf)).toEqual(['b'])
  await sendOutboxItem(cache, 'a')
  expect(readStoredQueue()).toEqual([])
})

test.each<{
  who: string
  user?: Parameters<typeof signIn>[0]
  shops?: string[]
  /** The user who made the write. `null`: unknown. */
  maker?: string | null
  goes: 'automatically' | 'at his request' | 'never'
}>([
  { who: 'the author signs in to another shop', shops: ['second', 'shop'], goes: 'automatically' },
  { who: 'the author has left the shop', shops: ['second'], goes: 'never' },
  { who: 'another user signs in as a salesman', user: { id: 'ali', role: 'salesman' }, goes: 'never' },
  {
    who: 'another user signs in as a manager',
    user: { id: 'hamza', role: 'manager' },
    goes: 'at his request',
  },
  { who: 'the owner of another shop signs in', user: { id: 'omar' }, shops: ['elsewhere'], goes: 'never' },
  { who: 'an owner signs in, author unknown', maker: null, goes: 'at his request' },
])('if $who, a queued write is sent: $goes', async ({ user, shops, maker = 'bilal', goes }) => {
  queueItem('a', 'shop', maker)
  signIn(user, shops)
  const { isOwnWrite, mayDelete } = permissionsFor(outbox().queue[0]!)
  expect(mayDelete).toBe(isOwnWrite || goes !== 'never')
  const requests = mockServer()
  await flushOutbox(cache)
  expect(requests).toHaveLength(goes === 'automatically' ? 1 : 0)
  await sendOutboxItem(cache, 'a')
  expect(readStoredQueue()).toHaveLength(goes === 'never' ? 1 : 0)
  expect(requests.every(({ headers }) => headers['X-Shop-Id'] === 'shop')).toBe(true)
})

const showWaitingList = () =>
  render(
    <QueryClientProvider client={cache}>
      <WaitingList entries={outbox().queue} onClose={() => {}} />
    </QueryClientProvider>,
    { wrapper: MemoryRouter },
  )

test.each([
  {
    who: 'the salesman who made it',
    user: { id: 'bilal', role: 'salesman' },
    label: 'Add stock · Rs. 40,000 · Galaxy A15',
  },
  { who: 'another salesman', user: { id: 'ali', role: 'salesman' }, label: 'Add stock' },
  { who: 'a manager', user: { id: 'hamza', role: 'manager' }, label: 'Add stock · Rs. 40,000 · Galaxy A15' },
] as const)('a queued purchase is shown as "$label" to $who', ({ user, label }) => {
  outbox().put({ ...anItem('a'), kind: 'purchase', label: 'Add stock · Rs. 40,000 · Galaxy A15' })
  signIn(user)
  showWaitingList()
  screen.getByText(label)
})

test('the waiting list shows a refusal in Urdu to Urdu users, and in English to Roman Urdu users', async () => {
  queueItem('a')
  mockServer({}, () => refusal(409, 'not_sellable'))
  await flushOutbox(cache)
  showWaitingList()
  for (const [language, words] of [
    ['ur', 'اردو not_sellable'],
    ['roman', 'English not_sellable'],
  ] as const) {
    act(() => switchLanguage(language))
    screen.getByText(words)
  }
})

test.each([
  { refusal: 'day_closed', offers: 'Try again', deleting: /never sent to the server/ },
  { refusal: 'saved_before', offers: 'No, this is another entry', deleting: /may be saved there already/ },
  { refusal: 'key_reused', offers: 'No, this is another entry', deleting: /may be saved there already/ },
])(
  'the waiting list offers "$offers" for a write that was refused with $refusal, also while others are being sent',
  ({ refusal, offers, deleting }) => {
    switchLanguage('en')
    queueItem('a')
    outbox().setError('a', 'Refused', { refusal })
    outbox().setSending(true)
    showWaitingList()
    expect(screen.getAllByRole('button').map(({ textContent }) => textContent)).toEqual([offers, 'Delete'])
    fireEvent.click(screen.getByText('Delete'))
    screen.getByText(deleting)
  },
)

test('two tabs keep each other’s queued writes, and only one tab sends at a time', async () => {
  const otherTab = (ids: string[], sent: string[] = []) => {
    const queue = ids.map((id) => ({ ...readStoredQueue()[0], id, at: 1 }))
    const gone = sent.map((id) => ({ id, goneAt: Date.now() }))
    localStorage.setItem('veltora.outbox', JSON.stringify({ queue, gone }))
  }
  queueItem('a')
  otherTab(['a', 'other'])
  queueItem('b')
  expect(readStoredQueue().map(({ id }) => id)).toEqual(['a', 'other', 'b'])

  // The other tab overwrites the list without having seen `b`, which was queued at the same moment. `b` must survive, and the
  // write that the other tab has sent must stay deleted.
  otherTab(['a'], ['other'])
  notifyTabs()
  expect(readStoredQueue().map(({ id }) => id)).toEqual(['a', 'b'])
  expect(outbox().queue.map(({ id }) => id)).toEqual(['a', 'b'])

  // While the other tab is sending, this tab waits. Then it sends the remaining write, and reloads its lists for the writes of
  // both tabs.
  const requests = mockServer()
  cache.setQueryData(['shop', 'sales'], [])
  localStorage.setItem('veltora.sending', String(Date.now() + 10_000))
  const flush = flushOutbox(cache)
  otherTab(['b'], ['a'])
  notifyTabs()
  expect(requests).toEqual([])
  localStorage.removeItem('veltora.sending')
  await flush
  expect(requests.map(({ path }) => path)).toHaveLength(1)
  expect(cache.getQueryState(['shop', 'sales'])?.isInvalidated).toBe(true)
})

test('waiting writes are sent even if the clock was set back after a power cut had interrupted their sending', async () => {
  queueItem('a')
  const requests = mockServer()
  localStorage.setItem('veltora.sending', String(Date.now() + 86_400_000))
  await flushOutbox(cache)
  expect(requests).toHaveLength(1)
})

test('a write deleted in one tab stays deleted in all tabs, even if the clock is set back or the storage is cleared', async () => {
  const openTab = async () => {
    vi.resetModules()
    return (await import('./outbox.ts')).useOutbox.getState
  }
  const [one, other] = [await openTab(), await openTab()]
  const readQueuedIds = () => {
    notifyTabs()
    const [here, there] = [one, other].map((tab) => tab().queue.map(({ id }) => id))
    expect(here).toEqual(there)
    return here
  }
  vi.useFakeTimers({ toFake: ['Date'] })
  const setClock = (hour: number) => vi.setSystemTime(new Date(2027, 0, 1, hour))
  setClock(15)
  for (const id of ['tea', 'rent']) one().put(anItem(id))
  expect(readQueuedIds()).toEqual(['tea', 'rent'])

  setClock(14)
  other().remove('tea')
  expect(readQueuedIds()).toEqual(['rent'])
  // The form of the deleted write is still open, and saves the write again.
  other().put(anItem('tea'))
  expect(readQueuedIds()).toEqual(['rent', 'tea'])
  // The server refuses the write at the same moment. The refusal must not restore the deleted write.
  other().remove('tea')
  one().setError('tea', 'Refused')
  expect(readQueuedIds()).toEqual(['rent'])

  localStorage.clear()
  one().put(anItem('fuel'))
  expect(readQueuedIds()).toEqual(['rent', 'fuel'])
  vi.useRealTimers()
  vi.resetModules()
})

const waitingItem = { ...anItem('old'), createdAt: '2026-12-28T10:00:00.000Z' }
const refusedItem = {
  ...waitingItem,
  id: 'refused',
  form: { walkIn: true },
  isTypedAnew: false,
  error: 'Already sold',
  errorUr: 'بک چکا ہے',
  refusal: 'not_sellable',
}
test.each([
  { release: '1.0.0', stored: { queue: [waitingItem] }, remaining: [] },
  {
    release: '1.3.0',
    stored: {
      queue: [
        { ...refusedItem, at: 1_798_452_000_000 },
        { ...waitingItem, at: 1_798_452_000_001 },
      ],
      gone: [{ id: 'sent', goneAt: 1_798_452_000_002 }],
    },
    remaining: [refusedItem],
  },
])(
  'a waiting list that was stored by release $release is read, and its writes are sent',
  async ({ stored, remaining }) => {
    localStorage.setItem('veltora.outbox', JSON.stringify(stored))
    vi.resetModules()
    const { flushOutbox } = await import('./sendOutbox.ts')
    const { useOutbox } = await import('./outbox.ts')
    const server = await import('../../testing/server.ts')
    server.signIn()
    const requests = server.mockServer()
    await flushOutbox(cache)
    expect(requests.map(keyOf)).toEqual(['old'])
    expect(useOutbox.getState().queue).toEqual(remaining)
    expect(readStoredQueue()).toHaveLength(remaining.length)
    vi.resetModules()
  },
)

test('a payment whose answer was lost before the update from release 1.3.0 is recognized if it is typed again', async () => {
  const lostEntry = { key: 'lost', content: '93.3771775810.777164052', at: Date.now() }
  localStorage.setItem('veltora.unanswered', JSON.stringify([lostEntry]))
  vi.resetModules()
  const { sendEntry } = await import('./entries.ts')
  await (await import('./outbox.ts')).outboxRestored
  const server = await import('../../testing/server.ts')
  server.signIn()
  const requests = server.mockServer()
  const body = { party_id: 'sajid', direction: 'in', amount: 500 }
  await sendEntry(
    { key: 'typed again', end() {} },
    { method: 'POST', path: '/api/v1/payments', body, shopId: 'shop' },
    { waitingListFields: { kind: 'payment', label: 'Sajid' } },
  )
  expect(requests).toMatchObject([{ headers: { 'Idempotency-Key': 'lost', 'X-Typed-Anew': 'yes' } }])
  vi.resetModules()
})

test('an entry whose page was closed before the answer is sent by another page, and recognized if it is typed again', async () => {
  const openPage = async () => {
    vi.resetModules()
    const page = { ...(await import('./entries.ts')), ...(await import('./sendOutbox.ts')) }
    const server = await import('../../testing/server.ts')
    server.signIn()
    const spendOnTea = (key: string) =>
      page.sendEntry(
        { key, end() {} },
        { method: 'POST', path: '/api/v1/expenses', body: tea(500), shopId: 'shop' },
        { waitingListFields: { kind: 'expense', label: 'Tea' } },
      )
    return { ...page, ...server, spendOnTea }
  }
  const [closed, open] = [await openPage(), await openPage()]
  vi.useFakeTimers({ toFake: ['Date'] })
  vi.stubGlobal('fetch', () => new Promise(() => {}))
  void closed.spendOnTea('first')

  const requests = open.mockServer({}, ({ headers }) =>
    headers['X-Typed-Anew'] ? open.refusal(409, 'saved_before') : undefined,
  )
  notifyTabs()
  await open.flushOutbox(cache)
  expect(
    requests,
    'nothing may be sent in the first 30 seconds, because the other page may still be sending the entry',
  ).toEqual([])
  vi.setSystemTime(Date.now() + 31_000)
  await open.flushOutbox(cache)
  await expect(open.spendOnTea('second')).rejects.toMatchObject({ code: 'saved_before' })
  expect(requests.map(keyOf)).toEqual(['first', 'first'])
  vi.useRealTimers()
  vi.resetModules()
})

test('after a power cut, unsent writes are restored and sent, but deleted writes are not', async () => {
  const disk = new Map<string, unknown>()
  let answer = () => {}
  vi.doMock('./indexedDb.ts', async (original) => ({
    ...(await original<object>()),
    writeToIndexedDb: (storageKey: string, entries: [string, unknown][]) => {
      if (storageKey !== 'veltora.outbox') return
      for (const [id, value] of entries) value === null ? disk.delete(id) : disk.set(id, value)
    },
    readFromIndexedDb: async (storageKey: string) =>
      storageKey !== 'veltora.outbox'
        ? []
        : new Promise((resolve) => {
            answer = () => resolve([...disk.values()])
          }),
  }))
  const start = async () => {
    vi.resetModules()
    const { useOutbox } = await import('./outbox.ts')
    const { flushOutbox } = await import('./sendOutbox.ts')
    return { ...useOutbox.getState(), flushOutbox, ...(await import('../../testing/server.ts')) }
  }
  const before = await start()
  const keep = (id: string) => before.put(anItem(id))

  for (const id of ['deleted', 'waits']) keep(id)
  const oldRecord = localStorage.getItem('veltora.outbox')!
  before.remove('deleted')
  for (const id of ['new', 'newest']) keep(id)
  // The user corrects a queued write, which then waits with its new amount.
  before.put({ ...anItem('waits'), body: tea(70) })
  localStorage.setItem('veltora.outbox', oldRecord)

  const after = await start()
  after.signIn()
  const requests = after.mockServer()
  const sending = after.flushOutbox(cache)
  answer()
  await sending
  expect(requests.map(keyOf)).toEqual(['waits', 'new', 'newest'])
  expect(requests[0]!.body).toEqual(tea(70))
  expect(readStoredQueue()).toEqual([])
  vi.doUnmock('./indexedDb.ts')
  vi.resetModules()
})

test('a screen reader announces the offline state and each queued write once, but no retries', async () => {
  switchLanguage('en')
  vi.useFakeTimers()
  mockServer({}, dropConnection)
  const announcements: string[] = []
  vi.spyOn(createLiveRegion(), 'replaceChildren').mockImplementation((...words) => {
    announcements.push(...words.map((one) => (one as Element).textContent.split(' ')[0]!))
  })
  const after = async (change: () => void) => {
    act(change)
    await act(() => vi.advanceTimersByTimeAsync(300))
    return announcements.splice(0)
  }
  setOnline(false)
  render(<OfflineBanner />, {
    wrapper: ({ children }) => <QueryClientProvider client={cache}>{children}</QueryClientProvider>,
  })
  expect(await after(() => {})).toEqual(['No'])
  expect(await after(() => void queueItem('first'))).toEqual(['Saved'])
  expect(await after(() => void queueItem('second'))).toEqual(['Saved'])
  expect(await after(() => vi.advanceTimersByTime(7_000))).toEqual([])
  vi.useRealTimers()
})
