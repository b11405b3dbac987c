import { sql, type Transaction } from '../../core/database/database.ts'

/**
 * What the code on a receipt or repair slip stands for: the number of its bill or job. Where the shop has an address the code
 * holds that instead, and somebody may scan it, or paste it out of a chat. Anything else stays as it is.
 */
export async function numberOfCode(tx: Transaction, shop: string, code: string): Promise<string> {
  const [, page, token] = /^https?:\/\/\S+\/([br])\/([\w-]+)\/?$/i.exec(code.trim()) ?? []
  if (!page || !token) return code
  const paper = await tx.find<{ no: string }>(
    page.toLowerCase() === 'b'
      ? sql`select no from sale where shop_id = ${shop} and public_token = ${token}`
      : sql`select no from repair_job where shop_id = ${shop} and status_token = ${token}`,
  )
  return paper?.no ?? code
}
