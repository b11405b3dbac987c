import { rawSql, sql, type Transaction } from './database/database.ts'
import type { Asker } from './http/requests.ts'

type Table = 'payment' | 'expense' | 'opening_balance' | 'sale' | 'purchase' | 'bill_return' | 'exchange'

/** Marks a record as voided, with the user, time and reason. Returns false if it was voided before. */
export async function markVoided(
  tx: Transaction,
  { shop, user, at }: Asker,
  table: Table,
  id: string,
  reason: string | null | undefined,
): Promise<boolean> {
  const voidedCount = await tx.run(sql`
    update ${rawSql(table)} set voided_at = ${at}, voided_by = ${user.id}, void_reason = ${reason ?? null}
    where shop_id = ${shop} and id = ${id} and voided_at is null`)
  return voidedCount > 0
}
