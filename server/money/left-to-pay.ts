import { type Day, shopDay } from '../../contract/days.ts'
import type { Paisa } from '../../contract/money.ts'
import { installmentSchedule, type Plan } from '../../contract/trade/schedule.ts'
import { listViaJson, type Sql, sql, type Transaction } from '../core/database/database.ts'
import { shopDaySql } from '../core/periods.ts'
import { type OpenAmount, sortByAge } from './free-money.ts'

export interface DatedRow extends OpenAmount {
  /** The day of the document or payment. `null` for a credit, which has only a timestamp. */
  day: Day | null
  at: string
  /** The installment plan of a sale, and the day on which the plan was cancelled. */
  plan: (Plan & { stopped_on: Day | null }) | null
  paid_paisa: Paisa
}

/** SQL for the columns of a `debt` that tell when money pays it. */
export const datedColumnsSql = sql`
  -- The leading 0 sorts an old balance before everything else, whenever it was entered.
  case when settled_paisa > amount_paisa then null when document_type = 'opening_balance' then '0' || day else day::text end as day,
  moment(case when settled_paisa > amount_paisa then credit_since else created_at end) as at,
  case when settled_paisa < amount_paisa then due_date end as due_on,
  case when settled_paisa < amount_paisa and document_type = 'invoice' then (
    select json_build_object('rest_paisa', rest_paisa, 'months', months, 'monthly_paisa', monthly_paisa, 'due_day', due_day,
      'first_due', first_due, 'stopped_on', ${shopDaySql(sql`cancelled_at`)})
    from installment_plan plan where plan.shop_id = debt.shop_id and sale_id = document_id
  ) end as plan, settled_paisa as paid_paisa`

/**
 * Adds to each row the time from which the amount exists. Splits a sale on installments into its open installments, each with its
 * own due date.
 */
export const toOpenAmounts = <Row extends DatedRow>(rows: Row[]) =>
  rows
    .flatMap(splitInstallments)
    .map((row) => ({ ...row, existsSince: `${row.day ?? shopDay(new Date(row.at))} ${row.at}` }))

/**
 * Splits a sale on installments into its unpaid installments. Payments pay the earliest one first, and the last one takes the rest.
 */
function splitInstallments<Row extends DatedRow>(row: Row): Row[] {
  const { plan } = row
  if (!plan) return [row]
  let [unassignedPayments, unpaid] = [row.paid_paisa, row.paisa]
  return installmentSchedule(plan).flatMap(({ seq, due_date, amount_paisa }) => {
    const due_on = plan.stopped_on && plan.stopped_on < due_date ? plan.stopped_on : due_date
    const paisa =
      seq === plan.months ? unpaid : Math.min(unpaid, Math.max(0, amount_paisa - unassignedPayments))
    unassignedPayments = Math.max(0, unassignedPayments - amount_paisa)
    unpaid -= paisa
    return paisa ? [{ ...row, paisa, due_on }] : []
  })
}

/**
 * Lists what is left to pay on each document, after the free money on the khata. Free money covers the oldest first, so a party
 * still owes the newest. `filter`: a condition on `debt`.
 */
export async function listLeftToPay(tx: Transaction, shop: string, filter: Sql): Promise<Map<string, Paisa>> {
  const rows = await listViaJson<DatedRow & { party_id: string; owed_paisa: Paisa }>(
    tx,
    sql`
    select document_id as id, 'bill' as kind, debt.direction, due_paisa as paisa, ${datedColumnsSql}, debt.party_id,
      case debt.direction when 'in' then balance_paisa else -balance_paisa end - coalesce(lent_paisa, 0) as owed_paisa
    from debt join (select id, balance_paisa from party where shop_id = ${shop}) party on party.id = debt.party_id
    left join (
      select party_id, direction, sum(open_paisa)::bigint as lent_paisa from payment where shop_id = ${shop} and open_paisa > 0 group by party_id, direction
    ) lending on lending.party_id = debt.party_id and lending.direction <> debt.direction
    where debt.shop_id = ${shop} and due_paisa > 0 and ${filter}`,
  )
  const unassignedDebtByKhata = new Map<string, Paisa>()
  const leftToPayByDocument = new Map<string, Paisa>()
  for (const { id, party_id, direction, paisa, owed_paisa } of sortByAge(toOpenAmounts(rows)).reverse()) {
    const khataKey = `${party_id} ${direction}`
    const remainingDebt = unassignedDebtByKhata.get(khataKey) ?? Math.max(0, owed_paisa)
    const unpaid = Math.min(paisa, remainingDebt)
    unassignedDebtByKhata.set(khataKey, remainingDebt - unpaid)
    leftToPayByDocument.set(id, (leftToPayByDocument.get(id) ?? 0) + unpaid)
  }
  return leftToPayByDocument
}

/** What is left to pay on one document, after the free money on the khata. */
export async function readLeftToPay(tx: Transaction, shop: string, documentId: string): Promise<Paisa> {
  const isOnSameKhataSql = sql`debt.party_id = (select party_id from debt where shop_id = ${shop} and document_id = ${documentId})`
  return (await listLeftToPay(tx, shop, isOnSameKhataSql)).get(documentId) ?? 0
}
