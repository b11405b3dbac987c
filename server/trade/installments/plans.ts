import { type Day, shopDay } from '../../../contract/days.ts'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import {
  firstOrNotFound,
  listViaJson,
  type Sql,
  sql,
  type Transaction,
} from '../../core/database/database.ts'
import type { Asker } from '../../core/http/requests.ts'
import { partyKnownBySql } from '../../parties/parties.ts'
import { duePaisaSql, paidLaterPaisaSql, unreturnedGoodsTextSql, withDebt } from '../bill-sql.ts'
import { calculatePlanStatus, type PlanWithDebt } from './dues.ts'

/* Reads plans with their present state, for their own screens, the printed bill, the home screen and the reports. */

type NullableText = string | null
interface StoredPlan extends PlanWithDebt {
  id: string
  invoice_id: string
  invoice_no: string
  party_id: string
  party_name: string
  party_name_ur: NullableText
  party_phone: NullableText
  party_known_by: NullableText
  item: string
  advance_paisa: Paisa
  /** What the customer got back for returned goods, in money or as credit on his khata. */
  given_back_paisa: Paisa
  guarantor_name: NullableText
  guarantor_phone: NullableText
  guarantor_cnic: NullableText
  notes: NullableText
}
export type PlanWithStatus = StoredPlan & ReturnType<typeof calculatePlanStatus>

type ShopAndDay = Pick<Asker, 'shop' | 'day'>

export const isPlanRunningSql = sql`(plan.cancelled_at is null and debt.due_paisa is not null and debt.due_paisa > 0)`

const withBill = sql`installment_plan plan
  join sale on sale.shop_id = plan.shop_id and sale.id = plan.sale_id ${withDebt('sale')}
  join party on party.shop_id = sale.shop_id and party.id = sale.party_id`
/** Joins the active plan of a `debt`. */
export const withPlan = sql`left join installment_plan running
  on running.shop_id = debt.shop_id and running.sale_id = debt.document_id and cancelled_at is null`
/** The part of a `debt` that is due `today` or later, according to its due date or its installments. */
export const notYetDuePaisaSql = (today: Day) => {
  const [year, month, day] = today.split('-').map(Number) as [number, number, number]
  const monthsSql = sql`(${year * 12 + month} - extract(year from first_due) * 12 - extract(month from first_due))`
  const duesBeforeSql = sql`(1 + ${monthsSql} - (${monthsSql} > 0 and due_day >= ${day})::int)`
  return sql`case
    when due_date >= ${today} or first_due >= ${today} then due_paisa
    when ${duesBeforeSql} < running.months then least(due_paisa, greatest(0, settled_paisa + due_paisa - monthly_paisa * ${duesBeforeSql}))
    else 0 end::bigint`
}
/** What the party of a `debt` owes on its khata in the direction of the debt, without len-den. */
const owedOnKhataPaisaSql = sql`(case debt.direction when 'in' then balance_paisa else -balance_paisa end - (
  select coalesce(sum(open_paisa), 0) from payment loan
  where loan.shop_id = debt.shop_id and loan.party_id = debt.party_id and loan.direction <> debt.direction and loan.is_lending
    and loan.voided_at is null and loan.allocated_paisa < loan.amount_paisa
))`
/** The open bills with the party and the direction of a `debt`. What is due and what is promised for later are separate rows. */
const openBillPartsSql = () => sql`(
  select document_id, day, created_at, paisa, is_promised
  from (select debt.shop_id, debt.party_id, debt.direction) his join debt using (shop_id, party_id, direction) ${withPlan}
  cross join lateral (select ${notYetDuePaisaSql(shopDay(new Date()))} as promised) later
  cross join lateral (values (promised, true), (due_paisa - promised, false)) part (paisa, is_promised)
  where due_paisa > 0 and document_type <> 'opening_balance'
)`
/**
 * SQL for the part of each open bill that free money on the khata doesn't cover. Free money pays what is due first, the oldest
 * bill before the others. So what the party still owes belongs to the last parts.
 */
const khataByBill = () => sql`(
  select document_id, sum(greatest(0, least(paisa, ${owedOnKhataPaisaSql} - later_parts)))::bigint as khata_paisa
  from (
    select document_id, paisa, coalesce(sum(paisa) over (
      order by is_promised desc, day desc, created_at desc, document_id rows between unbounded preceding and 1 preceding
    ), 0) as later_parts
    from ${openBillPartsSql()} part
  ) part group by document_id
)`
/** The part of one `debt` that isn't covered by free money on the khata. */
export const dueAfterFreeMoneyPaisaSql = () =>
  sql`coalesce((select khata_paisa from ${khataByBill()} bill where bill.document_id = debt.document_id), 0)`
/**
 * Returns for each bill of a party the part that isn't covered by free money. This is faster than `dueAfterFreeMoneyPaisaSql` for
 * each bill.
 */
export async function listDueAfterFreeMoney(tx: Transaction, shop: string, party: string) {
  const bills = await listViaJson<{ id: string; paisa: Paisa }>(
    tx,
    sql`
    select document_id as id, khata_paisa as paisa from party
    cross join lateral (values (shop_id, id, 'in'), (shop_id, id, 'out')) debt (shop_id, party_id, direction)
    cross join lateral ${khataByBill()} bill
    where party.shop_id = ${shop} and party.id = ${party}`,
  )
  return new Map(bills.map(({ id, paisa }) => [id, paisa]))
}
/** The part of a `debt` that free money on the khata already covers. Nobody is asked to pay this part. */
export const offsetByFreeMoneyPaisaSql = () => sql`coalesce((
  select ${duePaisaSql} - ${dueAfterFreeMoneyPaisaSql()} from party where party.shop_id = debt.shop_id and party.id = debt.party_id
), 0)`
const planColumns = () => sql`rest_paisa, months, monthly_paisa, due_day, first_due,
  ${paidLaterPaisaSql} as settled_paisa, ${duePaisaSql} as remaining_paisa, ${dueAfterFreeMoneyPaisaSql()} as khata_paisa,
  case when sale.voided_at is not null or (sale.is_returned and ${duePaisaSql} = 0) then 'void' when cancelled_at is not null then 'cancelled'
    when ${duePaisaSql} = 0 then 'closed' else 'active' end as status`

/** Lists plans, those with the earliest next installment first. `filter` is a condition on `plan`, `sale` and `party`. */
export async function listPlans(
  tx: Transaction,
  { shop, day }: ShopAndDay,
  filter: Sql,
): Promise<PlanWithStatus[]> {
  const plans = await listViaJson<StoredPlan>(
    tx,
    sql`
    select plan.id, sale.id as invoice_id, no as invoice_no, sale.party_id, name as party_name, name_ur as party_name_ur, phone as party_phone, ${partyKnownBySql} as party_known_by,
      ${unreturnedGoodsTextSql('sale')} as item, paid_paisa + set_off_paisa as advance_paisa, ${planColumns()},
      greatest(0, coalesce(${paidLaterPaisaSql} - debt.amount_paisa, 0)) + coalesce((
        select sum(refund_paisa) from bill_return back
        where back.shop_id = sale.shop_id and sale_id = sale.id and back.voided_at is null
      ), 0)::bigint as given_back_paisa,
      guarantor_name, guarantor_phone, guarantor_cnic, plan.notes
    from ${withBill} where plan.shop_id = ${shop} and ${filter} order by sale.at desc`,
  )
  return plans
    .map((plan) => ({ ...plan, ...calculatePlanStatus(plan, day) }))
    .sort((a, b) => (a.next_due ?? 'none').localeCompare(b.next_due ?? 'none'))
}

export const listRunningPlans = (tx: Transaction, shopAndDay: ShopAndDay) =>
  listPlans(tx, shopAndDay, isPlanRunningSql)

export async function readPlan(tx: Transaction, shopAndDay: ShopAndDay, id: string): Promise<PlanWithStatus> {
  return firstOrNotFound(await listPlans(tx, shopAndDay, sql`plan.id = ${id}`))
}

/** Counts plans for the home screen. A plan with late installments isn't counted again as due today. */
export async function countDueInstallments(tx: Transaction, shop: string, day: Day) {
  const startedPlans = await listViaJson<PlanWithDebt>(
    tx,
    sql`select ${planColumns()} from ${withBill} where plan.shop_id = ${shop} and ${isPlanRunningSql} and first_due <= ${day}`,
  )
  const plans = startedPlans.map((plan) => calculatePlanStatus(plan, day))
  return {
    installments_overdue: plans.filter((plan) => plan.overdue_count).length,
    installments_late_amount_paisa: sumOf(plans, (plan) => plan.late_paisa),
    installments_due_today: plans.filter((plan) => plan.next_due === day).length,
  }
}
