/*
 * Registers fingerprint keys for signed-in users and turns a matching key into a new sign-in. Both
 * kinds share the table `fingerprint_key`: of a device key it holds the hash of a secret, of a
 * passkey the public key and a counter. A passkey takes two requests in a fixed order: the options
 * route saves a challenge and returns a token, then the second route redeems the token, verifies
 * the signed challenge and stores or uses the key. A registration challenge belongs to a user, a
 * sign-in challenge to nobody, because the visitor isn't known yet.
 */
import {
  type AuthenticationResponseJSON,
  generateAuthenticationOptions,
  generateRegistrationOptions,
  type RegistrationResponseJSON,
  verifyAuthenticationResponse,
  verifyRegistrationResponse,
} from '@simplewebauthn/server'
import type { FingerprintKey, FingerprintStatus } from '../../contract/users/users.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import type { Environment } from '../core/environment.ts'
import { Refusal } from '../core/http/refusal.ts'
import { anonymous, defineRoutes, signedIn } from '../core/http/requests.ts'
import { canUseFingerprint } from './may-sign-in.ts'
import { createToken, hashToken } from './secrets.ts'
import { signIn } from './sessions.ts'

/** Signing in by fingerprint: with a key of the Android app, or with a passkey of the browser. */
export const fingerprint = (environment: Environment) =>
  defineRoutes((on) => {
    const signedInRoute = { who: signedIn, unlogged: true } as const
    const publicRoute = { who: anonymous, unlogged: true } as const

    // The keys are listed even if `allowed` is false, so a user can still find and delete them
    // after the owner has switched fingerprints off.
    on.get(
      '/auth/fingerprint',
      signedInRoute,
      async (tx, { user }): Promise<FingerprintStatus> => ({
        allowed: await canUseFingerprint(tx, user.id),
        keys: await tx.list<FingerprintKey>(sql`
          select id, name, kind, moment(created_at) as created_at, moment(last_used_at) as last_used_at
          from fingerprint_key where user_id = ${user.id} order by created_at`),
      }),
    )

    on.delete('/auth/fingerprint/keys/:id', signedInRoute, async (tx, { user }, { id }) => {
      // The condition on `user_id` limits this to the user's own keys. With another user's key id
      // no row comes back, and the answer is 404.
      await tx.read(sql`delete from fingerprint_key where id = ${id} and user_id = ${user.id} returning id`)
    })

    on.post('/auth/fingerprint/device', signedInRoute, async (tx, { user }, { name }) => {
      if (!(await canUseFingerprint(tx, user.id))) throw new Refusal('fingerprint_off')
      // The secret leaves the server only in this answer. The table gets its hash, so a phone that
      // loses the secret has to register a new key.
      const secret = createToken()
      const key = await tx.one<{ id: string }>(sql`
          insert into fingerprint_key (user_id, kind, name, secret_hash)
          values (${user.id}, 'device', ${name}, ${hashToken(secret)}) returning id`)
      return { key_id: key.id, secret }
    })

    on.post('/auth/fingerprint/device-login', publicRoute, async (tx, visitor, { key_id, secret }) => {
      // Looks up and checks the key in one statement: a row comes back only if the id and the hash
      // of the secret both match. A wrong secret and an unknown id therefore get the same answer.
      const key = await tx.find<{ user_id: string }>(sql`
          update fingerprint_key set last_used_at = now()
          where id = ${key_id} and secret_hash = ${hashToken(secret)} returning user_id`)
      if (!key) throw new Refusal('fingerprint_unknown')
      return signIn(tx, key.user_id, 'fingerprint', visitor)
    })

    on.post('/auth/passkey/register-options', signedInRoute, async (tx, { user, host }) => {
      if (!(await canUseFingerprint(tx, user.id))) throw new Refusal('fingerprint_off')
      // The browser receives these ids so that an authenticator that already holds one of them
      // doesn't create a second passkey for the same user.
      const existingKeys = await tx.list<{ id: string }>(sql`
        select credential_id as id from fingerprint_key where user_id = ${user.id} and kind = 'passkey'`)
      const options = await generateRegistrationOptions({
        rpName: 'Veltora',
        rpID: findExpectedSite(environment, host).expectedRPID,
        userID: new TextEncoder().encode(user.id),
        userName: user.phone,
        userDisplayName: user.name,
        excludeCredentials: existingKeys,
        // The user doesn't type his phone number, so the browser must find the passkey by itself.
        authenticatorSelection: { residentKey: 'required', userVerification: 'required' },
      })
      return { options, token: await saveChallenge(tx, options.challenge, user.id) }
    })

    on.post('/auth/passkey/register', signedInRoute, async (tx, { user, host }, request) => {
      // The challenge is used up before anything is verified, so a failed registration costs it
      // too, and the browser must ask for new options.
      const challenge = await consumeChallenge(tx, request.token, user.id)
      const { registrationInfo } = await verifyRegistrationResponse({
        response: request.credential as unknown as RegistrationResponseJSON,
        expectedChallenge: challenge ?? '',
        ...findExpectedSite(environment, host),
      }).catch(toUnverifiedResult)
      // A missing challenge is refused here, whatever the library answered. A failed verification
      // arrives as an undefined `registrationInfo`.
      if (!challenge || !registrationInfo) return new Refusal('fingerprint_unconfirmed')
      const { id, publicKey, counter } = registrationInfo.credential
      // The browser stores this id. It needs the id to delete the key when the user switches the fingerprint off.
      return tx.one<{ id: string }>(sql`
          insert into fingerprint_key (user_id, kind, name, credential_id, public_key, counter)
          values (${user.id}, 'passkey', ${request.name}, ${id}, ${Buffer.from(publicKey).toString('base64url')}, ${counter})
          returning id`)
    })

    on.post('/auth/passkey/login-options', publicRoute, async (tx, { host }) => {
      const { expectedRPID: rpID } = findExpectedSite(environment, host)
      // No list of allowed credentials is given, because the visitor is still unknown. The browser
      // offers the passkeys that it has for this site.
      const options = await generateAuthenticationOptions({ rpID, userVerification: 'required' })
      return { options, token: await saveChallenge(tx, options.challenge, null) }
    })

    on.post('/auth/passkey/login', publicRoute, async (tx, visitor, { credential, token }) => {
      const challenge = await consumeChallenge(tx, token, null)
      // `for update` locks the key until the transaction ends. Without it, two sign-ins at the
      // same time could both be compared with the same old counter.
      const key = await tx.find<{ id: string; user_id: string; public_key: string; counter: number }>(sql`
          select id, user_id, public_key, counter from fingerprint_key where credential_id = ${credential.id} for update`)
      if (!challenge || !key) return new Refusal('fingerprint_unknown')
      // The library checks the signature, the challenge, the site and the counter. If 5 is stored,
      // a signature with 5 or less fails, and one with 6 passes and makes 6 the new stored value.
      // If both counters are 0, the passkey doesn't count, and the comparison is skipped.
      const { verified, authenticationInfo } = await verifyAuthenticationResponse({
        response: credential as unknown as AuthenticationResponseJSON,
        expectedChallenge: challenge,
        credential: {
          id: credential.id,
          publicKey: Buffer.from(key.public_key, 'base64url'),
          counter: key.counter,
        },
        ...findExpectedSite(environment, visitor.host),
      }).catch(toUnverifiedResult)
      if (!verified || !authenticationInfo) return new Refusal('fingerprint_unknown')
      await tx.run(sql`
          update fingerprint_key set counter = ${authenticationInfo.newCounter}, last_used_at = now() where id = ${key.id}`)
      return signIn(tx, key.user_id, 'passkey', visitor)
    })
  })

// The library throws an error if a passkey doesn't match. This result replaces the error.
const toUnverifiedResult = () => ({
  verified: false,
  registrationInfo: undefined,
  authenticationInfo: undefined,
})

/** The site that a passkey must belong to: `PUBLIC_URL` if it is set, otherwise the host of this request. */
function findExpectedSite({ PUBLIC_URL }: Environment, host: string) {
  const possibleUrls = PUBLIC_URL ? [PUBLIC_URL] : [`https://${host}`, `http://${host}`]
  // The host comes from the request and may not form a URL. This check turns that into a refusal
  // before `new URL` can throw its own error.
  if (!possibleUrls.every((url) => URL.canParse(url))) throw new Refusal('unreadable')
  const urls = possibleUrls.map((url) => new URL(url))
  return { expectedRPID: urls[0]?.hostname ?? '', expectedOrigin: urls.map((url) => url.origin) }
}

/** Saves the challenge that the browser has to sign. The browser sends the returned token back with the signature. */
async function saveChallenge(tx: Transaction, challenge: string, userId: string | null): Promise<string> {
  const token = createToken()
  // An abandoned challenge is never redeemed, so each new one first clears away the expired ones
  // of all users.
  await tx.run(sql`delete from passkey_challenge where expires_at < now()`)
  await tx.run(sql`
    insert into passkey_challenge (token_hash, challenge, user_id, expires_at)
    values (${hashToken(token)}, ${challenge}, ${userId}, now() + interval '5 minutes')`)
  return token
}

/**
 * Deletes a challenge and returns it, because it is valid only once. Afterwards, the caller must return a refusal instead of
 * throwing it: an error would roll back the deletion.
 */
async function consumeChallenge(
  tx: Transaction,
  token: string,
  userId: string | null,
): Promise<string | undefined> {
  // `is not distinct from` treats two nulls as equal. With `=`, a sign-in challenge, whose user is
  // null, would never be found. It also keeps a registration challenge from serving for a sign-in,
  // and the reverse. Because the deletion itself returns the row, only one of two simultaneous
  // requests with the same token gets the challenge.
  const deletedRow = await tx.find<{ challenge: string }>(sql`
    delete from passkey_challenge
    where token_hash = ${hashToken(token)} and user_id is not distinct from ${userId} and expires_at > now()
    returning challenge`)
  return deletedRow?.challenge
}
