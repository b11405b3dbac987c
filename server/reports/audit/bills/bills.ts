/*
 * Counts a shop's sales, purchases, payments and returns in an audit period and serves the result
 * on a route for shop staff. One subquery gives all these documents the same columns. It is read
 * twice: grouped by kind, user and void state for the sums, and row by row for the voided
 * documents. The sums by kind and by user are then added up in memory from the same groups, while
 * the sums by bill status need their own query on sales.
 */
import { type Paisa, sumOf, toRupees } from '../../../../contract/money.ts'
import { AuditDocKind, AuditInvoices } from '../../../../contract/reports/audit-bills.ts'
import { listViaJson, sql, type Transaction } from '../../../core/database/database.ts'
import { defineRoutes, shopStaff } from '../../../core/http/requests.ts'
import { duePaisaSql, withDebt } from '../../../trade/bill-sql.ts'
import { billStatusSql } from '../../figures/by-bill.ts'
import { dayInPeriodSql, type Period, readAuditPeriod } from '../../figures/periods.ts'

export const auditBills = defineRoutes((on) => {
  on.get('/shop-audit/invoices', { who: shopStaff }, async (tx, asker, query) =>
    readDocumentCounts(tx, asker.shop, await readAuditPeriod(tx, asker, query)),
  )
})

/** The number and total of one user's documents of one kind. Live and voided documents are counted separately. */
interface DocumentCount {
  kind: AuditDocKind
  user_id: string
  user_name: string
  is_void: boolean
  count: number
  paisa: Paisa
}

export async function readDocumentCounts(
  tx: Transaction,
  shop: string,
  period: Period,
): Promise<AuditInvoices> {
  // A user gets up to two rows per kind, one for live and one for voided documents. The order by
  // name survives below for users with equal sales, because the sort there is stable.
  const counts = await tx.list<DocumentCount>(sql`
    select kind, user_id, (select name from app_user where id = user_id) as user_name, voided_at is not null as is_void,
      count(*) as count, sum(paisa)::bigint as paisa
    from ${documentsInPeriodSql(shop, period)} document group by kind, user_id, is_void order by user_name`)
  // The period applies to the document's own day, so a bill of this period that was voided later
  // is listed too.
  const voided = await listViaJson<AuditInvoices['voided'][number]>(
    tx,
    sql`
    select kind, id, bill_id, no, day as date, (select name from app_user where id = voided_by) as by, void_reason as reason,
      rupees(paisa) as amount
    from ${documentsInPeriodSql(shop, period)} document where voided_at is not null order by day desc, voided_at desc, no desc`,
  )
  // Groups by id and not by name, so that two users with the same name stay apart.
  const byUser = [...new Set(counts.map(({ user_id }) => user_id))].map((id) => {
    const userCounts = counts.filter(({ user_id }) => user_id === id)
    const sales = sumCounts(userCounts, ['sale'])
    return {
      user_name: userCounts[0]!.user_name,
      sales: sales.count,
      sales_amount: sales.amount,
      purchases: sumCounts(userCounts, ['purchase']).count,
      payments: sumCounts(userCounts, ['payment_in', 'payment_out']).count,
      voids: sumCounts(userCounts).voided,
    }
  })
  return {
    totals: { documents: sumCounts(counts).count, voided: voided.length },
    by_kind: AuditDocKind.options.map((kind) => ({ kind, ...sumCounts(counts, [kind]) })),
    by_status: await sumBillsByStatus(tx, shop, period),
    by_user: byUser.sort((a, b) => b.sales_amount - a.sales_amount),
    voided,
  }
}

function documentsInPeriodSql(shop: string, period: Period) {
  const sharedColumns = sql`id, no, day, user_id, voided_at, voided_by, void_reason`
  const inPeriodSql = sql`shop_id = ${shop} and ${dayInPeriodSql(period)}`
  // A union takes its column names and types from the first select, so the names and the uuid cast
  // stand there. The composed kinds, such as 'payment_' with 'in', must equal the values of
  // `AuditDocKind`, or `sumCounts` would skip them.
  return sql`(
    select 'sale' as kind, total_paisa as paisa, null::uuid as bill_id, ${sharedColumns} from sale where ${inPeriodSql}
    union all select 'purchase', total_paisa, null, ${sharedColumns} from purchase where ${inPeriodSql}
    union all select 'payment_' || direction, amount_paisa, null, ${sharedColumns} from payment where ${inPeriodSql}
    union all select kind || '_return', amount_paisa, coalesce(sale_id, purchase_id), ${sharedColumns} from bill_return where ${inPeriodSql}
  )`
}

/**
 * Five live sales and one voided sale give count 5 and voided 1, and the amount covers the five
 * only.
 */
function sumCounts(counts: DocumentCount[], kinds: AuditDocKind[] = AuditDocKind.options) {
  const selectedCounts = counts.filter(({ kind }) => kinds.includes(kind))
  return {
    count: sumOf(selectedCounts, ({ is_void, count }) => (is_void ? 0 : count)),
    amount: toRupees(sumOf(selectedCounts, ({ is_void, paisa }) => (is_void ? 0 : paisa))),
    voided: sumOf(selectedCounts, ({ is_void, count }) => (is_void ? count : 0)),
  }
}

const statusOrder = AuditInvoices.shape.by_status.element.shape.status.options

async function sumBillsByStatus(tx: Transaction, shop: string, period: Period) {
  const rows = await tx.list<AuditInvoices['by_status'][number]>(sql`
    select ${billStatusSql.sale} as status, count(*) as count, rupees(sum(total_paisa)::bigint) as amount, rupees(sum(${duePaisaSql})::bigint) as due
    from sale ${withDebt('sale')} where sale.shop_id = ${shop} and ${dayInPeriodSql(period, 'sale.day')} group by 1`)
  // Puts the rows in the order of the schema. A status without bills gets no row.
  return statusOrder.flatMap((status) => rows.filter((row) => row.status === status))
}
