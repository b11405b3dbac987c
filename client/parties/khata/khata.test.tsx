import { screen, within } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { DashboardFigures } from '../../../contract/reports/dashboard.ts'
import type { NotificationMessage, ReminderRow } from '../../../contract/settings/messages.ts'
import { aRecord } from '../../testing/blank.ts'
import { aParty } from '../../testing/records.ts'
import { CurrentUrl, openScreen, tap, typeText } from '../../testing/screen.tsx'
import {
  dropConnection,
  type MockAnswers,
  type MockRequest,
  mockServer,
  refusal,
} from '../../testing/server.ts'
import { KhataPage } from './KhataPage.tsx'
import { RemindersPage } from './RemindersPage.tsx'

const party = (name: string, balance: number) => aParty({ id: name, name, phone: `0300 ${name}`, balance })
const people = [party('Ali', 6000.24), party('Bilal', -2500), party('Chand', 0)]
const reminderRows: ReminderRow[] = ['Danish', 'Ali'].map((name) => ({
  party_id: name,
  name,
  phone: name === 'Ali' ? '03001234567' : null,
  phone_or_city: name === 'Ali' ? '03001234567' : 'Kasur',
  balance: 6000,
  due: 6000,
  due_on: null,
  days_since: 20,
  last_reminded_at: null,
}))
const message: NotificationMessage = {
  id: 'm1',
  channel: 'whatsapp',
  recipient: '03001234567',
  created_at: '2025-05-03T10:00:00.000Z',
  status: 'queued',
  body: '…',
  error: null,
  link: 'https://wa.me/923001234567?text=x',
}

let requests: MockRequest[]
let serverSendsMessages: boolean
beforeEach(() => {
  serverSendsMessages = false
  requests = mockServer({
    'GET /parties': ({ query }) => (query.with_balance ? people.filter(({ balance }) => balance) : people),
    'GET /reports/dashboard': aRecord(DashboardFigures, { receivable: 6000.24, payable: 2500 }),
    'GET /notifications/provider': () => ({ whatsapp_api: serverSendsMessages, email: false }),
    'GET /notifications/reminders': reminderRows,
    'POST /notifications/reminders': () => [
      serverSendsMessages ? { ...message, status: 'sent', link: null } : message,
    ],
  })
})

const press = (name: string | RegExp) => tap(screen.getByRole('button', { name }))
const listVisibleNames = () => people.map(({ name }) => name).filter((name) => screen.queryByText(name))

test('tapping a total filters the khata list by that side, and a search also finds parties without a balance', async () => {
  const page = (
    <>
      <KhataPage />
      <CurrentUrl />
    </>
  )
  await openScreen(page, 'owner', '/khata?f=give')
  expect(listVisibleNames()).toEqual(['Bilal'])
  expect(screen.getByRole('button', { name: /Bilal/ }).textContent).toContain('2,500I have to give')
  await press(/^I will get.*6,000.*1 person/)
  expect(screen.getByRole('button', { name: /^A.*Ali/ }).textContent).toContain('6,000I will get')
  expect([listVisibleNames(), screen.getByTestId('address').textContent]).toEqual([['Ali'], '/khata?f=get'])
  await press(/^I will get/)
  expect([listVisibleNames(), screen.getByTestId('address').textContent]).toEqual([
    ['Ali', 'Bilal'],
    '/khata',
  ])

  typeText(screen.getByRole('textbox'), 'a')
  await screen.findByText('Chand')
  expect(screen.queryByText(/people/)).toBeNull()
  await press(/^I have to give/)
  expect(listVisibleNames()).toEqual(['Bilal'])
  await press(/Bilal/)
  expect(screen.getByTestId('address').textContent).toBe('/parties/Bilal')
})

/** Mocks `window.open`: it returns a chat window, or `null` if the browser blocks new windows. */
function mockChatWindow(isBlocked: boolean) {
  const page = document.implementation.createHTMLDocument()
  const chat = { closed: false, document: page, location: { replace: vi.fn() }, close: vi.fn() }
  // Browsers open a window only during the tap. After a request to the server, `open` returns `null`, too.
  vi.stubGlobal('open', () => (isBlocked || requests.some(({ method }) => method === 'POST') ? null : chat))
  return chat
}
const listWrittenPaths = () => requests.filter(({ method }) => method === 'POST').map(({ path }) => path)

test('a reminder opens its WhatsApp chat during the tap, and is then marked as sent', async () => {
  const chat = mockChatWindow(false)
  await openScreen(<RemindersPage />)
  await press('Remind Ali')
  expect(chat.location.replace).toHaveBeenCalledWith(message.link)
  expect(listWrittenPaths()).toEqual([
    '/api/v1/notifications/reminders',
    '/api/v1/notifications/m1/mark-sent',
  ])
  expect(requests.find(({ method }) => method === 'POST')!.body).toEqual({ party_ids: ['Ali'], min_days: 0 })
})

test('"Send to all" opens the chat of a single recipient, and an error replaces the previous result', async () => {
  const chat = mockChatWindow(false)
  await openScreen(<RemindersPage />)
  await press('Send to all (1)')
  expect(chat.location.replace).toHaveBeenCalledWith(message.link)
  mockServer({ 'POST /notifications/reminders': refusal(500, 'fault') })
  await press('Remind Ali')
  expect(screen.getAllByRole('alert').map(({ textContent }) => textContent)).toEqual(['English fault'])
})

test('a reminder retried after a lost answer reuses its idempotency key, and the next reminder gets a new one', async () => {
  serverSendsMessages = true
  await openScreen(<RemindersPage />)
  const answers: MockAnswers = {
    'GET /notifications/reminders': reminderRows,
    'GET /notifications/provider': { whatsapp_api: true, email: false },
    'POST /notifications/reminders': dropConnection,
  }
  const sent = mockServer(answers)
  await press('Remind Ali')
  answers['POST /notifications/reminders'] = [{ ...message, status: 'sent', link: null }]
  await press('Remind Ali')
  await press('Remind Ali')
  const [lost, again, another] = sent.flatMap(({ method, headers }) =>
    method === 'POST' ? headers['Idempotency-Key'] : [],
  )
  expect(again).toBe(lost)
  expect(another).not.toBe(lost)
})

test('if the browser blocks the chat window, a reminder is marked as sent only when its link is tapped', async () => {
  mockChatWindow(true)
  await openScreen(<RemindersPage />)
  await press('Remind Ali')
  expect(listWrittenPaths()).toHaveLength(1)
  const link = screen.getByRole<HTMLAnchorElement>('link', { name: /^03001234567/ })
  expect(link.href).toBe(message.link)
  await tap(link)
  expect(listWrittenPaths()[1]).toBe('/api/v1/notifications/m1/mark-sent')
})

test('if the server sends reminders itself, "Send to all" sends it the selected filter, not a list of parties', async () => {
  serverSendsMessages = true
  await openScreen(<RemindersPage />)
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Remind Danish' }).disabled).toBe(true)
  await press('Older than 15 days')
  await press('Send to all (1)')
  expect(requests.find(({ method }) => method === 'POST')!.body).toEqual({ party_ids: null, min_days: 15 })
  expect(within(screen.getByRole('alert')).getByText('1 reminder sent.')).toBeTruthy()
  expect(screen.queryByRole('link')).toBeNull()
})

test('an empty reminder list says "Nobody owes you right now", and with a filter "Nothing found"', async () => {
  mockServer({ 'GET /notifications/reminders': [] })
  await openScreen(<RemindersPage />)
  screen.getByText('Nobody owes you right now')
  await press('Older than 15 days')
  screen.getByText('Nothing found')
})
