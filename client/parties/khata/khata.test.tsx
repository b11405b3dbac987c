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
import { PartyLedgerExport } from './PartyLedgerExport.tsx'
import { RemindersPage } from './RemindersPage.tsx'

const party = (name: string, balance: number) => aParty({ id: name, name, phone: `0300 ${name}`, balance })
const people = [party('Ali', 6000.24), party('Bilal', -2500), party('Chand', 0)]
const owing: ReminderRow[] = ['Danish', 'Ali'].map((name) => ({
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
let sendsItself: boolean
beforeEach(() => {
  sendsItself = false
  requests = mockServer({
    'GET /parties': ({ query }) => (query.with_balance ? people.filter(({ balance }) => balance) : people),
    'GET /reports/dashboard': aRecord(DashboardFigures, { receivable: 6000.24, payable: 2500 }),
    'GET /notifications/provider': () => ({ whatsapp_api: sendsItself, email: false }),
    'GET /notifications/reminders': owing,
    'POST /notifications/reminders': () => [
      sendsItself ? { ...message, status: 'sent', link: null } : message,
    ],
  })
})

const press = (name: string | RegExp) => tap(screen.getByRole('button', { name }))
const names = () => people.map(({ name }) => name).filter((name) => screen.queryByText(name))

test('the khata shows one side when its total is tapped, and a search finds those without a balance', async () => {
  const page = (
    <>
      <KhataPage />
      <CurrentUrl />
    </>
  )
  await openScreen(page, 'owner', '/khata?f=give')
  expect(names()).toEqual(['Bilal'])
  expect(screen.getByRole('button', { name: /Bilal/ }).textContent).toContain('2,500I have to give')
  // To the paisa, as on the person's own page.
  await press(/^I will get.*6,000\.24.*1 person/)
  expect(screen.getByRole('button', { name: /^A.*Ali/ }).textContent).toContain('6,000.24I will get')
  expect([names(), screen.getByTestId('address').textContent]).toEqual([['Ali'], '/khata?f=get'])
  await press(/^I will get/)
  expect([names(), screen.getByTestId('address').textContent]).toEqual([['Ali', 'Bilal'], '/khata'])

  typeText(screen.getByRole('textbox'), 'a')
  await screen.findByText('Chand')
  expect(screen.queryByText(/people/)).toBeNull()
  await press(/^I have to give/)
  expect(names()).toEqual(['Bilal'])
  await press(/Bilal/)
  expect(screen.getByTestId('address').textContent).toBe('/parties/Bilal')
})

/** What the browser gives for `window.open`: a window, or none where it blocks them. */
function browserWindow(isBlocked: boolean) {
  const page = document.implementation.createHTMLDocument()
  const chat = { closed: false, document: page, location: { replace: vi.fn() }, close: vi.fn() }
  // Only in the tap itself: once the server was asked it is too late.
  vi.stubGlobal('open', () => (isBlocked || requests.some(({ method }) => method === 'POST') ? null : chat))
  return chat
}
const written = () => requests.filter(({ method }) => method === 'POST').map(({ path }) => path)

test('a reminder opens its chat in the tap, and only then counts as sent', async () => {
  const chat = browserWindow(false)
  await openScreen(<RemindersPage />)
  await press('Remind Ali')
  expect(chat.location.replace).toHaveBeenCalledWith(message.link)
  expect(written()).toEqual(['/api/v1/notifications/reminders', '/api/v1/notifications/m1/mark-sent'])
  expect(requests.find(({ method }) => method === 'POST')!.body).toEqual({ party_ids: ['Ali'], min_days: 0 })
})

test('"send to all" opens the chat too when there is only one, and a failure takes the last result away', async () => {
  const chat = browserWindow(false)
  await openScreen(<RemindersPage />)
  await press('Send to all (1)')
  expect(chat.location.replace).toHaveBeenCalledWith(message.link)
  mockServer({ 'POST /notifications/reminders': refusal(500, 'fault') })
  await press('Remind Ali')
  expect(screen.getAllByRole('alert').map(({ textContent }) => textContent)).toEqual(['English fault'])
})

test('a reminder whose answer was lost is not sent twice by a second tap', async () => {
  sendsItself = true
  await openScreen(<RemindersPage />)
  const answers: MockAnswers = {
    'GET /notifications/reminders': owing,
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

test('where no window opens, the link is there to be tapped', async () => {
  browserWindow(true)
  await openScreen(<RemindersPage />)
  await press('Remind Ali')
  expect(written()).toHaveLength(1)
  const link = screen.getByRole<HTMLAnchorElement>('link', { name: /^03001234567/ })
  expect(link.href).toBe(message.link)
  await tap(link)
  expect(written()[1]).toBe('/api/v1/notifications/m1/mark-sent')
})

test('a server that sends by itself is told whom the filter means', async () => {
  sendsItself = true
  await openScreen(<RemindersPage />)
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Remind Danish' }).disabled).toBe(true)
  await press('Older than 15 days')
  await press('Send to all (1)')
  expect(requests.find(({ method }) => method === 'POST')!.body).toEqual({ party_ids: null, min_days: 15 })
  expect(within(screen.getByRole('alert')).getByText('1 reminder sent.')).toBeTruthy()
  expect(screen.queryByRole('link')).toBeNull()
})

test('that nobody owes is said only of everyone', async () => {
  mockServer({ 'GET /notifications/reminders': [] })
  await openScreen(<RemindersPage />)
  screen.getByText('Nobody owes you right now')
  await press('Older than 15 days')
  screen.getByText('Nothing found')
})

test('on a phone, the ledger is downloaded from inside its card, because a tap on the heading only opens the card', async () => {
  vi.spyOn(window, 'innerWidth', 'get').mockReturnValue(360)
  await openScreen(<PartyLedgerExport party={aParty()} />)
  const download = screen.getByText('Download')
  expect(download.closest('[hidden]')).toBeTruthy()
  await tap(screen.getByRole('button', { name: 'Account ledger' }))
  expect(download.closest('[hidden]')).toBeNull()
})
