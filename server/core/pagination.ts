import { pageSize } from '../../contract/pagination.ts'
import { emptySql, listViaJson, rawSql, type Sql, sql, type Transaction } from './database/database.ts'
import { Refusal } from './http/refusal.ts'

/**
 * Returns SQL that ends the query of a paginated list, after its filters. It selects the shop's newest rows, or those that follow
 * `previousRowId`, the last row of the previous page.
 *
 * `… from sale join … where ${filters} and ${await nextPageSql(tx, shop, 'sale', before)}`.
 *
 * The table needs an index on `shop_id`, the columns in `orderedBy` and `id`. The names must never come from a request.
 */
export async function nextPageSql(
  tx: Transaction,
  shop: string,
  table: string,
  previousRowId: string | undefined,
  orderedBy = ['day', 'created_at'],
): Promise<Sql> {
  const columns = [...orderedBy, 'id'].map((column) => `${table}.${column}`)
  const sortColumns = rawSql(columns.join(', '))
  const previousRowSql = sql`select ${sortColumns} from ${rawSql(table)} where shop_id = ${shop} and id = ${previousRowId}`
  // If the previous row was deleted, refuse the request. Otherwise the list would seem to end here.
  if (previousRowId && !(await tx.find(previousRowSql))) throw new Refusal('not_found')
  return sql`${rawSql(table)}.shop_id = ${shop} ${previousRowId ? sql`and (${sortColumns}) < (${previousRowSql})` : emptySql}
    order by ${rawSql(columns.map((column) => `${column} desc`).join(', '))} limit ${rawSql(String(pageSize))}`
}

export const splitIntoChunks = <Item>(items: Item[], maxLength: number): Item[][] =>
  Array.from({ length: Math.ceil(items.length / maxLength) }, (_, index) =>
    items.slice(index * maxLength, (index + 1) * maxLength),
  )

/**
 * Reads all rows of a long list for an export. `idsSql` selects their ids, and `read` loads some of them at a time, so that tills
 * can work in between.
 */
export async function listInChunks<Row>(
  tx: Transaction,
  idsSql: Sql,
  read: (ids: string[]) => Promise<Row[]>,
): Promise<Row[]> {
  const rows: Row[] = []
  for (const chunk of splitIntoChunks(await listViaJson<{ id: string }>(tx, idsSql), 400))
    rows.push(...(await read(chunk.map(({ id }) => id))))
  return rows
}
