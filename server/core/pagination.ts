import { pageSize } from '../../contract/pagination.ts'
import { emptySql, listAsJson, rawSql, type Sql, sql, type Transaction } from './database/database.ts'
import { Refusal } from './http/refusal.ts'

/**
 * The end of a long list's query, after its filters: the shop's newest rows, or those that follow the row `before`.
 * `… from sale join … where ${filters} and ${await nextPageSql(tx, shop, 'sale', before)}`.
 * The table needs an index on `shop_id`, the columns of the order and `id`. Their names are never the request's own.
 */
export async function nextPageSql(
  tx: Transaction,
  shop: string,
  table: string,
  before: string | undefined,
  orderedBy = ['day', 'created_at'],
): Promise<Sql> {
  const columns = [...orderedBy, 'id'].map((column) => `${table}.${column}`)
  const place = rawSql(columns.join(', '))
  const last = sql`select ${place} from ${rawSql(table)} where shop_id = ${shop} and id = ${before}`
  // Else the list would seem to end here.
  if (before && !(await tx.find(last))) throw new Refusal('not_found')
  return sql`${rawSql(table)}.shop_id = ${shop} ${before ? sql`and (${place}) < (${last})` : emptySql}
    order by ${rawSql(columns.map((column) => `${column} desc`).join(', '))} limit ${rawSql(String(pageSize))}`
}

/** So many at a time. */
export const splitIntoChunks = <One>(all: One[], most: number): One[][] =>
  Array.from({ length: Math.ceil(all.length / most) }, (_, part) => all.slice(part * most, (part + 1) * most))

/**
 * All rows of a list of years, for a file: `which` finds their ids, and `read` what they say, some at a time and in the same
 * order. Between two parts the tills have their turn by themselves.
 */
export async function listInChunks<Row>(
  tx: Transaction,
  which: Sql,
  read: (ids: string[]) => Promise<Row[]>,
): Promise<Row[]> {
  const rows: Row[] = []
  for (const part of splitIntoChunks(await listAsJson<{ id: string }>(tx, which), 400))
    rows.push(...(await read(part.map(({ id }) => id))))
  return rows
}
