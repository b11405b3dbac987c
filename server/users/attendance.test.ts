/*
 * Tests checking in and out and the owner's marks through the HTTP routes, on a clock that each
 * test moves by hand. `start` hires a fresh salesman and returns helpers that act as him or as the
 * owner. Each test is a sequence: the awaits inside an array run from left to right, so every
 * expected value depends on the calls before it.
 */
import { expect, test } from 'vitest'
import { sql } from '../core/database/database.ts'
import { startShop, testApp } from '../testing/shop.ts'
import { travelTo } from '../testing/worked-example.ts'

async function start() {
  await travelTo('2025-03-03')
  const shop = await startShop()
  const salesman = await shop.hire('salesman')
  const { database } = await testApp()
  // The salesman must count as added on the day the test starts, because the summary counts
  // missing days only from then on.
  await database.transaction((tx) =>
    tx.run(sql`update app_user set created_at = ${new Date()} where id = ${salesman.id}`),
  )
  // Gives only the refusal code, so `undefined` in the expectations means that the request
  // succeeded.
  const check = async (way: 'in' | 'out') => (await salesman.post(`/attendance/check-${way}`, {})).code
  const own = async () => (await salesman.get('/attendance/today')).body.record
  const days = async () =>
    (await shop.owner.get(`/attendance?user_id=${salesman.id}&date_from=2025-03-01&date_to=2025-03-31`)).body
  return { ...shop, salesman, check, own, days }
}

test('a user can check in once a day, and then check out once', async () => {
  const { check, own } = await start()
  expect([await own(), await check('out'), await check('in'), await check('in')]).toEqual([
    null,
    'not_checked_in',
    undefined,
    'already_checked_in',
  ])
  await travelTo('2025-03-03', '18:30')
  expect([await check('out'), await check('out'), await check('in')]).toEqual([
    undefined,
    'already_checked_out',
    'already_checked_in',
  ])
  // `travelTo` without a time stands at 10:00, so from 10:00 to 18:30 is 8.5 hours.
  expect((await own()).hours).toBe(8.5)
})

test('a check-out after midnight counts for the previous day, and a forgotten one does not block the next day', async () => {
  const { check, own, days } = await start()
  await check('in')
  await travelTo('2025-03-04', '00:30')
  expect([(await own()).out_at, await check('in'), await check('out')]).toEqual([
    null,
    'already_checked_in',
    undefined,
  ])
  // From 10:00 to 00:30 is 14.5 hours. The check-out fell on the new date, so yesterday's record
  // still blocks a check-in.
  expect([(await own()).hours, await check('in')]).toEqual([14.5, 'already_checked_in'])
  await travelTo('2025-03-04')
  await check('in')
  await travelTo('2025-03-05')
  // The open record of the 4th is no longer found on the 5th, so its hours stay null.
  expect([await own(), await check('out'), await check('in')]).toEqual([null, 'not_checked_in', undefined])
  expect(await days()).toMatchObject([
    { day: '2025-03-05', hours: null },
    { day: '2025-03-04', hours: null },
    { day: '2025-03-03', hours: 14.5, status: 'present' },
  ])
})

test('the owner can mark attendance by hand, and the summary counts only days from when a user was added until today', async () => {
  const { owner, salesman, check, days } = await start()
  await check('in')
  await travelTo('2025-03-03', '14:00')
  await check('out')
  await travelTo('2025-03-06')
  const mark = (day: string, status: string, by = owner, user = salesman.id) =>
    by.put(`/attendance/${user}/${day}`, { status, note: 'Doctor' })
  await mark('2025-03-03', 'half')
  await mark('2025-03-04', 'leave')
  await mark('2025-03-06', 'absent')
  await check('in')
  // Days are listed newest first, so the last one is the 3rd. The mark changed its status but kept
  // the 4 hours.
  expect((await days()).at(-1)).toMatchObject({ status: 'half', hours: 4, note: 'Doctor' })
  expect((await owner.get('/attendance/summary?date_from=2025-03-01&date_to=2025-03-31')).body).toMatchObject(
    [
      { role: 'owner', today: null },
      { role: 'salesman', today: 'present', hours: 4, present: 1, half: 1, leave: 1, absent: 0, missing: 1 },
    ],
  )
  const stranger = (await startShop()).owner.id
  const refused = [
    await mark('2025-03-07', 'leave'),
    await mark('2025-02-30', 'leave'),
    await mark('2025-03-05', 'present', salesman),
    await mark('2025-03-05', 'present', owner, stranger),
    await salesman.get('/attendance/summary'),
  ]
  // In order: a future day, a day that doesn't exist, a salesman who marks, a user of another
  // shop, and a salesman who asks for the summary.
  expect(refused.map(({ status }) => status)).toEqual([422, 422, 403, 404, 403])
})
