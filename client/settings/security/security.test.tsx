import { screen, within } from '@testing-library/react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { LoginSession, SecurityDevice } from '../../../contract/users/security.ts'
import { aRecord } from '../../testing/blank.ts'
import { openScreen, tap, typeText } from '../../testing/screen.tsx'
import { mockServer, refusal } from '../../testing/server.ts'
import { LoginActivityPage } from './LoginActivityPage.tsx'
import { LoginSecurityPage } from './LoginSecurityPage.tsx'
import { deviceName, timeAgo } from './signIns.ts'

test.each([
  [null, 'Unknown device'],
  ['curl/8', 'Browser'],
  ['Mozilla/5.0 (Linux; Android 13; wv) Chrome/120 Safari/537', 'Shop app · Android'],
  ['Mozilla/5.0 (Windows NT 10.0) Chrome/120 Safari/537 Edg/120', 'Edge · Windows'],
  ['Mozilla/5.0 (iPhone; CPU iPhone OS 17 like Mac OS X) Safari/604', 'Safari · iPhone / iPad'],
])('the user agent %s is shown as "%s"', (agent, name) => expect(deviceName(agent)).toBe(name))

test.each([
  [-90, 'just now'],
  [30, 'just now'],
  [45, '1 min ago'],
  [59 * 60 + 40, '1 h ago'],
  [47 * 3600, '47 h ago'],
  [47 * 3600 + 40 * 60, '2 days ago'],
])('a time %i seconds ago is shown as "%s"', (seconds, said) => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  expect(timeAgo(new Date(Date.now() - seconds * 1000).toISOString())).toBe(said)
})

test("only another device's open sign-in can be ended", async () => {
  const open = aRecord(LoginSession, { ended_at: null })
  let hamza = { ...open, id: 'h', user_name: 'Hamza' }
  mockServer({
    'GET /login-activity': () => [{ ...open, id: 'mine', online: true, this_device: true }, hamza],
    'POST /login-activity/:id/end': ({ params }) => {
      if (params.id === 'h') hamza = { ...hamza, ended_at: open.started_at, end_reason: 'owner' }
    },
  })
  await openScreen(<LoginActivityPage />)
  await tap(screen.getByRole('button', { name: /^Log out this device/ }))
  await tap(within(screen.getByRole('dialog')).getByRole('button', { name: 'Log out this device' }))
  await screen.findByText('Logged out by owner')
  expect(screen.queryByRole('button', { name: /^Log out this device/ })).toBeNull()
})

test('switching the login hours on also saves their unsaved times, and a rejected save keeps the input', async () => {
  let rules = { device_approval: false, hours_on: false, hours_from: '09:00', hours_to: '23:00' }
  let isRefusing = true
  const decided_at = '2025-03-03T07:00:00.000Z'
  mockServer({
    'GET /security': () => ({
      rules,
      pending: 0,
      devices: [aRecord(SecurityDevice, { status: 'approved', last_used_at: null, decided_at })],
    }),
    'PUT /security/rules': ({ body }) => {
      if (isRefusing) return refusal(403, 'forbidden')
      rules = { ...rules, ...body }
    },
  })
  await openScreen(<LoginSecurityPage />)
  expect(screen.getByText(/Last used/).textContent).toContain('03-03-2025')
  expect(screen.queryByText('Phones you said no to')).toBeNull()
  const saveButton = () => screen.queryByRole('button', { name: 'Save the hours' })
  const to = screen.getByLabelText<HTMLInputElement>('To')
  typeText(to, '02:00')
  typeText(to, '23:00')
  expect(saveButton()).toBeNull()

  typeText(to, '02:00')
  await tap(saveButton()!)
  expect([screen.getAllByRole('alert').length, to.value]).toEqual([1, '02:00'])
  isRefusing = false
  await tap(screen.getByRole('switch', { name: 'Staff login hours' }))
  expect([rules, saveButton()]).toMatchObject([{ hours_on: true, hours_to: '02:00' }, null])
})
