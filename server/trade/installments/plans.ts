import type { Day } from '../../../contract/days.ts'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import {
  emptySql,
  firstOrNotFound,
  listViaJson,
  type Sql,
  sql,
  type Transaction,
} from '../../core/database/database.ts'
import type { Asker } from '../../core/http/requests.ts'
import { listLeftToPay } from '../../money/left-to-pay.ts'
import { phoneOrCitySql } from '../../parties/parties.ts'
import { duePaisaSql, paidLaterPaisaSql, unreturnedGoodsTextSql, withDebt } from '../bill-sql.ts'
import { calculatePlanStatus, type PlanWithDebt } from './dues.ts'

/* Reads plans with their present state, for their own screens, the printed bill, the home screen and the reports. */

type NullableText = string | null
interface StoredPlan extends PlanWithDebt {
  invoice_id: string
  party_id: string
}
interface DescribedPlan extends StoredPlan {
  id: string
  invoice_no: string
  party_name: string
  party_name_ur: NullableText
  party_phone: NullableText
  party_phone_or_city: NullableText
  item: string
  advance_paisa: Paisa
  /** What the customer got back for returned goods, in money or as credit on his khata. */
  given_back_paisa: Paisa
  guarantor_name: NullableText
  guarantor_phone: NullableText
  guarantor_cnic: NullableText
  notes: NullableText
}
export type PlanWithStatus = DescribedPlan & ReturnType<typeof calculatePlanStatus>

type ShopAndDay = Pick<Asker, 'shop' | 'day'>

export const isPlanRunningSql = sql`(plan.cancelled_at is null and debt.due_paisa is not null and debt.due_paisa > 0)`

const plansWithBills = sql`installment_plan plan
  join sale on sale.shop_id = plan.shop_id and sale.id = plan.sale_id ${withDebt('sale')}
  join party on party.shop_id = sale.shop_id and party.id = sale.party_id`

/** Reads plans with their present state. `columns`: further columns to read. */
async function readPlans<Row extends StoredPlan>(
  tx: Transaction,
  { shop, day }: ShopAndDay,
  columns: Sql,
  filter: Sql,
) {
  const plans = await listViaJson<Row>(
    tx,
    sql`
    select sale.id as invoice_id, sale.party_id, financed_paisa, months, monthly_paisa, due_day, first_due,
      ${paidLaterPaisaSql} as settled_paisa, ${duePaisaSql} as remaining_paisa,
      case when sale.voided_at is not null or (sale.is_fully_returned and ${duePaisaSql} = 0) then 'void' when cancelled_at is not null then 'cancelled'
        when ${duePaisaSql} = 0 then 'closed' else 'active' end as status ${columns}
    from ${plansWithBills} where plan.shop_id = ${shop} and ${filter} order by sale.at desc`,
  )
  const isOfCustomerSql = sql`debt.party_id = any(${plans.map((plan) => plan.party_id)}::uuid[])`
  const leftToPayByBill = await listLeftToPay(tx, shop, isOfCustomerSql)
  return plans.map((plan) => {
    // Free money on the khata counts as paid.
    const remaining_paisa = leftToPayByBill.get(plan.invoice_id) ?? 0
    const settled_paisa = plan.settled_paisa + plan.remaining_paisa - remaining_paisa
    const status = plan.status === 'active' && !remaining_paisa ? 'closed' : plan.status
    const planAfterFreeMoney = { ...plan, settled_paisa, remaining_paisa, status }
    return { ...planAfterFreeMoney, ...calculatePlanStatus(planAfterFreeMoney, day) }
  })
}

/** Lists plans, those with the earliest next installment first. `filter` is a condition on `plan`, `sale` and `party`. */
export async function listPlans(
  tx: Transaction,
  shopAndDay: ShopAndDay,
  filter: Sql,
): Promise<PlanWithStatus[]> {
  const columns = sql`, plan.id, no as invoice_no, name as party_name, name_ur as party_name_ur, phone as party_phone, ${phoneOrCitySql} as party_phone_or_city,
    ${unreturnedGoodsTextSql('sale')} as item, paid_paisa + trade_in_paisa as advance_paisa,
    greatest(0, coalesce(${paidLaterPaisaSql} - debt.amount_paisa, 0)) + coalesce((
      select sum(refund_paisa) from bill_return back
      where back.shop_id = sale.shop_id and sale_id = sale.id and back.voided_at is null
    ), 0)::bigint as given_back_paisa,
    guarantor_name, guarantor_phone, guarantor_cnic, plan.notes`
  const plans = await readPlans<DescribedPlan>(tx, shopAndDay, columns, filter)
  return plans.sort((a, b) => (a.next_due ?? afterAllDays).localeCompare(b.next_due ?? afterAllDays))
}

/** Sorts plans without a next installment last: letters come after the digits of a date. */
const afterAllDays = 'none'

export const listRunningPlans = async (tx: Transaction, shopAndDay: ShopAndDay) =>
  (await listPlans(tx, shopAndDay, isPlanRunningSql)).filter(({ status }) => status === 'active')

export async function readPlan(tx: Transaction, shopAndDay: ShopAndDay, id: string): Promise<PlanWithStatus> {
  return firstOrNotFound(await listPlans(tx, shopAndDay, sql`plan.id = ${id}`))
}

/** Counts plans for the home screen. A plan with late installments isn't counted again as due today. */
export async function countDueInstallments(tx: Transaction, shop: string, day: Day) {
  const hasStartedSql = sql`${isPlanRunningSql} and first_due <= ${day}`
  const plans = await readPlans(tx, { shop, day }, emptySql, hasStartedSql)
  return {
    installments_overdue: plans.filter((plan) => plan.overdue_count).length,
    installments_late_amount_paisa: sumOf(plans, (plan) => plan.late_paisa),
    installments_due_today: plans.filter((plan) => plan.next_due === day).length,
  }
}
