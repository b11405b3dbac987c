import { act, fireEvent, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import { NotificationMessage, NotificationSettings } from '../../../contract/settings/messages.ts'
import { queryCache } from '../../foundation/connection/queryCache.ts'
import { aRecord } from '../../testing/blank.ts'
import { openScreen, tap, typeText } from '../../testing/screen.tsx'
import { mockServer } from '../../testing/server.ts'
import { NotificationsPage } from './NotificationsPage.tsx'

const link = 'https://wa.me/923001234567?text=x'
const aMessage = (more: Partial<NotificationMessage>) =>
  aRecord(NotificationMessage, {
    id: 'one',
    channel: 'whatsapp',
    status: 'queued',
    link,
    error: null,
    ...more,
  })
const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>('button', { name })
const input = (label: string) => screen.getByLabelText<HTMLInputElement>(label, { selector: 'input' })
const openSettings = () => openScreen(<NotificationsPage />, 'owner', '/?tab=settings')
afterEach(() => void vi.restoreAllMocks())

test('a salesman sees the messages without their settings, and only the WhatsApp links of unsent messages', async () => {
  const requests = mockServer({
    'GET /notifications': [
      aMessage({ id: 'waits' }),
      aMessage({ id: 'gone', status: 'sent' }),
      aMessage({ id: 'odd', status: 'failed', error: 'No line', link: 'https://wa.me.example/1' }),
    ],
  })
  await openScreen(<NotificationsPage />, 'salesman', '/?tab=settings')
  expect(screen.getAllByRole<HTMLAnchorElement>('link').map(({ href }) => href)).toEqual([link])
  expect([screen.queryByText('Settings'), screen.getByText('No line')]).toEqual([null, expect.anything()])
  await tap(button(/^Mark sent/))
  expect(requests.map(({ path }) => path.replace('/api/v1/notifications', ''))).toEqual([
    '',
    '/waits/mark-sent',
    '',
  ])
})

test('saving the message settings keeps unsaved input, and changes made on another device', async () => {
  let stored = NotificationSettings.parse({ owner_email: 'bilal@shop.example' })
  mockServer({
    'GET /notifications/settings': () => stored,
    'PUT /notifications/settings': ({ body }) => {
      stored = NotificationSettings.parse(body)
      return stored
    },
  })
  await openSettings()
  const days = input('When the account has sat for')
  for (const [typed, kept] of [
    ['', '7'],
    ['0', '7'],
    ['-5', '1'],
    ['120', '90'],
  ] as const) {
    typeText(days, typed)
    expect(days.value).toBe(typed)
    fireEvent.blur(days)
    expect(days.value).toBe(kept)
  }
  await tap(screen.getAllByLabelText("Send the day's hisaab every night · Email", { selector: 'input' })[0]!)
  await act(() => queryCache.invalidateQueries())
  await tap(button('Messages'))
  await tap(button('Settings'))
  expect(button("Send today's hisaab now").disabled).toBe(true)
  stored = { ...stored, owner_email: 'asif@shop.example' }
  await tap(button('Save'))
  await screen.findByText('Settings saved')
  expect(stored).toMatchObject({
    owner_email: 'asif@shop.example',
    reminder_after_days: 90,
    owner_daily_report_email: true,
  })
  expect(button("Send today's hisaab now").disabled).toBe(false)
})

test.each([
  { answer: aMessage({ status: 'sent', link: null }), opens: false, says: "Sent to the owner's WhatsApp." },
  { answer: aMessage({}), opens: true, says: 'Opened in WhatsApp; tap send there.' },
  { answer: aMessage({}), opens: false, says: 'Not sent yet. It waits under Messages.' },
  { answer: aMessage({ status: 'failed', error: 'No line', link: null }), opens: true, says: 'No line' },
])('sending today’s hisaab shows its result: $says', async ({ answer, opens, says }) => {
  const page = {
    document: document.implementation.createHTMLDocument(),
    location: { replace: vi.fn() },
    close: vi.fn(),
  }
  vi.spyOn(window, 'open').mockReturnValue(opens ? (page as unknown as Window) : null)
  mockServer({
    'GET /notifications/settings': NotificationSettings.parse({ owner_whatsapp: '03001234567' }),
    'POST /notifications/daily-report': answer,
  })
  await openSettings()
  await tap(button("Send today's hisaab now"))
  await screen.findByText(says)
  expect(page.location.replace.mock.calls).toEqual(says.startsWith('Opened') ? [[link]] : [])
})
