import { createHash } from 'node:crypto'
import { sql, type Transaction } from './database.ts'
import { Refusal } from './refusal.ts'

/**
 * Runs the rule at most once for a shop's key: a repeated request gets the first answer again. The key is written
 * in the rule's own transaction, so that it counts only when the rule's work is saved, and a second request with
 * the same key waits at the table's index until the first has ended.
 */
export async function once(
  tx: Transaction,
  request: { shop: string; key: string; content: unknown },
  rule: () => Promise<unknown>,
): Promise<unknown> {
  const fingerprint = createHash('sha256').update(inOneOrder(request.content)).digest('hex')
  const isNew = await tx.run(sql`
    insert into answered_request (shop_id, key, fingerprint) values (${request.shop}, ${request.key}, ${fingerprint})
    on conflict do nothing`)
  if (isNew) {
    const answer = await rule()
    // A refusal that keeps what it wrote still frees the key: the form corrects its input and sends it again.
    await (answer instanceof Refusal
      ? tx.run(sql`delete from answered_request where shop_id = ${request.shop} and key = ${request.key}`)
      : tx.run(sql`
        update answered_request set answer = ${JSON.stringify(answer ?? null)}
        where shop_id = ${request.shop} and key = ${request.key}`))
    return answer
  }
  const first = await tx.one<{ fingerprint: string; answer: unknown }>(sql`
    select fingerprint, answer from answered_request where shop_id = ${request.shop} and key = ${request.key}`)
  if (first.fingerprint !== fingerprint) throw new Refusal('key_reused')
  return first.answer ?? undefined
}

// The same content may arrive with its fields in another order.
const inOneOrder = (content: unknown) =>
  JSON.stringify(content, (_, value) =>
    value && typeof value === 'object' && !Array.isArray(value)
      ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
      : value,
  )
