import { sql, type Transaction } from './database/database.ts'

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
  return `${prefix}-${String(last).padStart(6, '0')}`
}
