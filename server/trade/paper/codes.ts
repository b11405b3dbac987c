import { sql, type Transaction } from '../../core/database/database.ts'

/**
 * What a receipt's code stands for: the number of its bill. Where the shop has an address the code holds that instead, and
 * somebody may scan it, or paste it out of a chat. Anything else stays as it is.
 */
export async function numberOfCode(tx: Transaction, shop: string, code: string): Promise<string> {
  const token = /^https?:\/\/\S+\/b\/([\w-]+)\/?$/i.exec(code.trim())?.[1]
  const sale =
    token &&
    (await tx.find<{ no: string }>(
      sql`select no from sale where shop_id = ${shop} and public_token = ${token}`,
    ))
  return sale ? sale.no : code
}
