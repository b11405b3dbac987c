/*
 * Keeps one attendance row for each user and day, which has two independent halves: the times come
 * from the user's own check-ins and check-outs, the status mostly from the owner.
 * `findOwnAttendance` decides which row is the user's current one, and today's record, check-in
 * and check-out all rely on it. The owner's routes read or mark the days of one user, or add up a
 * period for the whole shop. Both sides write with an upsert, so it doesn't matter whether the
 * owner or the user comes first.
 */
import { z } from 'zod'
import { businessDayOf, startOfDay } from '../../contract/days.ts'
import { pastDay } from '../../contract/fields.ts'
import type { AttendanceDay, AttendanceSummaryRow } from '../../contract/users/attendance.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, owner, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { validationRefusal } from '../core/http/validation-refusal.ts'
import { dayInPeriodSql, readPeriod, shopDaySql } from '../core/periods.ts'

/** Attendance ("hazri"): users check in and out themselves, and the owner marks the days on which nobody did. */
export const attendance = defineRoutes((on) => {
  on.get('/attendance/today', { who: shopStaff }, async (tx, asker) => {
    const ownAttendance = await findOwnAttendance(tx, asker)
    return {
      record: ownAttendance
        ? { in_at: ownAttendance.in_at, out_at: ownAttendance.out_at, hours: ownAttendance.hours }
        : null,
    }
  })
  on.post('/attendance/check-in', { who: shopStaff, idempotent: true }, checkIn)
  on.post('/attendance/check-out', { who: shopStaff, idempotent: true }, checkOut)
  on.get('/attendance/summary', { who: owner }, summarizeAttendance)
  on.get('/attendance', { who: owner }, listAttendance)
  on.put('/attendance/:user_id/:day', { who: owner }, markAttendance)
})

/**
 * Null while there is no check-out, so an open day adds nothing to a sum. From 10:00 to 18:30 is
 * 30,600 seconds, which gives 8.5.
 */
const hoursSql = sql`round(extract(epoch from out_at - in_at) / 3600, 1)`
/**
 * Ends after `from attendance`, so that each caller adds its own condition and order.
 */
const selectDaysSql = sql`
  select id, day, moment(in_at) as in_at, moment(out_at) as out_at, ${hoursSql} as hours, note, status from attendance`

/** Finds the working day on which the user has checked in. After midnight, this can still be yesterday. */
function findOwnAttendance(tx: Transaction, { shop, user, at, day }: Asker) {
  // Yesterday is in the range only while `businessDayOf` still gives yesterday, as at 00:30. Even
  // then its row counts only if it is still open or was closed after midnight. After a check-out
  // at 20:00, a user can therefore check in again at 00:30, for the new day. Rows without `in_at`
  // were only marked by the owner and don't count as a check-in.
  return tx.find<AttendanceDay & { in_at: string }>(sql`
    ${selectDaysSql}
    where shop_id = ${shop} and user_id = ${user.id} and day between ${businessDayOf(at)} and ${day}
      and in_at is not null and (day = ${day} or out_at is null or out_at >= ${startOfDay(day)})
    order by day desc limit 1`)
}

async function checkIn(tx: Transaction, asker: Asker) {
  // This must come before the upsert, which would otherwise overwrite the time of an earlier
  // check-in. A row of today that gets past it has no `in_at` yet, so it was only marked by the
  // owner.
  if (await findOwnAttendance(tx, asker)) throw new Refusal('already_checked_in')
  // A user who was marked as absent and comes later is present. If the owner has marked a half day, that stays.
  await tx.run(sql`
    insert into attendance (shop_id, user_id, day, status, in_at)
    values (${asker.shop}, ${asker.user.id}, ${asker.day}, 'present', ${asker.at})
    on conflict (shop_id, user_id, day) do update
      set in_at = excluded.in_at, status = case attendance.status when 'half' then 'half' else 'present' end`)
  await logActivity(tx, asker, { action: 'check_in', entity: 'attendance', ref: asker.user.name })
}

async function checkOut(tx: Transaction, asker: Asker) {
  const ownAttendance = await findOwnAttendance(tx, asker)
  if (!ownAttendance) throw new Refusal('not_checked_in')
  // A closed day can't be opened again, so the first check-out time stays.
  if (ownAttendance.out_at) throw new Refusal('already_checked_out')
  // Uses the day of the record that was found, not today's, because after midnight the open row
  // can be yesterday's. `greatest` keeps the hours from going below 0 if the clock gives a time
  // before the check-in.
  await tx.run(sql`
    update attendance set out_at = greatest(in_at, ${asker.at})
    where shop_id = ${asker.shop} and user_id = ${asker.user.id} and day = ${ownAttendance.day}`)
  await logActivity(tx, asker, { action: 'check_out', entity: 'attendance', ref: asker.user.name })
}

/**
 * The days and hours of each user in a period, including former staff. `missing`: days since the user was added that nobody has
 * marked.
 */
function summarizeAttendance(
  tx: Transaction,
  { shop, day }: Asker,
  query: RequestTo<'GET /attendance/summary'>,
) {
  const period = readPeriod({ day }, query)
  // `missing` is the number of days from the later of period start and joining day to the earlier
  // of period end and today, minus the rows in that span. Added on the 3rd, with today the 6th and
  // rows for three of the days: 6 - 3 + 1 - 3 = 1. If the period ended before the user was added,
  // the result would be negative, so it is raised to 0. Inactive users appear only if they have a
  // row in the period.
  return tx.list<AttendanceSummaryRow>(sql`
    select app_user.id as user_id, name as user_name, role,
      (select status from attendance where shop_id = ${shop} and user_id = app_user.id and day = ${day}) as today,
      hours, present, half, leave, absent,
      greatest(least(${period.date_to}::date, ${day}::date) - greatest(${period.date_from}::date, added_on) + 1 - since_added, 0) as missing
    from shop_member join app_user on app_user.id = shop_member.user_id
    cross join lateral (select ${shopDaySql(sql`app_user.created_at`)} as added_on) joined
    cross join lateral (
      select coalesce(sum(${hoursSql}), 0) as hours, count(*) as days, count(*) filter (where day >= added_on) as since_added,
        count(*) filter (where status = 'present') as present, count(*) filter (where status = 'half') as half,
        count(*) filter (where status = 'leave') as leave, count(*) filter (where status = 'absent') as absent
      from attendance where shop_id = ${shop} and user_id = app_user.id and ${dayInPeriodSql(period)}
    ) counted
    where shop_member.shop_id = ${shop} and not is_superuser and (is_active or days > 0)
    order by role <> 'owner', name, app_user.id`)
}

async function listAttendance(tx: Transaction, asker: Asker, query: RequestTo<'GET /attendance'>) {
  // The name isn't needed here. The call refuses a user who doesn't belong to the shop, instead of
  // returning an empty list.
  await readUserOfShop(tx, asker.shop, query.user_id)
  return tx.list<AttendanceDay>(sql`
    ${selectDaysSql}
    where shop_id = ${asker.shop} and user_id = ${query.user_id} and ${dayInPeriodSql(readPeriod(asker, query))} order by day desc`)
}

/** The owner marks a day for a user. The times at which the user checked in and out don't change. */
async function markAttendance(
  tx: Transaction,
  asker: Asker,
  { user_id, day, status, note }: RequestTo<'PUT /attendance/:user_id/:day'>,
) {
  // The day comes from the path. The object around it makes a validation error name a field,
  // `date`. Future days and days such as 30 February are refused.
  const { error } = z.object({ date: pastDay }).safeParse({ date: day })
  if (error) throw validationRefusal(error)
  const { name } = await readUserOfShop(tx, asker.shop, user_id)
  // Marking a day again replaces both status and note. A new row gets no `in_at`, so the user can
  // still check in on a day that was already marked.
  await tx.run(sql`
    insert into attendance (shop_id, user_id, day, status, note) values (${asker.shop}, ${user_id}, ${day}, ${status}, ${note})
    on conflict (shop_id, user_id, day) do update set status = excluded.status, note = excluded.note`)
  await logActivity(tx, asker, { action: 'mark', entity: 'attendance', ref: `${name} ${day}` })
}

/**
 * Doesn't ask whether the user is active, so the owner can still read and mark the days of former
 * staff.
 */
function readUserOfShop(tx: Transaction, shop: string, user: string) {
  return tx.read<{ name: string }>(sql`
    select name from shop_member join app_user on app_user.id = user_id
    where shop_id = ${shop} and user_id = ${user} and not is_superuser`)
}
