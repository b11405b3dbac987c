import { businessDayOf, type Day } from '../../contract/days.ts'
import type { DayClose, DayClosePreview } from '../../contract/money/expenses.ts'
import { type Paisa, toPaisa, toRupees } from '../../contract/money.ts'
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
const drawerDifferencePaisaSql = sql`(counted_paisa - opening_paisa - in_paisa + out_paisa - after_midnight_paisa)`

/**
 * Reads the cash drawers for the day that is being closed. Until 06:00, that is the day before: `after_midnight_paisa` is then
 * the cash that has moved since midnight.
 */
async function readDrawerCash(tx: Transaction, asker: Asker) {
  const day = businessDayOf(asker.at)
  const readCashOnDay = async (day: Day) =>
    (await sumMoneyByAccountKind(tx, asker.shop, day)).find(({ kind }) => kind === 'cash') ?? {
      balance_paisa: 0,
      in_paisa: 0,
      out_paisa: 0,
    }
  const { balance_paisa, in_paisa, out_paisa } = await readCashOnDay(day)
  const cashAfterMidnight = day === asker.day ? undefined : await readCashOnDay(asker.day)
  const after_midnight_paisa = cashAfterMidnight
    ? cashAfterMidnight.in_paisa - cashAfterMidnight.out_paisa
    : 0
  const opening_paisa = balance_paisa - after_midnight_paisa - in_paisa + out_paisa
  return { day, balance_paisa, opening_paisa, in_paisa, out_paisa, after_midnight_paisa }
}

const isDayClosed = async (tx: Transaction, shop: string, day: Day) =>
  Boolean(await tx.find(sql`select from day_close where shop_id = ${shop} and day = ${day}`))

async function previewClose(tx: Transaction, asker: Asker): Promise<DayClosePreview> {
  const drawerCash = await readDrawerCash(tx, asker)
  const lastClose = await tx.find<{ difference_paisa: Paisa }>(sql`
    select ${drawerDifferencePaisaSql} as difference_paisa
    from day_close where shop_id = ${asker.shop} and day < ${drawerCash.day} order by day desc limit 1`)
  return {
    date: drawerCash.day,
    opening: toRupees(drawerCash.opening_paisa),
    cash_in: toRupees(drawerCash.in_paisa),
    cash_out: toRupees(drawerCash.out_paisa),
    since_midnight: toRupees(drawerCash.after_midnight_paisa),
    expected: toRupees(drawerCash.balance_paisa),
    last_difference: toRupees(lastClose?.difference_paisa ?? 0),
    closed: await isDayClosed(tx, asker.shop, drawerCash.day),
    drawer_token: createStateToken(drawerCash),
  }
}

async function closeDay(
  tx: Transaction,
  asker: Asker,
  request: RequestTo<'POST /expenses/day-close'>,
): Promise<DayClose> {
  const drawerCash = await readDrawerCash(tx, asker)
  const { day, balance_paisa, opening_paisa, in_paisa, out_paisa, after_midnight_paisa } = drawerCash
  if (await isDayClosed(tx, asker.shop, day)) throw new Refusal('day_closed')
  // Refuse if cash has moved since the preview: only the person who counted knows whether his count includes it.
  checkStateToken(request.drawer_token, createStateToken(drawerCash))
  const countedPaisa = toPaisa(request.counted)
  const difference = countedPaisa - balance_paisa
  await tx.run(sql`
    insert into day_close (shop_id, day, opening_paisa, in_paisa, out_paisa, after_midnight_paisa, counted_paisa, user_id)
    values (${asker.shop}, ${day}, ${opening_paisa}, ${in_paisa}, ${out_paisa}, ${after_midnight_paisa}, ${countedPaisa}, ${asker.user.id})`)
  await logActivity(tx, asker, {
    action: 'create',
    entity: 'day_close',
    ref: day,
    amount_paisa: countedPaisa,
    // Ignore small differences: counted cash is never exact to the rupee.
    security: Math.abs(difference) >= toPaisa(100) && {
      kind: 'drawer',
      ref: null,
      before: toRupees(balance_paisa),
      after: toRupees(countedPaisa),
      amount_paisa: difference,
    },
  })
  return { date: day, counted: toRupees(countedPaisa), difference: toRupees(difference) }
}
