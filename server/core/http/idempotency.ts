import { createHash } from 'node:crypto'
import type { FastifyRequest } from 'fastify'
import { type Database, sql, type Transaction } from '../database/database.ts'
import { cleanTexts } from './content.ts'
import { Refusal } from './refusal.ts'
import type { Upload } from './requests.ts'

/** A request's idempotency key, with a fingerprint of its content, to detect other content under the same key. */
export interface IdempotencyKey {
  shop: string
  key: string
  fingerprint: string
  /** The user has filled in the form again without seeing the result of the first request. */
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
 * Runs a route's function (`rule`) at most once per shop and key. A repeated request gets the first answer again. The key is
 * saved in the same transaction as the function's work, so it counts only if that work is saved.
 */
export async function runOnce(
  tx: Transaction,
  key: IdempotencyKey,
  rule: () => Promise<unknown>,
): Promise<unknown> {
  const first = await findSavedAnswer(tx, key)
  if (first) return first.answer
  const answer = await rule()
  // Don't save a refusal: the user corrects the form and sends it again with the same key.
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
  // The user has typed an entry again after it was saved. Ask him whether he means a second one. If he does and got the first
  // answer, the second entry would seem to be saved, although it isn't.
  if (first && isTypedAnew) throw new Refusal('saved_before', {}, nameOf(first.answer))
  return first && { answer: first.answer ?? undefined }
}

/** Returns only what the form needs to open the record: the whole answer can contain something that this user may not see. */
function nameOf(answer: unknown) {
  const { id, no } = (answer ?? {}) as { id?: unknown; no?: unknown }
  return { id, no }
}

/**
 * Deletes answers after four months, when no device repeats a request any more. It deletes a thousand rows at a time, so that the
 * tills can work in between.
 */
export async function deleteOldAnswers(database: Database) {
  const forget = () =>
    database.transaction((tx) =>
      tx.run(sql`
        delete from answered_request where ctid = any(array(
          select ctid from answered_request where at < now() - interval '4 months' limit 1000))`),
    )
  while (await forget());
}

/** These fields are left out of the fingerprint: a short PIN or a weak password could be found from a fast hash. */
const secrets = ['approval_pin', 'pin', 'password']

/** Serializes the content with sorted fields, because equal content can arrive in another order. */
const inOneOrder = (content: unknown) =>
  JSON.stringify(content, (name, value) => {
    if (secrets.includes(name)) return undefined
    return value && typeof value === 'object' && !Array.isArray(value)
      ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
      : value
  })
