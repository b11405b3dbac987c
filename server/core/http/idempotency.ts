import { createHash } from 'node:crypto'
import type { FastifyRequest } from 'fastify'
import { type Database, sql, type Transaction } from '../database/database.ts'
import { cleanTexts } from './content.ts'
import { Refusal } from './refusal.ts'
import type { Upload } from './requests.ts'

/** A request's idempotency key, and what tells its content from another that comes under the same key. */
export interface IdempotencyKey {
  shop: string
  key: string
  fingerprint: string
  /** It comes from a form that was filled in anew, whose user has not read what became of the first one. */
  isTypedAnew: boolean
}

export function readIdempotencyKey(
  { method, url, headers, body }: FastifyRequest,
  shop: string,
  upload?: Upload,
): IdempotencyKey | undefined {
  const key = headers['idempotency-key']
  if (!key) return undefined
  const hash = createHash('sha256').update(inOneOrder([method, url, upload?.fields ?? cleanTexts(body)]))
  if (upload) hash.update(upload.bytes)
  return {
    shop,
    key: String(key).slice(0, 100),
    fingerprint: hash.digest('hex'),
    isTypedAnew: headers['x-typed-anew'] === 'yes',
  }
}

/**
 * Runs the rule at most once for a shop's key: a repeated request gets the first answer again. The key is written in the
 * rule's own transaction, so that it counts only when the rule's work is saved. A second request with the same key waits
 * at the gate's lock until the first has ended.
 */
export async function runOnce(
  tx: Transaction,
  key: IdempotencyKey,
  rule: () => Promise<unknown>,
): Promise<unknown> {
  const first = await findSavedAnswer(tx, key)
  if (first) return first.answer
  const answer = await rule()
  // A refusal that keeps what it wrote still leaves the key free: the form corrects its input and sends it again.
  if (answer instanceof Refusal) return answer
  await saveAnswer(tx, key, answer)
  return answer
}

export const saveAnswer = (tx: Transaction, { shop, key, fingerprint }: IdempotencyKey, answer: unknown) =>
  tx.run(sql`
    insert into answered_request (shop_id, key, fingerprint, answer)
    values (${shop}, ${key}, ${fingerprint}, ${JSON.stringify(answer ?? null)})`)

export async function findSavedAnswer(
  tx: Transaction,
  { shop, key, fingerprint, isTypedAnew }: IdempotencyKey,
) {
  const first = await tx.find<{ fingerprint: string; answer: unknown }>(sql`
    select fingerprint, answer from answered_request where shop_id = ${shop} and key = ${key}`)
  if (first && first.fingerprint !== fingerprint) throw new Refusal('key_reused', {}, nameOf(first.answer))
  // The same entry, or one like it: the first answer would say "saved" of what may never have been booked.
  if (first && isTypedAnew) throw new Refusal('saved_before', {}, nameOf(first.answer))
  return first && { answer: first.answer ?? undefined }
}

/** What the form needs to lead to the record: the answer itself may hold what not everybody may see. */
function nameOf(answer: unknown) {
  const { id, no } = (answer ?? {}) as { id?: unknown; no?: unknown }
  return { id, no }
}

/** No device repeats a request after months. A thousand at a time: the tills have their turn in between. */
export async function deleteOldAnswers(database: Database) {
  const forget = () =>
    database.transaction((tx) =>
      tx.run(sql`
        delete from answered_request where ctid = any(array(
          select ctid from answered_request where at < now() - interval '4 months' limit 1000))`),
    )
  while (await forget());
}

/** No part of it: a few digits, or a weak password, are quickly found from any fast hash that holds them. */
const secrets = ['approval_pin', 'pin', 'password']

/** The same content may arrive with its fields in another order. */
const inOneOrder = (content: unknown) =>
  JSON.stringify(content, (name, value) => {
    if (secrets.includes(name)) return undefined
    return value && typeof value === 'object' && !Array.isArray(value)
      ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
      : value
  })
