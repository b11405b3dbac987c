import { rawSql, sql, type Transaction } from './database/database.ts'
import type { Asker } from './http/requests.ts'

type Table = 'payment' | 'expense' | 'opening_balance' | 'sale' | 'purchase' | 'bill_return' | 'exchange'

/** A deleted record stays, crossed out, with who did it, when and why. Answers false for one that was crossed out before. */
export async function markVoided(
  tx: Transaction,
  { shop, user, at }: Asker,
  table: Table,
  id: string,
  reason: string | null | undefined,
): Promise<boolean> {
  const crossed = await tx.run(sql`
    update ${rawSql(table)} set voided_at = ${at}, voided_by = ${user.id}, void_reason = ${reason ?? null}
    where shop_id = ${shop} and id = ${id} and voided_at is null`)
  return crossed > 0
}
