/*
 * Two public routes prove that someone holds a phone number. Sending stores the hash of a random
 * six-digit code and texts the code; verifying spends one of its five tries and trades a right
 * code for a random token. `consumeConfirmation` later takes that token within its caller's
 * transaction. One row per phone and purpose carries the whole process: first the code's hash with
 * ten minutes to live, then also the token's hash with fifteen.
 */
import { randomInt } from 'node:crypto'
import type { CodeDelivery } from '../../contract/users/signing-in.ts'
import { type Database, sql, type Transaction } from '../core/database/database.ts'
import type { Environment } from '../core/environment.ts'
import { logServiceFailure } from '../core/external-services.ts'
import { Refusal } from '../core/http/refusal.ts'
import { anonymous, defineRoutes, type RequestTo } from '../core/http/requests.ts'
import { countOrRefuseAttempt, deleteAttempts } from './attempts.ts'
import { createMessageGateway, type SendText } from './gateway.ts'
import { createToken, hashCredential, hashToken, verifyCredential } from './secrets.ts'

type Purpose = 'signup' | 'reset'
/**
 * With `ownTransactions`, the handlers get the database and commit step by step. A spent try thus
 * stays spent when a refusal is thrown afterwards, and no transaction stays open during slow
 * hashing or texting.
 */
const publicRoute = { who: anonymous, unlogged: true, ownTransactions: true } as const

/** One-time codes prove that a phone number is the user's. With the right code, he can sign up or set a new password. */
export const oneTimeCodes = (environment: Environment) =>
  defineRoutes((on) => {
    const sendText = createMessageGateway(environment)

    on.post(
      '/auth/otp/send',
      publicRoute,
      async (database, { browser }, { phone, purpose, lang }): Promise<CodeDelivery> => {
        if (purpose === 'signup' && !environment.OPEN_SIGNUP) throw new Refusal('signup_closed')
        // This comes before the phone number is looked up, so requests that end without a text
        // count too.
        await countOrRefuseAttempt(database, [
          { key: `codes from ${browser.ip}`, freeAttempts: 20, hours: 1 },
        ])
        const existingUser = await database.transaction((tx) =>
          tx.find(sql`select id from app_user where phone = ${phone}`),
        )
        if (purpose === 'reset' && !existingUser) return { delivery: 'unknown' }
        if (purpose === 'signup' && existingUser) return { delivery: 'registered' }
        if (!sendText) return { delivery: 'none' }
        await sendCode(database, sendText, { phone, purpose, lang })
        return { delivery: 'sent' }
      },
    )

    on.post('/auth/otp/verify', publicRoute, async (database, _, { phone, purpose, code }) => {
      // Count the attempt before comparing the code, so that parallel requests can't try more than five codes.
      const sentCode = await database.transaction((tx) =>
        tx.find<{ code_hash: string }>(sql`
            update one_time_code set attempts_left = attempts_left - 1
            where phone = ${phone} and purpose = ${purpose} and attempts_left > 0 and expires_at > now()
            returning code_hash`),
      )
      if (!sentCode) throw new Refusal('code_over')
      if (!(await verifyCredential(code, sentCode.code_hash))) throw new Refusal('code_wrong')
      const otp_token = createToken()
      // Comparing the code took time outside a transaction. If a newer code was saved meanwhile,
      // `code_hash` differs and this changes nothing, so the old code can't confirm the new row.
      await database.transaction((tx) =>
        tx.run(sql`
            update one_time_code set proof_hash = ${hashToken(otp_token)}, expires_at = now() + interval '15 minutes'
            where phone = ${phone} and purpose = ${purpose} and code_hash = ${sentCode.code_hash}`),
      )
      return { otp_token }
    })
  })

/** Sends a new code to a phone number. Only the code's hash is saved. */
async function sendCode(
  database: Database,
  sendText: SendText,
  { phone, purpose, lang }: RequestTo<'POST /auth/otp/send'>,
) {
  // The key leaves out the purpose, so codes for signing up and for resetting share one count per
  // number.
  const attemptIds = await countOrRefuseAttempt(database, [
    { key: `codes to ${phone}`, freeAttempts: 1, hours: 24 },
  ])
  // `randomInt` excludes its upper bound, so the number is 0 to 999999. Padding keeps six digits:
  // 42 becomes 000042.
  const code = String(randomInt(1_000_000)).padStart(6, '0')
  const hash = await hashCredential(code)
  // A new code replaces the earlier one for this phone and purpose and restores five tries.
  // Clearing `proof_hash` also cancels a token that was confirmed but not used yet.
  await database.transaction((tx) =>
    tx.run(sql`
      insert into one_time_code (phone, purpose, code_hash, attempts_left, expires_at)
      values (${phone}, ${purpose}, ${hash}, 5, now() + interval '10 minutes')
      on conflict (phone, purpose) do update set
        code_hash = excluded.code_hash, attempts_left = excluded.attempts_left, expires_at = excluded.expires_at, proof_hash = null`),
  )
  const sendResult = await sendText(phone, codeTexts[lang](code))
  if (sendResult.is === 'accepted') return
  logServiceFailure('The message gateway, for a code', null, sendResult.cause)
  // After a refusal by the gateway, the attempt is given back, in a transaction that commits
  // before the throw. After other failures it stays counted.
  if (sendResult.is === 'refused') await database.transaction((tx) => deleteAttempts(tx, attemptIds))
  throw new Refusal('code_not_sent')
}

const codeTexts = {
  en: (code: string) => `${code} is your Veltora code. It is good for 10 minutes. Tell it to nobody.`,
  ur: (code: string) => `آپ کا ویلٹورا کوڈ ${code} ہے۔ یہ 10 منٹ تک کارآمد ہے۔ کسی کو نہ بتائیں۔`,
}

/** Deletes the token of a confirmed phone number: it is valid only once. */
export async function consumeConfirmation(tx: Transaction, phone: string, purpose: Purpose, token: string) {
  // Checking and deleting are one statement, so of two parallel requests with the same token only
  // one finds the row. If the caller's transaction rolls back, the token is usable again.
  const deletedCount = await tx.run(sql`
    delete from one_time_code
    where phone = ${phone} and purpose = ${purpose} and proof_hash = ${hashToken(token)} and expires_at > now()`)
  if (!deletedCount) throw new Refusal('code_over')
}
