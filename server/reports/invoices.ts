import type { InvoiceRow } from '../../contract/reports/invoices.ts'
import { foldDigits } from '../../contract/search.ts'
import { normalizeSerial } from '../../contract/stock/values.ts'
import { emptySql, joinSql, rawSql, type Sql, sql, type Transaction } from '../core/database/database.ts'
import { matchesDocumentNumberSql } from '../core/document-numbers.ts'
import { type Asker, canManage, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { dayInPeriodSql } from '../core/periods.ts'
import { partyMatchesSql } from '../parties/parties.ts'
import type { BillKind } from '../trade/bill-kinds.ts'
import { duePaisaSql, goodsTextSql, isPurchaseReturnedSql, lineTextSql, withDebt } from '../trade/bill-sql.ts'
import { documentNumberFromCode } from '../trade/paper/codes.ts'

/** Lists every bill of the shop: sales, purchases, returns in both directions, and customers' repairs. */
export const invoices = defineRoutes((on) => {
  on.get('/invoices', { who: shopStaff }, listInvoices)
})

type Filter = RequestTo<'GET /invoices'>
type Table = 'sale' | 'purchase' | 'bill_return' | 'repair_job'

async function listInvoices(tx: Transaction, asker: Asker, request: Filter) {
  const { shop } = asker
  const filter = { ...request, q: request.q && (await documentNumberFromCode(tx, shop, request.q)) }
  // For each kind of bill, an index finds the newest ones, so that older years aren't read.
  const newestFirstSql = sql`day desc, created_at desc limit ${filter.limit}`
  const queries = billQueries(asker, filter).map((query) => sql`(${query} order by ${newestFirstSql})`)
  if (!queries.length) return { rows: [], to_get: 0, to_give: 0 }
  // A search finds only the newest matches. Find the bill with exactly the typed number separately, because it may be older.
  const hasExactNumberSql = filter.q ? matchesDocumentNumberSql(sql`no`, filter.q) : sql`false`
  if (filter.q) queries.push(...billQueries(asker, filter, { toConditionSql: () => hasExactNumberSql }))
  const exactNumberFirstSql = sql`case when ${hasExactNumberSql} then 0 else 1 end`
  const matchesCteSql = filter.q ? searchMatchesCteSql(shop, filter.q) : emptySql
  // Read names and goods only for the rows that are shown.
  const { rows } = await tx.one<{ rows: InvoiceRow[] }>(sql`
    ${matchesCteSql} select coalesce(json_agg(json_build_object(
      'id', id, 'kind', kind, 'no', no, 'date', day, 'ref_id', ref_id, 'total', rupees(total), 'due', rupees(due), 'state', state,
      'party_name', (select name from party where shop_id = ${shop} and id = shown.party_id),
      'ref_no', coalesce(
        (select no from sale where shop_id = ${shop} and id = ref_id),
        (select no from purchase where shop_id = ${shop} and id = ref_id)),
      -- At most 120 characters, without cutting a word.
      'items', coalesce(regexp_replace(${shownGoodsSql(shop)}, '^(?=.{121})(.{0,118}[^ ,]),? .*$', '\\1…'), '')
    ) order by ${exactNumberFirstSql}, day desc, created_at desc), '[]') as rows
    from (select * from (${joinSql(queries, ' union ')}) candidate order by ${exactNumberFirstSql}, ${newestFirstSql}) shown`)
  const owedBillsSql = joinSql(
    billQueries(asker, filter, { onlyOwedSql: sql`and debt.due_paisa > 0` }),
    ' union all ',
  )
  const dues = await tx.one<{ to_get: number; to_give: number }>(sql`
    ${matchesCteSql} select rupees(coalesce(sum(due) filter (where kind <> 'purchase'), 0)::bigint) as to_get,
      rupees(coalesce(sum(due) filter (where kind = 'purchase'), 0)::bigint) as to_give
    from (${owedBillsSql}) bill`)
  return { rows, ...dues }
}

/** Returns a query for each kind of bill that was requested and that the user may see. */
function billQueries(
  asker: Asker,
  filter: Filter,
  { onlyOwedSql = emptySql, toConditionSql = (table: Table) => matchesFilterSql(table, filter) } = {},
) {
  const { shop } = asker
  const whereSql = (table: Table) =>
    sql`where ${rawSql(table)}.shop_id = ${shop} and ${toConditionSql(table)}`
  const dueOrPaidSql = sql`when ${duePaisaSql} > 0 then 'due' else 'paid' end`
  const queryByKind = {
    sale: sql`
      select sale.id, 'sale', no, sale.day, sale.created_at, sale.party_id, null::uuid, total_paisa, ${duePaisaSql},
        case when voided_at is not null then 'void' when is_fully_returned and ${duePaisaSql} = 0 then 'returned' ${dueOrPaidSql}
      from sale ${withDebt('sale')} ${whereSql('sale')} ${onlyOwedSql}`,
    purchase: sql`
      select purchase.id, 'purchase', no, purchase.day, purchase.created_at, purchase.party_id, null::uuid, total_paisa, ${duePaisaSql},
        case when voided_at is not null then 'void'
          when ${duePaisaSql} = 0 and returned_paisa > 0 and ${isPurchaseReturnedSql} then 'returned' ${dueOrPaidSql}
      from purchase ${withDebt('purchase')} ${whereSql('purchase')} ${onlyOwedSql}`,
    return: sql`
      select id, kind || '_return', no, day, created_at, party_id, coalesce(sale_id, purchase_id), amount_paisa, 0,
        case when voided_at is not null then 'void' else 'returned' end
      from bill_return ${whereSql('bill_return')} and (kind = 'sale' or ${canManage(asker)})`,
    // Leave out repairs of the shop's own phones: they aren't bills, and their total is a cost.
    repair: sql`
      select id, 'repair', no, repair_job.day, repair_job.created_at, repair_job.party_id, null::uuid,
        case when total_paisa = 0 and closed_on is null then estimate_paisa else total_paisa end, ${duePaisaSql},
        case when voided_at is not null then 'void' when closed_on is null then 'open'
          when status = 'returned_unrepaired' and ${duePaisaSql} = 0 then 'returned' ${dueOrPaidSql}
      from repair_job left join debt on debt.shop_id = repair_job.shop_id and document_id = id
      ${whereSql('repair_job')} and device_id is null ${onlyOwedSql}`,
  }
  return Object.entries(queryByKind).flatMap(([kind, querySql]) =>
    (filter.kind ?? kind) === kind && (kind !== 'purchase' || canManage(asker))
      ? sql`
    select * from (${querySql}) bill (id, kind, no, day, created_at, party_id, ref_id, total, due, state)
    ${filter.state ? sql`where state = ${filter.state}` : emptySql}`
      : [],
  )
}

/** SQL for the goods of the bill, return or repair in the row named `shown`, as text. */
function shownGoodsSql(shop: string) {
  const returnedGoodsSql = (billKind: BillKind) => sql`(
    select string_agg(${lineTextSql}, ', ' order by back.position) from bill_return_line back
    join ${rawSql(`${billKind}_line line on line.shop_id = back.shop_id and line.id = ${billKind}_line_id`)}
    where back.shop_id = ${shop} and back.return_id = shown.id)`
  return sql`case kind
    when 'sale' then (select ${goodsTextSql('sale')} from sale where shop_id = ${shop} and id = shown.id)
    when 'purchase' then (select ${goodsTextSql('purchase')} from purchase where shop_id = ${shop} and id = shown.id)
    when 'sale_return' then ${returnedGoodsSql('sale')}
    when 'purchase_return' then ${returnedGoodsSql('purchase')}
    else (select device_desc from repair_job where shop_id = ${shop} and id = shown.id)
  end`
}

/**
 * SQL for the bills that match the search text, on any day. Without a search text: the bills of the requested days. The tables
 * `people`, `sold` and `bought` come from `searchMatchesCteSql`.
 */
function matchesFilterSql(table: Table, { q, ...period }: Filter): Sql {
  const bill = rawSql(table)
  if (!q) return dayInPeriodSql(period, `${table}.day`)
  const documentNumber = foldDigits(q).replace(/\s/g, '').toUpperCase()
  const number = normalizeNumber(q)
  const containsUnitSql = {
    sale: sql`sale.id in (select bill_id from sold)`,
    purchase: sql`purchase.id in (select bill_id from bought)`,
    bill_return: sql`id in (
      select return_id from bill_return_line line
      where line.shop_id = bill_return.shop_id and coalesce(sale_line_id, purchase_line_id) in (select id from sold union all select id from bought))`,
    repair_job: containsNumberSql(sql`imei`, number),
  }
  return sql`(strpos(no, ${documentNumber}) > 0 or ${matchesDocumentNumberSql(sql`no`, q)} or ${bill}.party_id in (select id from people)
    ${number.length >= 4 ? sql`or ${containsUnitSql[table]}` : emptySql})`
}

/** Normalizes a search text for finding IMEIs and serial numbers. */
const normalizeNumber = (q: string) => normalizeSerial(foldDigits(q)).toLowerCase()

/** SQL for whether a text contains a number that `normalizeNumber` has returned. */
const containsNumberSql = (textSql: Sql, number: string) =>
  sql`strpos(replace(lower(${textSql}), '-', ''), ${number}) > 0`

/**
 * The `with` clause of the search: it finds the parties that match the search text, and the bill lines with a matching IMEI or
 * serial number.
 */
function searchMatchesCteSql(shop: string, q: string): Sql {
  const number = normalizeNumber(q)
  const linesWithUnitSql = (billKind: BillKind) => sql`(
    select id, ${rawSql(billKind)}_id as bill_id from ${rawSql(billKind)}_line
    where shop_id = ${shop} and device_id = any(array(select id from unit)))`
  return sql`
    with people as materialized (select id from party where shop_id = ${shop} and ${partyMatchesSql(q)}),
    unit as materialized (
      -- The first condition is fast, but also finds barcodes and locations.
      select id from device where shop_id = ${shop} and strpos(replace(search, '-', ''), ${number}) > 0
        and ${containsNumberSql(sql`concat_ws(' ', imei1, imei2, serial)`, number)}
    ),
    sold as materialized ${linesWithUnitSql('sale')}, bought as materialized ${linesWithUnitSql('purchase')}`
}
