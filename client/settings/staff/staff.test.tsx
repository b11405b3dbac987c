/*
 * Checks the staff screen by rendering the whole page against a mock server and using it as a
 * person would. Most tests follow one path: define the replies, open the page, tap and type, then
 * compare the visible result and the recorded requests. Two tests need no page and check the
 * translations of the activity log directly. Controls are found by their visible English labels,
 * so changing those texts can break these tests.
 */
import { act, screen, within } from '@testing-library/react'
import { expect, test } from 'vitest'
import { activityActions, activityEntities } from '../../../contract/activity.ts'
import { ActivityEntry, StaffActivityRow } from '../../../contract/reports/staff-activity.ts'
import { AttendanceSummaryRow } from '../../../contract/users/attendance.ts'
import { StaffUser } from '../../../contract/users/staff.ts'
import { queryCache } from '../../foundation/connection/queryCache.ts'
import { localDate } from '../../foundation/format/index.ts'
import { resolveText, translator } from '../../foundation/text/translator.ts'
import { aRecord } from '../../testing/blank.ts'
import { openScreen, tap, typeText } from '../../testing/screen.tsx'
import { type MockRequest, mockServer, refusal } from '../../testing/server.ts'
import { entityLabel } from './activityLabel.ts'
import { StaffPage } from './StaffPage.tsx'

const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>('button', { name })
const field = (name: string) => screen.getByRole<HTMLInputElement>('textbox', { name })
/**
 * Leaves out the GET requests, so that the comparison covers just what the page tried to change,
 * in the order it was sent.
 */
const listWrittenBodies = (requests: MockRequest[]) =>
  requests.filter(({ method }) => method !== 'GET').map(({ body }) => body)
const hamza = aRecord(StaffUser, { id: 'h', name: 'Hamza', role: 'salesman', is_active: true })

test('every action and record type of the activity log has a translation', () => {
  const keys = [
    ...activityActions.map((name) => `audit.a.${name}`),
    ...activityEntities.map((name) => `audit.e.${name}`),
  ]
  // Comparing the filtered list with an empty one makes a failure name the missing keys.
  expect(keys.filter((key) => !translator.has(key))).toEqual([])
})

// The two `shop` rows cover both branches of `entityLabel`: deleting concerns the shop as a whole,
// while updating concerns its settings.
test.each([
  ['create', 'ledger_group', 'khata'],
  ['delete', 'shop', 'dukaan'],
  ['update', 'shop', 'dukaan ki settings'],
])('the activity log describes the action %s on %s as "%s"', (action, entity, name) => {
  expect(resolveText(entityLabel({ action, entity })).roman).toBe(name)
})

test('a new user needs a password of six characters, and a rejected form keeps its input', async () => {
  const requests = mockServer({ 'GET /staff': [], 'POST /staff': refusal(409, 'staff_phone_taken') })
  // The unknown tab name also checks that the page falls back to the staff list.
  await openScreen(<StaffPage />, 'owner', '/?tab=unknown')
  await tap(button('Add staff'))
  typeText(field('Name'), 'Hamza')
  // Typed without the leading zero. The body expected below has `03001234567`, so the number must
  // be completed before it is sent.
  typeText(field('Mobile number'), '3001234567')
  const password = screen.getByLabelText('Password', { selector: 'input' })
  // Five characters are one too few, so Save is disabled. The sixth enables it.
  typeText(password, '12345')
  expect(button('Save').disabled).toBe(true)
  typeText(password, '123456')
  await tap(button('Save'))
  expect(listWrittenBodies(requests)).toEqual([
    { name: 'Hamza', phone: '03001234567', password: '123456', role: 'salesman' },
  ])
  // The refusal must appear as exactly one alert, and the typed name must still be in the field.
  expect([screen.getAllByRole('alert').length, field('Name').value]).toEqual([1, 'Hamza'])
})

test('adding a salesman of another branch says that he keeps his password, PIN and role', async () => {
  mockServer({ 'GET /staff': [], 'POST /staff': { ...hamza, kept_login: true } })
  await openScreen(<StaffPage />, 'owner')
  await tap(button('Add staff'))
  typeText(field('Name'), 'Hamza')
  typeText(field('Mobile number'), '3001234567')
  typeText(screen.getByLabelText('Password', { selector: 'input' }), '123456')
  // Manager is chosen here but the server answers with salesman. The last check proves that the
  // sheet shows the role from the reply and not the one that was tapped.
  await tap(screen.getByText('Manager'))
  await tap(button('Save'))
  expect(screen.getByText(/keeps his password, PIN and role/)).toBeTruthy()
  expect(button('Salesman').getAttribute('aria-pressed')).toBe('true')
})

test('an owner’s row can’t be opened, and each change to a user is saved separately', async () => {
  // The mock refuses any body with a role and accepts the rest, so one test covers a failed and a
  // successful change.
  const requests = mockServer({
    'GET /staff': [{ ...hamza, id: 'b', name: 'Bilal', role: 'owner' }, hamza],
    'PATCH /staff/:id': ({ body }) =>
      body.role ? refusal(403, 'forbidden') : { ...hamza, is_active: false },
  })
  await openScreen(<StaffPage />)
  expect(screen.queryByRole('button', { name: /Bilal/ })).toBeNull()
  await tap(button(/Hamza/))
  await tap(screen.getByText('Manager'))
  expect(screen.getByRole('alert')).toBeTruthy()
  await tap(button('Disable'))
  expect(button('Enable')).toBeTruthy()
  // The second body holds no role, which shows that the refused change is not sent again along
  // with the next one.
  expect(listWrittenBodies(requests)).toEqual([{ role: 'manager' }, { is_active: false }])
})

test('attendance can be entered for a day outside the displayed period', async () => {
  const requests = mockServer({
    'GET /attendance/summary': [
      aRecord(AttendanceSummaryRow, { user_id: 'h', user_name: 'Hamza', today: null }),
    ],
    'GET /attendance': [],
    'PUT /attendance/:user_id/:day': undefined,
  })
  await openScreen(<StaffPage />, 'owner', '/?tab=hazri')
  await tap(button(/Hamza.*Not in today/))
  const sheet = within(screen.getByRole('dialog'))
  const day = sheet.getByLabelText<HTMLInputElement>('Day', { selector: 'input' })
  // The day starts as today, and today is also the latest day that can be chosen.
  expect([day.value, day.max]).toEqual([localDate(), localDate()])
  // An emptied day must block saving, because the day is part of the request path.
  typeText(day, '')
  expect(button('Save').disabled).toBe(true)
  typeText(day, '2020-02-03')
  typeText(field('Notes'), 'Wedding')
  await tap(sheet.getByText('Half day'))
  await tap(button('Save'))
  expect(requests.find(({ method }) => method === 'PUT')).toMatchObject({
    path: '/api/v1/attendance/h/2020-02-03',
    body: { status: 'half', note: 'Wedding' },
  })
})

test('a link to a user’s activity log opens it once, with the linked days, and unknown actions are readable', async () => {
  // Counts the replies. The card shows 1 after the first load and 2 after the reload, which lets
  // the test see when new data has arrived.
  let actions = 0
  const requests = mockServer({
    'GET /staff-activity': () => [
      aRecord(StaffActivityRow, {
        user_id: 'h',
        user_name: 'Hamza',
        last_login_at: null,
        actions: ++actions,
      }),
    ],
    'GET /staff-activity/:user_id/log': [
      aRecord(ActivityEntry, { id: '1', action: 'create', entity: 'invoice', ref: 'INV-1', amount: 0 }),
      aRecord(ActivityEntry, {
        id: '2',
        action: 'wiped_clean',
        entity: 'glass_counter',
        ref: null,
        amount: null,
      }),
    ],
  })
  await openScreen(<StaffPage />, 'owner', '/?tab=activity&who=h&from=2026-01-05&to=2026-01-09')
  await screen.findByText('wiped clean · glass counter')
  // An amount of 0 is printed right after the time, hence `M0wiped`. The second entry has a `null`
  // amount, so the text ends with its time.
  expect(screen.getByRole('dialog').textContent).toMatch(/Made · sale bill · INV-1.*[AP]M0wiped.*[AP]M$/)
  expect(requests.find(({ path }) => path.includes('/log'))?.query).toMatchObject({
    date_from: '2026-01-05',
    date_to: '2026-01-09',
  })
  await tap(button('Close'))
  // Reloads the list while the URL still contains `who=h`. Waiting for the 2 first matters, since
  // a check before the new data arrived would prove nothing about reopening.
  await act(() => queryCache.invalidateQueries())
  await screen.findByText('2')
  expect([screen.queryByRole('dialog'), button(/Never logged in/)]).toEqual([null, expect.anything()])
})
