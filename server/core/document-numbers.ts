import { foldDigits } from '../../contract/search.ts'
import { type Sql, sql, type Transaction } from './database/database.ts'

/**
 * The next number of a kind of document, such as PAY-000123. It is taken in the document's own transaction, so that
 * none is missing or given twice. Each kind counts for itself; a new prefix goes on where the old one stopped.
 */
export async function nextNumber(
  tx: Transaction,
  shop: string,
  kind: string,
  prefix: string,
): Promise<string> {
  const { last } = await tx.one<{ last: number }>(sql`
    insert into number_series (shop_id, kind, last) values (${shop}, ${kind}, 1)
    on conflict (shop_id, kind) do update set last = number_series.last + 1
    returning last`)
  return `${prefix}-${inFull(last)}`
}

const inFull = (number: number) => String(number).padStart(6, '0')

/** Whether a document's number is the typed one, as people say it: 303, #303, INV-303 and inv 303 are all INV-000303. */
export function matchesDocumentNumber(no: Sql, typed: string): Sql {
  const [, prefix = '', number] = /^#?\s*(.*?)[\s-]*(\d{1,9})$/.exec(foldDigits(typed.trim())) ?? []
  if (!number) return sql`false`
  const rest = `-${inFull(Number(number))}`
  return prefix
    ? sql`${no} = ${prefix.toUpperCase() + rest}`
    : // The first test is for the index.
      sql`right(${no}, 6) = ${rest.slice(-6)} and ${no} like ${`%${rest}`}`
}
