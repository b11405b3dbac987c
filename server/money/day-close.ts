import { businessDayOf, type Day } from '../../contract/days.ts'
import type { DayClose, DayClosePreview } from '../../contract/ledger/expenses.ts'
import { toPaisa, toRupees } from '../../contract/money.ts'
import { sumMoneyByAccountKind } from '../books/cash-accounts.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { checkStateToken, createStateToken } from '../core/state-tokens.ts'

/**
 * At closing time somebody counts the cash in the drawers. The count is saved next to the amount that the books expect, and
 * nothing is posted for a difference.
 */
export const dayClose = defineRoutes((on) => {
  on.get('/expenses/day-close/preview', { who: shopStaff }, previewClose)
  on.post('/expenses/day-close', { who: shopStaff, idempotent: true }, closeDay)
})

/** SQL for the counted cash minus the cash that the books expected at that time. Negative: cash was missing. */
export const drawerDifferencePaisaSql = sql`(counted_paisa - opening_paisa - in_paisa + out_paisa - later_paisa)`

/** How a day was closed, or undefined if it was not. */
export async function findDayClose(tx: Transaction, shop: string, day: Day): Promise<DayClose | undefined> {
  const close = await tx.find<Omit<DayClose, keyof OldDifference>>(sql`
    select day as date, rupees(opening_paisa) as opening, rupees(in_paisa) as cash_in, rupees(out_paisa) as cash_out,
      rupees(later_paisa) as since_midnight, rupees(opening_paisa + in_paisa - out_paisa + later_paisa) as expected, rupees(counted_paisa) as counted,
      rupees(${drawerDifferencePaisaSql}) as difference, (select name from app_user where id = user_id) as user_name
    from day_close where shop_id = ${shop} and day = ${day}`)
  return close && { ...close, ...(await readOldDifference(tx, shop, day)) }
}

type OldDifference = Pick<DayClose, 'old_difference' | 'corrected_difference' | 'since_first_close'>

/**
 * Reads how much cash was missing or left over at the last count before `day`. If somebody has booked exactly this amount since,
 * the difference counts as corrected.
 */
async function readOldDifference(tx: Transaction, shop: string, day: Day): Promise<OldDifference> {
  const row = await tx.find<{ amount: number; since: Day; is_corrected: boolean }>(sql`
    with count as (
      select shop_id, day, at, paisa, lead(paisa) over by_day as next_paisa, lead(day, 1, ${day}::date) over by_day as next_day,
        lead(at, 1, 'infinity') over by_day as next_at
      from day_close, lateral (select ${drawerDifferencePaisaSql} as paisa) difference
      where shop_id = ${shop} and day <= ${day} window by_day as (order by day)
    ),
    last as (select day, paisa from count where day < ${day} order by day desc limit 1),
    compared as (
      select count.day, sign(count.paisa) = sign(last.paisa) and abs(count.paisa) >= abs(last.paisa) as is_as_large,
        next_paisa is distinct from count.paisa and (${isDifferenceBookedSql} or ${isDifferenceSoldSql}) as is_corrected
      from count, last where count.day < ${day} and last.paisa <> 0
    )
    select rupees(last.paisa) as amount, min(compared.day) as since, bool_or(is_corrected) as is_corrected
    from last join compared on compared.day > coalesce((
      select max(day) from compared where not is_as_large or is_corrected and day < last.day
    ), '-infinity') group by last.paisa`)
  const { since_first_close } = await tx.one<{ since_first_close: boolean }>(sql`
    select not exists (
      select from day_close where shop_id = ${shop} and day < ${day} and ${drawerDifferencePaisaSql} <= 0
    ) as since_first_close`)
  if (!row) return { old_difference: null, corrected_difference: null, since_first_close }
  const { is_corrected, ...difference } = row
  return is_corrected
    ? { old_difference: null, corrected_difference: difference, since_first_close }
    : { old_difference: difference, corrected_difference: null, since_first_close }
}

/**
 * SQL: between this count and the next, an expense or an opening balance has moved exactly the difference. Includes one more day,
 * because the cash may be counted after midnight.
 */
const isDifferenceBookedSql = sql`exists (
  select from journal_line line
  join cash_account drawer on drawer.shop_id = line.shop_id and drawer.id = cash_account_id and kind = 'cash'
  join journal_entry entry on entry.shop_id = line.shop_id and entry.id = entry_id
  where line.shop_id = count.shop_id and line.day between count.day and next_day + 1 and written_at between count.at and next_at
    and replace(money_reason, 'reversal_of_', '') in ('expenses', 'opening')
  group by document_id having sum(debit_paisa - credit_paisa) = count.paisa
)`

/** SQL: between this count and the next, a cash sale had a typed line of exactly the difference. */
const isDifferenceSoldSql = sql`exists (
  select from sale join sale_line line on line.shop_id = sale.shop_id and line.sale_id = sale.id
  where sale.shop_id = count.shop_id and sale.day between count.day and next_day and sale.at between count.at and next_at
    and sale.voided_at is null and payment is null and paid_paisa >= count.paisa and device_id is null and item_id is null
    and net_total_paisa = count.paisa
)`

/**
 * Reads the cash drawers for the day that is being closed. Until 06:00, that is the day before.
 *
 * `shownDay`: the day on the user's screen. Somebody who began to count before 06:00 can still close that day until 07:00.
 */
async function readDrawers(tx: Transaction, asker: Asker, shownDay: Day | null | undefined) {
  const anHourAgo = new Date(asker.at.getTime() - 3_600_000)
  const day = shownDay === businessDayOf(anHourAgo) ? shownDay : businessDayOf(asker.at)
  const readCash = async (day: Day) =>
    (await sumMoneyByAccountKind(tx, asker.shop, day)).find(({ kind }) => kind === 'cash') ?? {
      balance_paisa: 0,
      in_paisa: 0,
      out_paisa: 0,
    }
  const { balance_paisa, in_paisa, out_paisa } = await readCash(day)
  const newDayCash = day === asker.day ? undefined : await readCash(asker.day)
  const later_paisa = newDayCash ? newDayCash.in_paisa - newDayCash.out_paisa : 0
  const opening_paisa = balance_paisa - later_paisa - in_paisa + out_paisa
  return { day, balance_paisa, opening_paisa, in_paisa, out_paisa, later_paisa }
}

async function previewClose(
  tx: Transaction,
  asker: Asker,
  { date }: RequestTo<'GET /expenses/day-close/preview'>,
): Promise<DayClosePreview> {
  const drawers = await readDrawers(tx, asker, date)
  const close = await findDayClose(tx, asker.shop, drawers.day)
  return {
    date: drawers.day,
    opening: toRupees(drawers.opening_paisa),
    cash_in: toRupees(drawers.in_paisa),
    cash_out: toRupees(drawers.out_paisa),
    since_midnight: toRupees(drawers.later_paisa),
    expected: toRupees(drawers.balance_paisa),
    ...(await readOldDifference(tx, asker.shop, drawers.day)),
    closed: Boolean(close),
    close: close ?? null,
    drawer_token: createStateToken(drawers),
  }
}

async function closeDay(
  tx: Transaction,
  asker: Asker,
  request: RequestTo<'POST /expenses/day-close'>,
): Promise<DayClose> {
  const drawers = await readDrawers(tx, asker, request.date)
  const { day, opening_paisa, in_paisa, out_paisa, later_paisa } = drawers
  if (await findDayClose(tx, asker.shop, day)) throw new Refusal('day_closed')
  // Refuse if cash has moved since the preview: only the person who counted knows whether his count includes it.
  checkStateToken(request.drawer_token, createStateToken(drawers))
  const countedPaisa = toPaisa(request.counted)
  await tx.run(sql`
    insert into day_close (shop_id, day, opening_paisa, in_paisa, out_paisa, later_paisa, counted_paisa, user_id)
    values (${asker.shop}, ${day}, ${opening_paisa}, ${in_paisa}, ${out_paisa}, ${later_paisa}, ${countedPaisa}, ${asker.user.id})`)
  await logActivity(tx, asker, {
    action: 'create',
    entity: 'day_close',
    ref: day,
    amount_paisa: countedPaisa,
  })
  return (await findDayClose(tx, asker.shop, day))!
}
