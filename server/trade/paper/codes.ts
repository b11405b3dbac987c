import { sql, type Transaction } from '../../core/database/database.ts'
import { isNumber } from '../../core/numbers.ts'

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

/** The sale of a typed or scanned number. An edited one goes on under another, while the customer holds the old paper. */
export const findSaleOf = (tx: Transaction, shop: string, no: string) =>
  tx.find<{ id: string; no: string }>(sql`
    with recursive bill as (
      (select id, no, 0 as edits from sale where shop_id = ${shop} and ${isNumber(sql`no`, no)} order by created_at desc limit 1)
      union all
      select next.id, next.no, edits + 1 from bill join sale next on next.shop_id = ${shop} and next.replaces_id = bill.id
    )
    select id, no from bill order by edits desc limit 1`)
