import { act, fireEvent, screen, waitFor, within } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { LendingDue, LendingEntry, LendingSummary } from '../../../contract/money/payments.ts'
import { NotificationMessage } from '../../../contract/settings/messages.ts'
import { refreshShopData } from '../../foundation/connection/queries.ts'
import { aRecord } from '../../testing/blank.ts'
import { aParty } from '../../testing/records.ts'
import { openScreen, tap, typeText } from '../../testing/screen.tsx'
import { type MockAnswers, type MockRequest, mockServer, refusal } from '../../testing/server.ts'
import { LendingSection } from './LendingSection.tsx'

const ali = aParty()
const entry = (id: string, changes: Partial<LendingEntry> = {}): LendingEntry => ({
  id,
  no: `PAY-${id}`,
  date: '2026-03-03',
  notes: null,
  direction: 'out',
  amount: 5000,
  status: 'posted',
  open: 5000,
  due_date: null,
  payment_token: 'seen',
  ...changes,
})
const nothing: LendingSummary = {
  lending: 0,
  lent: 0,
  borrowed: 0,
  bills: 0,
  settle: { in: { amount: 0 }, out: { amount: 0 }, both: { amount: 0 } },
  due: null,
  entries: [],
}

let summary: LendingSummary
let requests: MockRequest[]
let answers: MockAnswers
beforeEach(() => {
  summary = nothing
  answers = { 'GET /payments/lending/:party_id': () => summary }
  requests = mockServer(answers)
})
afterEach(() => vi.unstubAllGlobals())
const listWriteRequests = () => requests.filter(({ method }) => method !== 'GET')

test('a party without len-den has no reminder button, only buttons for a new entry', async () => {
  await openScreen(<LendingSection party={ali} />)
  expect(screen.getByText('No len-den open')).toBeTruthy()
  expect(screen.queryByText('Bills, old balance')).toBeNull()
  expect(screen.queryByText('Send reminder')).toBeNull()
  expect(screen.getByRole('button', { name: /^Gave money, no bill/ })).toBeTruthy()
})

const due: LendingDue = {
  status: 'late',
  due_date: '2026-03-20',
  days_late: 3,
  side: 'they_owe',
  reminded_at: null,
}
test.each([
  [due, 'Due back 20-03-2026 · 3 days late'],
  [{ ...due, status: 'today' }, 'Due back today'],
  [{ ...due, status: 'later' }, 'Due back 20-03-2026'],
  [{ ...due, status: 'later', side: 'we_owe' }, 'We give back by 20-03-2026'],
] as [LendingDue, string][])('the return date of %o reads "%s"', async (date, text) => {
  summary = { ...nothing, due: date }
  await openScreen(<LendingSection party={ali} />)
  expect(screen.getByText(text)).toBeTruthy()
})

test('a double tap on "Adjust now" sends one request and shows the adjusted amount', async () => {
  summary = { ...nothing, settle: { ...nothing.settle, both: { amount: 3000 } } }
  answers['POST /payments/settle/:party_id'] = () => ({ total: listWriteRequests().length > 1 ? 0 : 3000 })
  await openScreen(<LendingSection party={ali} />)
  const adjust = screen.getByRole('button', { name: 'Adjust now' })
  fireEvent.click(adjust)
  await tap(adjust)
  expect(listWriteRequests()).toHaveLength(1)
  expect(screen.getByText('Adjusted Rs. 3,000 against bills')).toBeTruthy()
})

test('an adjustment retried after an error reuses its idempotency key, unless the amount has changed', async () => {
  const settleWith = (amount: number) => ({ ...nothing, settle: { ...nothing.settle, both: { amount } } })
  summary = settleWith(3000)
  answers['POST /payments/settle/:party_id'] = refusal(502)
  await openScreen(<LendingSection party={ali} />)
  const adjust = () => tap(screen.getByRole('button', { name: 'Adjust now' }))
  await adjust()
  await adjust()
  summary = settleWith(700)
  await act(async () => refreshShopData())
  await screen.findByText('Rs. 700 that we owe them can pay what they owe us')
  await adjust()
  const [first, second, third] = listWriteRequests().map(({ headers }) => headers['Idempotency-Key'])
  expect(second).toBe(first)
  expect(third).not.toBe(first)
})

test.each([
  ['owner', 7],
  ['salesman', 0],
] as const)(
  'the latest eight len-den entries are shown, and the %s can edit or cancel %i of them',
  async (role, count) => {
    const closed = entry('closed', { open: 0 })
    const voided = entry('voided', { status: 'voided', open: 0 })
    const entries = [voided, closed, ...[...'12345678'].map((id) => entry(id))]
    summary = { ...nothing, entries }
    await openScreen(<LendingSection party={ali} />, role)
    expect(screen.getAllByRole('listitem')).toHaveLength(8)
    expect(screen.getAllByRole('button', { name: 'Return date' })).toHaveLength(6)
    expect(screen.queryAllByRole('button', { name: 'Edit' })).toHaveLength(count)
    expect(screen.queryAllByRole('button', { name: 'Cancel' })).toHaveLength(count)
  },
)

test('cancelling a len-den entry with the wrong direction opens a form for the opposite direction with the same amount', async () => {
  summary = {
    ...nothing,
    entries: [entry('0', { status: 'voided', open: 0 }), entry('1', { direction: 'in' })],
  }
  answers['POST /payments/:id/void'] = refusal(409, 'already_voided')
  await openScreen(<LendingSection party={ali} />)
  await tap(screen.getByRole('button', { name: 'Cancel' }))
  const sheet = within(screen.getByRole('dialog'))
  const cancelAndReenter = sheet.getByRole('button', { name: 'Cancel and enter as Gave money' })
  typeText(sheet.getByLabelText('Reason'), ' ab ')
  expect(cancelAndReenter).toHaveProperty('disabled', true)
  typeText(sheet.getByLabelText('Reason'), ' he gave it ')
  await tap(cancelAndReenter)
  expect(sheet.getByText('English already_voided')).toBeTruthy()

  answers['POST /payments/:id/void'] = undefined
  await tap(cancelAndReenter)
  const [first, second] = listWriteRequests()
  expect(second).toMatchObject({ path: '/api/v1/payments/1/void', body: { reason: 'he gave it' } })
  // The retry from the same sheet reuses the idempotency key, so the entry is cancelled only once.
  expect(second!.headers['Idempotency-Key']).toBe(first!.headers['Idempotency-Key'])
  const form = within(screen.getByRole('dialog', { name: /^Gave money, no bill/ }))
  const amount = form.getByLabelText('Amount')
  expect(amount).toHaveProperty('value', '5000')
  // The form opened by itself, so it ignores an early Enter, which was meant for the previous sheet.
  expect(fireEvent.keyDown(amount, { key: 'Enter' })).toBe(false)
})

test('if the browser blocks the chat window, a len-den reminder is marked as sent only when its link is tapped', async () => {
  vi.stubGlobal('open', () => null)
  summary = { ...nothing, lending: 5000, entries: [entry('1')] }
  const link = 'https://wa.me/923001234567'
  answers['POST /payments/lending/:party_id/remind'] = aRecord(NotificationMessage, { id: 'm', link })
  await openScreen(<LendingSection party={ali} />)
  await tap(screen.getByRole('button', { name: 'Send reminder' }))
  expect(listWriteRequests().map(({ path }) => path)).toEqual(['/api/v1/payments/lending/ali/remind'])

  const chat = await screen.findByRole('link', { name: 'Send on WhatsApp' })
  expect(chat).toHaveProperty('href', link)
  await tap(chat)
  await waitFor(() => expect(screen.getByText('WhatsApp opened with the reminder')).toBeTruthy())
  expect(listWriteRequests().at(-1)!.path).toBe('/api/v1/notifications/m/mark-sent')
})
