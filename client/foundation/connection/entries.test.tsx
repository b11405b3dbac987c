import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react'
import { MemoryRouter } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ExpenseRequest } from '../../../contract/money/expenses.ts'
import { clearOutbox } from '../../testing/outbox.ts'
import { CurrentUrl } from '../../testing/screen.tsx'
import { dropConnection, type MockRequest, mockServer, refusal, signIn } from '../../testing/server.ts'
import { ErrorNote } from '../kit/index.ts'
import { type AlreadySavedError, sendEntry } from './entries.ts'
import { useOutbox } from './outbox.ts'
import { useShopQuery } from './queries.ts'
import { queryCache } from './queryCache.ts'
import { recordPagePath } from './savedRecords.ts'
import { useShopMutation } from './shopMutation.ts'
import { UnseenErrors } from './UnseenErrors.tsx'

const cache = new QueryClient()
const queue = { kind: 'expense' as const, label: ({ amount }: ExpenseRequest) => `Tea · Rs. ${amount}` }
const tea = (amount: number) => ({ category_id: 'tea', amount })
const keyOf = ({ headers }: MockRequest) => headers['Idempotency-Key']

beforeEach(() => {
  clearOutbox()
  signIn()
})
afterEach(() => vi.useRealTimers())

/**
 * Opens an expense form. By default, its entries can wait on the device. `save` sends an expense and returns the answer or the
 * error; `close` closes the form.
 */
function openForm(options: object = { queue }) {
  const { result, unmount } = renderHook(() => useShopMutation('POST', () => '/api/v1/expenses', options), {
    wrapper: ({ children }) => <QueryClientProvider client={cache}>{children}</QueryClientProvider>,
  })
  const send = (expense: ExpenseRequest): Promise<unknown> => result.current.mutateAsync(expense)
  return {
    send,
    close: unmount,
    save: (expense: ExpenseRequest) => act(() => send(expense).catch((error) => error)),
  }
}

/** Mocks a server that holds back each answer until `answer` is called with the request's index. */
function serveSlowly() {
  const answers: (() => void)[] = []
  const requests = mockServer({}, () => new Promise((resolve) => answers.push(() => resolve(undefined))))
  const answer = async (index: number) => {
    await vi.waitFor(() => expect(answers.length).toBeGreaterThan(index))
    answers[index]!()
  }
  return { requests, answer }
}

test('a user who types the same entry again before the server answers is asked whether it is a duplicate', async () => {
  const { requests, answer } = serveSlowly()
  const [first, again, next] = [openForm(), openForm(), openForm()]
  const slow = first.send(tea(500))
  await vi.waitFor(() => expect(requests).toHaveLength(1))
  expect(await again.save(tea(500))).toMatchObject({ code: 'saved_before' })
  await act(async () => {
    await answer(0)
    await slow
    // The first expense is saved now, so the same amount is a new expense.
    const more = next.send(tea(500))
    await answer(1)
    await more
  })
  expect(new Set(requests.map(keyOf)).size).toBe(2)
})

test('the same expense from two users gets two idempotency keys, even while the first has no answer', async () => {
  const { requests, answer } = serveSlowly()
  const [last, next] = [openForm(), openForm()]
  await act(async () => {
    const slow = last.send(tea(500))
    await vi.waitFor(() => expect(requests).toHaveLength(1))
    signIn({ id: 'hamza' })
    const other = next.send(tea(500))
    await answer(0)
    await answer(1)
    await Promise.all([slow, other])
  })
  expect(new Set(requests.map(keyOf)).size).toBe(2)
})

test('a form keeps its idempotency key until the entry is saved, even if the user changes the amount', async () => {
  const answers = [refusal(500), refusal(409, 'in_progress'), refusal(422, 'day_closed')]
  const requests = mockServer({}, () => answers.shift())
  const { save } = openForm({})
  for (const amount of [500, 600, 600, 500, 500]) await save(tea(amount))
  const [first, ...others] = requests.map(keyOf)
  const next = others.pop()
  expect(others).toEqual([first, first, first])
  expect(next).not.toBe(first)
})

test.each([
  { typed: 'the same expense', amount: 500, minutes: 5, isSame: true },
  { typed: 'another amount', amount: 600, minutes: 5, isSame: false },
  { typed: 'the same expense after 31 minutes', amount: 500, minutes: 31, isSame: false },
])('after a lost answer, $typed in a new form reuses the idempotency key: $isSame', async (again) => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const requests = mockServer({}, () => refusal(500))
  const unansweredForm = openForm()
  await unansweredForm.save({ ...tea(500), approval_pin: '98765' } as ExpenseRequest)
  unansweredForm.close()
  // The device stores only a hash of the entry: neither the PIN nor the category is readable.
  expect(JSON.stringify(localStorage)).not.toMatch(/\b(98765|tea)\b/)
  vi.setSystemTime(Date.now() + again.minutes * 60_000)
  await openForm().save(tea(again.amount))
  expect(keyOf(requests[1]!) === keyOf(requests[0]!)).toBe(again.isSame)
})

test('an entry retyped after a lost answer is sent as a possible duplicate until the user confirms a new entry', async () => {
  const answers = [refusal(500), refusal(409, 'saved_before', { id: 'a', no: 'EXP-7' })]
  const requests = mockServer({}, () => answers.shift())
  const unansweredForm = openForm({ queue })
  await unansweredForm.save(tea(500))
  unansweredForm.close()
  const secondForm = openForm({ queue })
  const error = (await secondForm.save(tea(500))) as AlreadySavedError
  expect(error.savedRecord.no).toBe('EXP-7')
  error.treatAsNew()
  await secondForm.save(tea(500))
  const [first, second, another] = requests.map(keyOf)
  expect(second).toBe(first)
  expect(another).not.toBe(first)
  expect(requests.map(({ headers }) => headers['X-Typed-Anew'])).toEqual([undefined, 'yes', undefined])
})

test.each([
  { what: 'an old balance', path: 'ledger/parties/sajid/opening-balance', page: '/parties/sajid' },
  { what: 'a stock adjustment', path: 'accessories/cable/adjust', page: '/accessories/cable' },
  { what: 'a new item', path: 'accessories', page: '/accessories' },
  { what: 'a new money account', path: 'ledger/accounts', page: '/more/cash' },
  { what: 'a bulk price change', path: 'accessories/bulk-price', page: '/accessories' },
  { what: 'a held sale', path: 'sales/held', page: undefined },
])(
  '$what that is typed again after a lost answer is not saved twice without asking the user',
  async ({ path, page }) => {
    const answers = [refusal(500), refusal(409, 'saved_before')]
    const requests = mockServer({}, () => answers.shift())
    const write = { method: 'POST', path: `/api/v1/${path}`, body: { amount: 5_000 }, shopId: 'shop' }
    const save = (key: string) => sendEntry({ key, end() {} }, write).catch((error) => error)
    await save('first')
    const error = (await save('anew')) as AlreadySavedError
    expect(requests.map(keyOf)).toEqual(['first', 'first'])
    expect(recordPagePath(error.path, error.savedRecord)).toBe(page)
  },
)

test.each([
  { event: 'the form was closed while saving', leave: (form: ReturnType<typeof openForm>) => form.close() },
  { event: 'the page was reloaded while saving', leave: () => window.dispatchEvent(new Event('pagehide')) },
])(
  'if the same entry already waits on the device because $event, the user is asked whether it is a duplicate',
  async ({ leave }) => {
    const cuts: (() => void)[] = []
    mockServer(
      {},
      () => new Promise((_, reject) => cuts.push(() => reject(new TypeError('Failed to fetch')))),
    )
    const first = openForm()
    const waiting = first.send(tea(700))
    await vi.waitFor(() => expect(cuts).toHaveLength(1))
    leave(first)
    cuts[0]!()
    await act(() => waiting)
    window.dispatchEvent(new Event('pageshow'))
    mockServer({}, dropConnection)
    const next = openForm()
    const error = (await next.save(tea(700))) as AlreadySavedError
    expect(error.code).toBe('saved_before')
    error.treatAsNew()
    await next.save(tea(700))
    expect(useOutbox.getState().queue).toHaveLength(2)
  },
)

test('a change of a record that is made twice is sent once, and the next change gets its own idempotency key', async () => {
  const { requests, answer } = serveSlowly()
  const { result } = renderHook(() => useShopMutation('PATCH', () => `/api/v1/staff/${String('zain')}`), {
    wrapper: ({ children }) => <QueryClientProvider client={cache}>{children}</QueryClientProvider>,
  })
  await act(async () => {
    const changes = (['manager', 'manager', 'technician'] as const).map((role) =>
      result.current.mutateAsync({ role }),
    )
    await answer(0)
    await answer(1)
    await Promise.all(changes)
  })
  expect(requests.map(({ body }) => body.role)).toEqual(['manager', 'technician'])
  expect(new Set(requests.map(keyOf)).size).toBe(2)
})

test('an entry that is typed again is treated as a duplicate until the reloaded list shows the first entry', async () => {
  const listAnswers: (() => void)[] = []
  const requests = mockServer({
    'GET /expenses': () => new Promise((resolve) => listAnswers.push(() => resolve([]))),
  })
  const shown = renderHook(() => useShopQuery('/api/v1/expenses').data, {
    wrapper: ({ children }) => <QueryClientProvider client={queryCache}>{children}</QueryClientProvider>,
  })
  await vi.waitFor(() => expect(listAnswers).toHaveLength(1))
  listAnswers[0]!()
  await vi.waitFor(() => expect(shown.result.current).toEqual([]))
  const sent = () => requests.filter(({ method }) => method === 'POST')
  const form = openForm()
  const saving = form.send(tea(500))
  await vi.waitFor(() => expect(listAnswers).toHaveLength(2))
  form.close()
  const again = openForm().send(tea(500))
  await expect(again).rejects.toMatchObject({ code: 'saved_before' })
  await act(async () => {
    listAnswers[1]!()
    await saving
  })
  expect(sent()).toHaveLength(1)

  const receipt = openForm({ queue, hasReceipt: true })
  // The list never arrives, but a form with a receipt doesn't wait for it.
  await act(() => receipt.send(tea(500)))
  expect(sent()).toHaveLength(2)
})

test('an offline entry is recognized as a duplicate only until its form shows that the entry is queued', async () => {
  mockServer({}, dropConnection)
  const hashPresence: boolean[] = []
  const unsubscribe = useOutbox.subscribe(({ queue: [entry] }) => {
    if (entry) hashPresence.push(entry.contentHash !== undefined)
  })
  await openForm().save(tea(500))
  unsubscribe()
  expect([hashPresence[0], hashPresence.at(-1)]).toEqual([true, false])
})

test('an entry waits on the device while a proxy answers for a server that is down', async () => {
  mockServer({}, () => refusal(502))
  await openForm({ queue }).save(tea(500))
  expect(useOutbox.getState().queue).toMatchObject([{ label: 'Tea · Rs. 500', error: null }])
})

test('a refused entry is reported to the user who made it, not to the next user of the device', async () => {
  const refusals: (() => void)[] = []
  mockServer({}, () => new Promise((resolve) => refusals.push(() => resolve(refusal(422, 'day_closed')))))
  const form = openForm({})
  const sent = form.send(tea(40_000)).catch(() => {})
  await vi.waitFor(() => expect(refusals).toHaveLength(1))
  form.close()
  signIn({ id: 'usman' })
  refusals[0]!()
  await act(() => sent)
  const { container } = render(<UnseenErrors />)
  expect(container.textContent).toBe('')
  act(() => signIn())
  screen.getByText(/^Your last change was not saved/)
})

test('a form changed after a lost answer gets a new idempotency key only if the user confirms another entry', async () => {
  const answers = [refusal(500), refusal(409, 'key_reused', { id: 'a', no: 'INV-7' })]
  const requests = mockServer({}, () => answers.shift())
  const { save } = openForm({})
  await save(tea(500))
  const error = await save(tea(600))
  render(
    <MemoryRouter>
      <ErrorNote error={error} />
      <CurrentUrl />
    </MemoryRouter>,
  )
  expect(screen.getByRole('alert').textContent).toContain('INV-7')
  fireEvent.click(screen.getByText('No, this is another entry'))
  await save(tea(600))
  const [first, changed, another] = requests.map(keyOf)
  expect(changed).toBe(first)
  expect(another).not.toBe(first)
})

test.each([
  { fails: 'is refused', answer: () => refusal(422, 'day_closed'), error: 'English day_closed' },
  { fails: 'gets a server error', answer: () => refusal(500), error: null },
  { fails: 'comes from an outdated page', answer: () => refusal(409, 'older_screen'), error: null },
])(
  'if its form was closed, an entry that $fails moves to the waiting list with the error: $error',
  async ({ answer, error }) => {
    const answers: (() => void)[] = []
    mockServer({}, () => new Promise((resolve) => answers.push(() => resolve(answer()))))
    const form = openForm()
    const sent = form.send(tea(500)).catch(() => {})
    await vi.waitFor(() => expect(answers).toHaveLength(1))
    expect(
      useOutbox.getState().queue,
      'the waiting list must be empty while the form is still sending',
    ).toEqual([])
    form.close()
    answers[0]!()
    await act(() => sent)
    expect(useOutbox.getState().queue).toMatchObject([{ label: 'Tea · Rs. 500', error }])
  },
)

test('a refused entry that is typed again keeps its idempotency key, and leaves the waiting list when it is saved', async () => {
  const refusals: (() => void)[] = []
  const requests = mockServer(
    {},
    () => new Promise((resolve) => refusals.push(() => resolve(refusal(422, 'day_closed')))),
  )
  const form = openForm()
  const sent = form.send(tea(500)).catch(() => {})
  await vi.waitFor(() => expect(refusals).toHaveLength(1))
  form.close()
  refusals[0]!()
  await act(() => sent)
  const laterRequests = mockServer()
  expect(await openForm().save(tea(500))).not.toBeInstanceOf(Error)
  expect(laterRequests.filter(({ method }) => method === 'POST').map(keyOf)).toEqual(requests.map(keyOf))
  expect(useOutbox.getState().queue).toEqual([])
})

test('the corrected version of a refused entry is stored on the device before it is sent', async () => {
  const answers: (() => void)[] = []
  mockServer({}, () => new Promise((resolve) => answers.push(() => resolve(refusal(422, 'day_closed')))))
  const { put, setError } = useOutbox.getState()
  const write = { method: 'POST' as const, path: '/api/v1/expenses', shopId: 'shop' }
  const names = { kind: 'expense' as const, label: 'Tea', userId: 'bilal', userName: 'Bilal' }
  put({ id: 'refused', ...write, ...names, body: tea(500), error: null })
  setError('refused', 'Refused')
  const sent = sendEntry(
    { key: 'refused', end() {} },
    { ...write, body: tea(600) },
    { waitingListFields: names },
  )
  expect(JSON.parse(localStorage.getItem('veltora.outbox')!).queue).toMatchObject([
    { id: 'refused', body: tea(600), error: null },
  ])
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  answers[0]!()
  await expect(sent).rejects.toMatchObject({ code: 'day_closed' })
  // The entry stays in the waiting list although its form is open, because the user may close the form without another try.
  expect(useOutbox.getState().queue).toMatchObject([{ body: tea(600), error: 'English day_closed' }])
})

test('a refused entry leaves the waiting list if a later try was saved, and the user can then send another entry', async () => {
  const answers = [refusal(500), refusal(409, 'key_reused', { no: 'EXP-7' })]
  const requests = mockServer({}, () => answers.shift())
  const { put } = useOutbox.getState()
  const names = { kind: 'expense' as const, label: 'Tea' }
  const write = { method: 'POST' as const, path: '/api/v1/expenses', shopId: 'shop' }
  put({
    id: 'refused',
    ...write,
    ...names,
    body: tea(500),
    userId: 'bilal',
    userName: 'Bilal',
    error: 'Closed',
  })
  const entry = { key: 'refused', end() {} }
  const save = (amount: number) =>
    sendEntry(entry, { ...write, body: tea(amount) }, { waitingListFields: names }).catch((error) => error)
  await save(600)
  const error = (await save(700)) as AlreadySavedError
  expect(useOutbox.getState().queue).toEqual([])
  error.treatAsNew()
  await save(700)
  expect(requests.map(keyOf)).toEqual(['refused', 'refused', entry.key])
  expect(entry.key).not.toBe('refused')
})

test('a failed return whose form was closed shows a notice, and typing it again reuses its idempotency key', async () => {
  const answers = [refusal(500), refusal(500), refusal(422, 'day_closed')]
  const requests = mockServer({}, () => answers.shift())
  async function sendReturn() {
    const { result, unmount } = renderHook(() => useShopMutation('POST', () => '/api/v1/returns/sale'), {
      wrapper: ({ children }) => <QueryClientProvider client={cache}>{children}</QueryClientProvider>,
    })
    const sent = result.current
      .mutateAsync({ invoice_id: 'sale', line_ids: ['a15'], settlement: 'refund', preview_token: null })
      .catch(() => {})
    unmount()
    await act(() => sent)
  }
  render(<UnseenErrors />)
  await sendReturn()
  screen.getByText(/^Return: /)
  fireEvent.click(screen.getByLabelText('Close'))
  await sendReturn()
  // After 30 minutes, an entry is recognized as a duplicate only because its error notice is still open.
  vi.useFakeTimers({ toFake: ['Date'] })
  vi.setSystemTime(Date.now() + 31 * 60_000)
  await sendReturn()
  expect(new Set(requests.map(keyOf)).size).toBe(1)
  screen.getByText('Not saved: Return. English day_closed')
})

test('a retyped write gets a new idempotency key if it can’t wait on the device and isn’t listed in savedRecords.ts', async () => {
  const requests = mockServer({}, () => refusal(500))
  const unansweredForm = openForm({})
  await unansweredForm.save(tea(500))
  unansweredForm.close()
  await openForm({}).save(tea(500))
  expect(keyOf(requests[1]!)).not.toBe(keyOf(requests[0]!))
})

test('an entry whose form is open when the answer arrives causes no separate error notice', async () => {
  mockServer({})
  await openForm().save(tea(500))
  mockServer({}, () => refusal(422, 'day_closed'))
  await openForm({}).save(tea(500))
  mockServer({}, dropConnection)
  await openForm().save(tea(500))
  cleanup()
  const { container } = render(<UnseenErrors />)
  expect(container.textContent).toBe('')
})
