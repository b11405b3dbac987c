import type { Day } from '../../../../contract/days.ts'
import { AuditPayStatus, type TradeFilters } from '../../../../contract/reports/audit-trade.ts'
import {
  joinSql,
  listViaJson,
  rawSql,
  type Sql,
  sql,
  type Transaction,
} from '../../../core/database/database.ts'
import { matchesDocumentNumberSql } from '../../../core/document-numbers.ts'
import { partyMatchesSql } from '../../../parties/parties.ts'
import type { BillKind } from '../../../trade/bill-kinds.ts'
import { duePaisaSql, withDebt } from '../../../trade/bill-sql.ts'
import {
  initiallyUnpaidPaisaSql,
  isLiveBillInPeriodSql,
  lineProfitPaisaSql,
  payStatusSql,
} from '../../figures/by-bill.ts'
import {
  type AuditPeriod,
  bucketSql,
  changePct,
  dayInPeriodSql,
  listBuckets,
  type Period,
  readInChunks,
} from '../../figures/periods.ts'
import { inRupees } from '../../figures/rupees.ts'

/* Sums the sales or purchases of a period in all the ways that the audit shows them. The results are in rupees. */

const emptySums = {
  bills: 0,
  credit_bills: 0,
  amount_paisa: 0,
  at_counter_paisa: 0,
  on_credit_paisa: 0,
  due_paisa: 0,
  discount_paisa: 0,
  phones: 0,
  /** The number of sold or bought pieces, including phones. */
  pieces: 0,
  tax_paisa: 0,
  /** The profit on the goods that weren't returned. */
  profit_paisa: 0,
  returned_paisa: 0,
  returns: 0,
}
const emptyBillTotals = inRupees(emptySums)
const summedFields = Object.keys(emptySums) as (keyof typeof emptySums)[]
type BillGroup = typeof emptySums & { grouping: string; key: string | null; name: string | null }

/** The SQL in which sales and purchases differ. */
const sqlByKind = {
  sale: {
    lineSums: sql`sum(qty) as pieces, sum(${lineProfitPaisaSql}) filter (where return_id is null) as profit`,
    tax: sql`sale.tax_paisa`,
    searchedNumbers: sql`sale.no`,
  },
  purchase: {
    lineSums: sql`sum(pieces) as pieces, 0 as profit`,
    tax: sql`0`,
    searchedNumbers: sql`concat_ws(' ', purchase.no, purchase.supplier_invoice_no, purchase.reference)`,
  },
}

/**
 * Sums the sales or purchases of a period. `grouping` tells how the bills are grouped: all together, or by status, date, user or
 * party.
 */
export async function sumTrade(
  tx: Transaction,
  kind: BillKind,
  shop: string,
  period: AuditPeriod,
  filters: TradeFilters,
) {
  const groups = await listBillGroups(tx, kind, shop, period, filters)
  const listGroupsBy = (grouping: string) => groups.filter((group) => group.grouping === grouping)
  const findGroup = (grouping: string, key: string | null) =>
    groups.find((group) => group.grouping === grouping && group.key === key) ?? emptyBillTotals
  const allBills = findGroup('all', null)
  const previousSum = await tx.one<{ amount: number }>(sql`
    select rupees(coalesce(sum(total_paisa), 0)) as amount
    from ${rawSql(kind)} ${withDebt(kind, period.previous)} where ${matchingBillsSql(kind, shop, period.previous, filters)}`)
  return {
    allBills,
    paymentFigures: {
      change_pct: changePct(allBills.amount, previousSum.amount),
      bills: allBills.bills,
      at_counter: allBills.at_counter,
      cash_bills: allBills.bills - allBills.credit_bills,
      on_credit: allBills.on_credit,
      credit_bills: allBills.credit_bills,
    },
    by_status: AuditPayStatus.options.map((status) => {
      const { bills, amount, due } = findGroup('status', status)
      return { status, count: bills, amount, due }
    }),
    series: listBuckets(period).map((bucket) => ({ ...findGroup('bucket', bucket), bucket })),
    users: listGroupsBy('user'),
    parties: listGroupsBy('party'),
  }
}

/** Sums the period's bills by status, by date, by user and by party. */
async function listBillGroups(
  tx: Transaction,
  kind: BillKind,
  shop: string,
  period: Period,
  filters: TradeFilters,
) {
  const groups = new Map<string, BillGroup>()
  const dateBucketSql = bucketSql(period, `${kind}.day`)
  const chunkGroups = await readInChunks(period, (chunk) =>
    listChunkGroups(tx, kind, shop, chunk, filters, dateBucketSql),
  )
  for (const row of chunkGroups.flat()) {
    const groupKey = `${row.grouping} ${row.key}`
    const group = groups.get(groupKey)
    if (group) for (const field of summedFields) group[field] += row[field]
    else groups.set(groupKey, row)
  }
  const compareNames = (a: string | null, b: string | null) =>
    (a ?? afterAllNames).localeCompare(b ?? afterAllNames)
  return [...groups.values()]
    .sort(
      (a, b) => b.amount_paisa - a.amount_paisa || compareNames(a.name, b.name) || compareNames(a.key, b.key),
    )
    .map(inRupees)
}

/** Sorts groups without a name last. */
const afterAllNames = '\uffff'

/** Sums the bills of some days in five ways, which are called `grouping`: all together, and by status, date, user and party. */
function listChunkGroups(
  tx: Transaction,
  kind: BillKind,
  shop: string,
  chunk: Period,
  { status, user_id, q }: TradeFilters,
  dateBucketSql: Sql,
) {
  const bill = rawSql(kind)
  const billId = rawSql(`${kind}_id`)
  const hasStatusSql = status ? sql`status = ${status}` : sql`true`
  const isByUserSql = user_id ? sql`user_id = ${user_id}` : sql`true`
  const hasStatusAndUserSql = sql`${hasStatusSql} and ${isByUserSql}`
  const sumGroupSql = (grouping: string, keySql: Sql, nameSql: Sql, fromSql: Sql) => sql`
    select ${grouping}::text as grouping, ${keySql}::text as key, ${nameSql}::text as name, sum(bills) as bills, sum(credit_bills) as credit_bills,
      sum(amount) as amount_paisa, sum(at_counter) as at_counter_paisa, sum(on_credit) as on_credit_paisa,
      sum(due) as due_paisa, sum(discount) as discount_paisa, sum(phones) as phones, sum(pieces) as pieces, sum(tax) as tax_paisa, sum(profit) as profit_paisa,
      sum(returned) as returned_paisa, sum(returns) as returns
    from ${fromSql}`
  const groupQueries = [
    sumGroupSql('all', sql`null`, sql`null`, sql`bill where ${hasStatusAndUserSql} having count(*) > 0`),
    sumGroupSql('status', sql`status`, sql`null`, sql`bill where ${isByUserSql} group by status`),
    sumGroupSql('bucket', sql`bucket`, sql`null`, sql`bill where ${hasStatusAndUserSql} group by bucket`),
    sumGroupSql(
      'user',
      sql`user_id`,
      sql`(select name from app_user where id = user_id)`,
      sql`bill where ${hasStatusSql} group by user_id`,
    ),
    sumGroupSql(
      'party',
      sql`party_id`,
      sql`(select name from party where shop_id = ${shop} and id = party_id)`,
      sql`bill where ${hasStatusAndUserSql} group by party_id`,
    ),
  ]
  return listViaJson<BillGroup>(
    tx,
    sql`
    with goods as (
      select ${billId} as id, count(device_id) as phones, ${sqlByKind[kind].lineSums}
      from ${bill}_line line where line.shop_id = ${shop} and ${dayInPeriodSql(chunk, 'line.day')} group by 1
    ),
    bill as materialized (
      select ${dateBucketSql} as bucket, ${bill}.party_id, ${bill}.user_id, ${payStatusSql(kind)} as status,
        1 as bills, (${initiallyUnpaidPaisaSql[kind]} > 0)::int as credit_bills, total_paisa as amount, ${initiallyUnpaidPaisaSql[kind]} as on_credit,
        paid_paisa as at_counter, ${duePaisaSql} as due, discount_paisa as discount, ${sqlByKind[kind].tax} as tax,
        phones::int, pieces::int, coalesce(profit, 0)::bigint as profit, returned_paisa as returned, case when returned_paisa > 0 then (
          select count(*) from bill_return back where back.shop_id = ${shop} and back.${billId} = ${bill}.id and voided_at is null
        ) else 0 end as returns
      from ${bill} left join goods on goods.id = ${bill}.id ${withDebt(kind, chunk)}
      where ${matchingBillsSql(kind, shop, chunk, { q })}
    )
    ${joinSql(groupQueries, ' union all ')}`,
  )
}

interface TradeBill {
  id: string
  no: string
  party_name: string | null
  date: Day
  user_name: string | null
  pay_status: AuditPayStatus
  supplier_invoice_no: string | null
  due: number
  amount: number
}

/** Lists the newest 200 bills, because nobody scrolls through more. The user can find the others with the filters. */
export const listNewestBills = (
  tx: Transaction,
  kind: BillKind,
  shop: string,
  period: Period,
  filters: TradeFilters,
) => {
  const bill = rawSql(kind)
  return listViaJson<TradeBill>(
    tx,
    sql`
    select ${bill}.id, no, ${bill}.day as date, ${payStatusSql(kind)} as pay_status, rupees(${duePaisaSql}) as due, rupees(total_paisa) as amount,
      (select name from party where shop_id = ${shop} and id = ${bill}.party_id) as party_name,
      (select name from app_user where id = user_id) as user_name,
      -- Only purchases have this number. For a sale, it is null.
      ${rawSql(kind === 'purchase' ? '' : 'null as')} supplier_invoice_no
    from ${bill} ${withDebt(kind)} where ${matchingBillsSql(kind, shop, period, filters)}
    order by ${bill}.day desc, ${bill}.created_at desc, ${bill}.id desc limit 200`,
  )
}

/** Sums what was returned to suppliers in the period, even if the purchases are older. The filters apply to the purchases. */
export const sumPurchaseReturns = (tx: Transaction, shop: string, period: Period, filters: TradeFilters) =>
  tx.one<{ returns: number; returns_amount: number }>(sql`
    select count(*) as returns, rupees(coalesce(sum(back.amount_paisa), 0)) as returns_amount
    from bill_return back
    where back.shop_id = ${shop} and ${dayInPeriodSql(period, 'back.day')} and back.voided_at is null and exists (
      select from purchase ${withDebt('purchase')}
      where ${billFilterSql('purchase', shop, sql`purchase.shop_id = ${shop} and purchase.id = back.purchase_id`, filters)}
    )`)

const matchingBillsSql = (kind: BillKind, shop: string, period: Period, filters: TradeFilters) =>
  billFilterSql(kind, shop, isLiveBillInPeriodSql(kind, shop, period), filters)

function billFilterSql(
  kind: BillKind,
  shop: string,
  baseSql: Sql,
  { status, user_id, q }: TradeFilters,
): Sql {
  const bill = rawSql(kind)
  const conditions = [baseSql]
  if (status) conditions.push(sql`${payStatusSql(kind)} = ${status}`)
  if (user_id) conditions.push(sql`${bill}.user_id = ${user_id}`)
  if (q)
    conditions.push(sql`(strpos(lower(${sqlByKind[kind].searchedNumbers}), ${q.toLowerCase()}) > 0 or ${matchesDocumentNumberSql(sql`${bill}.no`, q)}
      or ${bill}.party_id in (select id from party where shop_id = ${shop} and ${partyMatchesSql(q)}))`)
  return joinSql(conditions, ' and ')
}
