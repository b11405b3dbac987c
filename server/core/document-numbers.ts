import { foldDigits } from '../../contract/search.ts'
import { type Sql, sql, type Transaction } from './database/database.ts'

/**
 * Returns the next number for a kind of document, such as PAY-000123. Call it in the transaction that saves the document, so that
 * no number is skipped or used twice.
 */
export async function allocateDocumentNumber(
  tx: Transaction,
  shop: string,
  kind: string,
  prefix: string,
): Promise<string> {
  const { last_number } = await tx.one<{ last_number: number }>(sql`
    insert into number_series (shop_id, kind, last_number) values (${shop}, ${kind}, 1)
    on conflict (shop_id, kind) do update set last_number = number_series.last_number + 1
    returning last_number`)
  return `${prefix}-${padNumber(last_number)}`
}

const padNumber = (number: number) => String(number).padStart(6, '0')

/**
 * SQL for whether a document has the typed number. People write it in different ways: 303, #303, INV-303 and inv 303 all match
 * INV-000303.
 */
export function matchesDocumentNumberSql(numberColumn: Sql, search: string): Sql {
  const [, prefix = '', number] = /^#?\s*(.*?)[\s-]*(\d{1,9})$/.exec(foldDigits(search.trim())) ?? []
  if (!number) return sql`false`
  const numberEnding = `-${padNumber(Number(number))}`
  return prefix
    ? sql`${numberColumn} = ${prefix.toUpperCase() + numberEnding}`
    : // The first condition lets PostgreSQL use an index.
      sql`right(${numberColumn}, 6) = ${numberEnding.slice(-6)} and ${numberColumn} like ${`%${numberEnding}`}`
}
