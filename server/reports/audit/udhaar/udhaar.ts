import type { Day } from '../../../../contract/days.ts'
import { type Paisa, sumOf, toRupees } from '../../../../contract/money.ts'
import type { AuditUdhaar } from '../../../../contract/reports/audit-people.ts'
import { joinSql, listViaJson, rawSql, sql, type Transaction } from '../../../core/database/database.ts'
import { type Asker, canManage, defineRoutes, shopStaff } from '../../../core/http/requests.ts'
import { listLeftToPay } from '../../../money/left-to-pay.ts'
import { type BillKind, billKinds } from '../../../trade/bill-kinds.ts'
import { listRunningPlans } from '../../../trade/installments/plans.ts'
import { isUnpaidBillSql, readKhataMovements, sumKhatasOn } from '../../figures/khatas.ts'
import { type AuditPeriod, balanceDays, readAuditPeriod } from '../../figures/periods.ts'
import { eachInRupees } from '../../figures/rupees.ts'
import { sumOpenLendingOn } from '../lending/open-lending.ts'
import { toKhataSide } from '../overview.ts'
import { calculateDebtAges, type OpenKhata } from './ageing.ts'

export const auditUdhaar = defineRoutes((on) => {
  on.get('/shop-audit/udhaar', { who: shopStaff }, async (tx, asker, query) =>
    readUdhaar(tx, asker, await readAuditPeriod(tx, asker, query)),
  )
})

export async function readUdhaar(tx: Transaction, asker: Asker, period: AuditPeriod) {
  const { shop, day: today } = asker
  const khataSums = await sumKhatasOn(tx, shop, balanceDays(period, today))
  const leftToPay = await listLeftToPay(tx, shop, sql`true`)
  const receivableAges = calculateDebtAges(await listOpenKhatas(tx, shop, 'in'), leftToPay, today)
  const payableAges = calculateDebtAges(await listOpenKhatas(tx, shop, 'out'), leftToPay, today)
  return {
    receivable: toKhataSide(khataSums, 'receivable'),
    payable: toKhataSide(khataSums, 'payable'),
    receivable_overdue: receivableAges.overdue,
    lending: await readOpenLending(tx, shop, period.as_of, today),
    movement: eachInRupees(await readKhataMovements(tx, shop, period)),
    receivable_overdue_bands: receivableAges.byLateness,
    payable_overdue_bands: payableAges.byLateness,
    receivable_bands: receivableAges.byAge,
    payable_bands: payableAges.byAge,
    receivable_rows: receivableAges.rows,
    payable_rows: payableAges.rows,
    phones: await listUnpaidPhones(tx, asker, leftToPay),
    installments: await readInstallments(tx, asker),
  } satisfies AuditUdhaar
}

/** Lists the parties who owe the shop (`in`) or whom the shop owes (`out`), the largest balance first. */
const listOpenKhatas = (tx: Transaction, shop: string, direction: 'in' | 'out') =>
  listViaJson<OpenKhata>(
    tx,
    sql`
    select id as party_id, name, name_ur, abs(balance_paisa) as paisa, coalesce(bills, '[]') as bills, greatest((
        select day from payment
        where shop_id = ${shop} and party_id = party.id and direction = ${direction} and voided_at is null order by day desc limit 1
      ), (
        select day from ${rawSql(direction === 'in' ? 'sale' : 'purchase')}
        where shop_id = ${shop} and party_id = party.id and paid_paisa > 0 and voided_at is null order by day desc limit 1
      ), (
        select max(case when paid_paisa > 0 then closed_on else day end) from repair_job
        where shop_id = ${shop} and party_id = party.id and ${direction}::text = 'in' and advance_paisa + paid_paisa > 0 and voided_at is null
      )) as last_payment
    from party left join (
      select party_id as id, json_agg(json_build_array(day, due_date, document_id)) as bills
      from debt where debt.shop_id = ${shop} and direction = ${direction} and ${isUnpaidBillSql} group by party_id
    ) unpaid using (id)
    where shop_id = ${shop} and balance_paisa ${rawSql(direction === 'in' ? '>' : '<')} 0
    order by paisa desc, name, id`,
  )

/**
 * Reads the open len-den at the end of a day. `day` must be the day of the khatas' balances, because len-den is a part of them.
 */
async function readOpenLending(tx: Transaction, shop: string, day: Day, today: Day) {
  if (day >= today) return sumOpenLending(tx, shop)
  const { owed_to_shop, shop_owes } = await sumOpenLendingOn(tx, shop, day)
  return { receivable: owed_to_shop.amount, payable: shop_owes.amount }
}

const sumOpenLending = (tx: Transaction, shop: string) =>
  tx.one<{ receivable: number; payable: number }>(sql`
    select rupees(coalesce(sum(greatest(paisa, 0)), 0)::bigint) as receivable, rupees(coalesce(sum(greatest(-paisa, 0)), 0)::bigint) as payable
    from (
      select sum(case direction when 'in' then due_paisa else -due_paisa end) as paisa
      from debt where shop_id = ${shop} and document_type = 'lending' and due_paisa > 0 group by party_id
    ) lent`)

async function listUnpaidPhones(tx: Transaction, asker: Asker, leftToPay: Map<string, Paisa>) {
  const { shop, day: today } = asker
  const unpaidPhonesSql = (kind: BillKind) => sql`
    select label, device_id, imei1, document_id as bill_id, party.name as party_name, document_no as no,
      debt.day as date, ${today}::date - debt.day as age_days, greatest(${today}::date - due_date, 0) as overdue_days, due_date,
      ${billKinds[kind].people}::text as side
    from debt join ${rawSql(kind)}_line line on line.shop_id = debt.shop_id and line.${rawSql(kind)}_id = debt.document_id
    join device on device.shop_id = debt.shop_id and device.id = device_id join party on party.shop_id = debt.shop_id and party.id = debt.party_id
    where debt.shop_id = ${shop} and document_type = ${billKinds[kind].document} and ${isUnpaidBillSql}
      and return_id is null`
  // Leave out purchases if the user may not see costs: the amount due on a purchase reveals what its phones cost.
  const queries = canManage(asker)
    ? [unpaidPhonesSql('sale'), unpaidPhonesSql('purchase')]
    : [unpaidPhonesSql('sale')]
  const phones = await listViaJson<
    Omit<AuditUdhaar['phones'][number], 'doc_remaining'> & { bill_id: string }
  >(tx, sql`${joinSql(queries, ' union all ')} order by date, no, label, imei1`)
  return phones.flatMap(({ bill_id, ...phone }) => {
    const paisa = leftToPay.get(bill_id)
    return paisa ? [{ ...phone, doc_remaining: toRupees(paisa) }] : []
  })
}

async function readInstallments(tx: Transaction, asker: Asker): Promise<AuditUdhaar['installments']> {
  const plans = await listRunningPlans(tx, asker)
  return {
    open: plans.length,
    remaining: toRupees(sumOf(plans, (plan) => plan.remaining_paisa)),
    late_plans: plans.filter((plan) => plan.overdue_count).length,
    late_amount: toRupees(sumOf(plans, (plan) => plan.late_paisa)),
    rows: plans.map(({ id, party_name, invoice_no, item, next_due, overdue_count, days_late, ...plan }) => ({
      id,
      party_name,
      invoice_no,
      item,
      next_due,
      overdue_count,
      days_late,
      remaining: toRupees(plan.remaining_paisa),
    })),
  }
}
