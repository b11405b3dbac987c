import { type Day, eveningOf } from '../../contract/days.ts'
import type { DayClose, DayClosePreview } from '../../contract/ledger/expenses.ts'
import { toPaisa, toRupees } from '../../contract/money.ts'
import { sumMoney } from '../books/cash-accounts.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, type RequestTo, shopStaff, subject } from '../core/http/requests.ts'
import { refuseUnseen, tokenOf } from '../core/seen.ts'

/** At closing time the cash in the drawers is counted and kept beside what the books expect. Nothing is booked. */
export const dayClose = subject((on) => {
  on.get('/expenses/day-close/preview', { who: shopStaff }, previewClose)
  on.post('/expenses/day-close', { who: shopStaff, once: true }, closeDay)
})

/** What was counted beyond what the books expected then. Below 0: cash was missing. */
export const drawerDifferencePaisa = sql`(counted_paisa - opening_paisa - in_paisa + out_paisa - later_paisa)`

/** How a day was closed: every screen and report that tells of it asks here. */
export async function findDayClose(tx: Transaction, shop: string, day: Day): Promise<DayClose | undefined> {
  const close = await tx.find<Omit<DayClose, 'old_difference'>>(sql`
    select day as date, rupees(opening_paisa) as opening, rupees(in_paisa) as cash_in, rupees(out_paisa) as cash_out,
      rupees(later_paisa) as since_midnight, rupees(opening_paisa + in_paisa - out_paisa + later_paisa) as expected, rupees(counted_paisa) as counted,
      rupees(${drawerDifferencePaisa}) as difference, (select name from app_user where id = user_id) as user_name
    from day_close where shop_id = ${shop} and day = ${day}`)
  return close && { ...close, old_difference: (await findOldDifference(tx, shop, day)) ?? null }
}

/**
 * The difference of the last count before a day, and the first of the counts that all had it. It is put right by an entry of just
 * that amount: an expense from the drawer, another opening balance, and a surplus also by a typed line of a cash bill.
 */
const findOldDifference = (tx: Transaction, shop: string, day: Day) =>
  tx.find<NonNullable<DayClose['old_difference']>>(sql`
    with count as (
      select day, at, ${drawerDifferencePaisa} as paisa,
        lead(day, 1, ${day}::date) over (order by day) as next_day, lead(at, 1, 'infinity') over (order by day) as next_at
      from day_close where shop_id = ${shop} and day <= ${day}
    ),
    compared as (
      select count.day, last.paisa, sign(count.paisa) = sign(last.paisa) and abs(count.paisa) >= abs(last.paisa) and not exists (
        select from journal_line line
        join cash_account drawer on drawer.shop_id = line.shop_id and drawer.id = cash_account_id and kind = 'cash'
        join journal_entry entry on entry.shop_id = line.shop_id and entry.id = entry_id
        -- What is entered after midnight may lie in the drawer of the evening before.
        where line.shop_id = ${shop} and line.day between count.day and next_day + 1 and written_at between count.at and next_at
          and replace(money_reason, 'reversal_of_', '') in ('expenses', 'opening')
        group by document_id having sum(debit_paisa - credit_paisa) = count.paisa
      ) and not exists (
        select from sale join sale_line line on line.shop_id = sale.shop_id and line.sale_id = sale.id
        where sale.shop_id = ${shop} and sale.day between count.day and next_day and sale.at between count.at and next_at
          and sale.voided_at is null and payment is null and paid_paisa >= count.paisa and device_id is null and item_id is null and net_total_paisa = count.paisa
      ) as has_it
      from count, (select paisa from count where day < ${day} order by day desc limit 1) last
      where count.day < ${day} and last.paisa <> 0
    )
    select rupees(paisa) as amount, min(day) as since from compared
    where day > coalesce((select max(day) from compared where not has_it), '-infinity') group by paisa`)

/**
 * The drawers of the day that is to be closed. After midnight that is the evening before: what has moved since lies in them, too,
 * and is no part of that day. Who began to count before the night ended has an hour to finish the evening that he was `shown`.
 */
async function readDrawers(tx: Transaction, asker: Asker, shown: Day | null | undefined) {
  const anHourAgo = new Date(asker.at.getTime() - 3_600_000)
  const day = shown === eveningOf(anHourAgo) ? shown : eveningOf(asker.at)
  const cashOf = async (day: Day) =>
    (await sumMoney(tx, asker.shop, day)).find(({ kind }) => kind === 'cash') ?? {
      balance_paisa: 0,
      in_paisa: 0,
      out_paisa: 0,
    }
  const { balance_paisa, in_paisa, out_paisa } = await cashOf(day)
  const night = day === asker.day ? undefined : await cashOf(asker.day)
  const later_paisa = night ? night.in_paisa - night.out_paisa : 0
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
    old_difference: (await findOldDifference(tx, asker.shop, drawers.day)) ?? null,
    closed: Boolean(close),
    close: close ?? null,
    drawer_token: tokenOf(drawers),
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
  // What was sold since he looked may lie in the drawer that he counted, or not: only he knows.
  refuseUnseen(request.drawer_token, tokenOf(drawers))
  const counted = toPaisa(request.counted)
  await tx.run(sql`
    insert into day_close (shop_id, day, opening_paisa, in_paisa, out_paisa, later_paisa, counted_paisa, user_id)
    values (${asker.shop}, ${day}, ${opening_paisa}, ${in_paisa}, ${out_paisa}, ${later_paisa}, ${counted}, ${asker.user.id})`)
  await logActivity(tx, asker, {
    action: 'create',
    entity: 'day_close',
    ref: day,
    amount_paisa: counted,
  })
  return (await findDayClose(tx, asker.shop, day))!
}
