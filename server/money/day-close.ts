import type { Day } from '../../contract/days.ts'
import type { DayClose, DayClosePreview } from '../../contract/expenses.ts'
import { toPaisa, toRupees } from '../../contract/money.ts'
import { sumMoney } from '../books/cash-accounts.ts'
import { logActivity } from '../core/activity.ts'
import { rawSql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, type RequestTo, shopStaff, subject } from '../core/http/requests.ts'

/** At closing time the cash in the drawers is counted and kept beside what the books expect. Nothing is booked. */
export const dayClose = subject((on) => {
  on.get('/expenses/day-close/preview', { who: shopStaff }, async (tx, asker): Promise<DayClosePreview> => {
    const close = await findDayClose(tx, asker.shop, asker.day)
    const drawers = await readDrawers(tx, asker)
    return {
      opening: toRupees(drawers.opening_paisa),
      cash_in: toRupees(drawers.in_paisa),
      cash_out: toRupees(drawers.out_paisa),
      expected: toRupees(drawers.balance_paisa),
      closed: Boolean(close),
      close: close ?? null,
    }
  })
  on.post('/expenses/day-close', { who: shopStaff, once: true }, closeDay)
})

/** What was counted beyond what the books expected then. Below 0: cash was missing. */
export const drawerDifferencePaisa = '(counted_paisa - opening_paisa - in_paisa + out_paisa)'

/** How a day was closed: every screen and report that tells of it asks here. */
export const findDayClose = (tx: Transaction, shop: string, day: Day) =>
  tx.find<DayClose>(sql`
    select day as date, rupees(opening_paisa) as opening, rupees(in_paisa) as cash_in, rupees(out_paisa) as cash_out,
      rupees(opening_paisa + in_paisa - out_paisa) as expected, rupees(counted_paisa) as counted,
      rupees(${rawSql(drawerDifferencePaisa)}) as difference, (select name from app_user where id = user_id) as user_name
    from day_close where shop_id = ${shop} and day = ${day}`)

async function readDrawers(tx: Transaction, asker: Asker) {
  const drawers = (await sumMoney(tx, asker.shop, asker.day)).find((sums) => sums.is_drawer)
  const { balance_paisa, in_paisa, out_paisa } = drawers ?? { balance_paisa: 0, in_paisa: 0, out_paisa: 0 }
  return { balance_paisa, in_paisa, out_paisa, opening_paisa: balance_paisa - in_paisa + out_paisa }
}

async function closeDay(
  tx: Transaction,
  asker: Asker,
  request: RequestTo<'POST /expenses/day-close'>,
): Promise<DayClose> {
  const { opening_paisa, in_paisa, out_paisa } = await readDrawers(tx, asker)
  const counted = toPaisa(request.counted)
  const saved = await tx.run(sql`
    insert into day_close (shop_id, day, opening_paisa, in_paisa, out_paisa, counted_paisa, user_id)
    values (${asker.shop}, ${asker.day}, ${opening_paisa}, ${in_paisa}, ${out_paisa}, ${counted}, ${asker.user.id})
    on conflict do nothing`)
  if (!saved) throw new Refusal('day_closed')
  await logActivity(tx, asker, {
    action: 'create',
    entity: 'day_close',
    ref: asker.day,
    amount_paisa: counted,
  })
  return (await findDayClose(tx, asker.shop, asker.day))!
}
