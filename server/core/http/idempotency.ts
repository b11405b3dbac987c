import { createHash } from 'node:crypto'
import type { FastifyRequest } from 'fastify'
import { type Database, sql, type Transaction } from '../database/database.ts'
import { cleanTexts } from './content.ts'
import { Refusal } from './refusal.ts'
import type { Upload } from './requests.ts'

/** A request's idempotency key. `requestHash`: a hash of the content, to detect that the same key was sent with other content. */
interface IdempotencyKey {
  shop: string
  key: string
  requestHash: string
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
  const hash = createHash('sha256').update(serializeSorted([method, url, upload?.fields ?? cleanTexts(body)]))
  if (upload) hash.update(upload.bytes)
  return {
    shop,
    key: String(key).slice(0, 100),
    requestHash: hash.digest('hex'),
    isTypedAnew: headers['x-typed-anew'] === 'yes',
  }
}

/** Runs a route's handler at most once per shop and key. A repeated request gets the first answer again. */
export async function runOnce(
  tx: Transaction,
  key: IdempotencyKey,
  handler: () => Promise<unknown>,
): Promise<unknown> {
  const savedAnswer = await findSavedAnswer(tx, key)
  if (savedAnswer) return savedAnswer.answer
  const answer = await handler()
  // Don't save a refusal: the user corrects the form and sends it again with the same key.
  if (answer instanceof Refusal) return answer
  await saveAnswer(tx, key, answer)
  return answer
}

export const saveAnswer = (tx: Transaction, { shop, key, requestHash }: IdempotencyKey, answer: unknown) =>
  tx.run(sql`
    insert into answered_request (shop_id, key, request_hash, answer)
    values (${shop}, ${key}, ${requestHash}, ${JSON.stringify(answer ?? null)})`)

export async function findSavedAnswer(
  tx: Transaction,
  { shop, key, requestHash, isTypedAnew }: IdempotencyKey,
) {
  const savedAnswer = await tx.find<{ request_hash: string; answer: unknown }>(sql`
    select request_hash, answer from answered_request where shop_id = ${shop} and key = ${key}`)
  if (savedAnswer && savedAnswer.request_hash !== requestHash)
    throw new Refusal('key_reused', {}, pickIdAndNumber(savedAnswer.answer))
  // The user has entered the same record again after it was saved. Ask him whether he wants a second one.
  if (savedAnswer && isTypedAnew) throw new Refusal('saved_before', {}, pickIdAndNumber(savedAnswer.answer))
  return savedAnswer && { answer: savedAnswer.answer ?? undefined }
}

/** The whole answer can contain something that this user may not see. The form needs only these fields. */
function pickIdAndNumber(answer: unknown) {
  const { id, no } = (answer ?? {}) as { id?: unknown; no?: unknown }
  return { id, no }
}

/**
 * Deletes answers after four months, when no device repeats a request any more. It deletes a thousand rows at a time, so that the
 * tills can work in between.
 */
export async function deleteOldAnswers(database: Database) {
  const deleteChunk = () =>
    database.transaction((tx) =>
      tx.run(sql`
        delete from answered_request where ctid = any(array(
          select ctid from answered_request where at < now() - interval '4 months' limit 1000))`),
    )
  while (await deleteChunk());
}

/** Leave these fields out of `requestHash`. It is a fast hash, from which somebody could find a short PIN. */
const secretFields = ['approval_pin', 'pin', 'password']

/**
 * The fields that `requestHash` leaves out. `from_khata` is the part of a bill that the free money on the customer's khata pays. If
 * the answer to a sale was lost and the user opens the form again, that sale has already used this money. The form then sends a
 * smaller amount for the same sale.
 */
const ignoredFields = [...secretFields, 'from_khata']

/** Serializes the content with sorted fields: equal content then has an equal text. */
const serializeSorted = (content: unknown) =>
  JSON.stringify(content, (name, value) => {
    if (ignoredFields.includes(name)) return undefined
    return value && typeof value === 'object' && !Array.isArray(value)
      ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
      : value
  })
