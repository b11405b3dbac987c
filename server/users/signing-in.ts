import { sql } from '../core/database/database.ts'
import type { Environment } from '../core/environment.ts'
import { Refusal } from '../core/http/refusal.ts'
import { anonymous, defineRoutes } from '../core/http/requests.ts'
import { countOrRefuseAttempt } from './attempts.ts'
import { createBusiness } from './businesses.ts'
import { logCredentialChange } from './credentials.ts'
import { consumeConfirmation } from './one-time-codes.ts'
import { hashCredential, hashToken } from './secrets.ts'
import { refreshTokens, signIn } from './sessions.ts'
import { readVerifiedUserId, verifyUser } from './verify-user.ts'

// These routes open their own transactions, so that none stays open during the slow hashing of passwords. They write no activity
// entry (`unlogged`), because no shop is known yet.
const publicRoute = { who: anonymous, unlogged: true, ownTransactions: true } as const

export const signingIn = (environment: Environment) =>
  defineRoutes((on) => {
    on.post('/auth/login', publicRoute, async (database, visitor, { phone, password }) => {
      const verifiedCredential = await verifyUser(database, visitor.browser, phone, 'password', password)
      return database.transaction(async (tx) =>
        signIn(tx, await readVerifiedUserId(tx, verifiedCredential), 'password', visitor),
      )
    })

    on.post('/auth/pin-login', publicRoute, async (database, visitor, { phone, pin }) => {
      const verifiedCredential = await verifyUser(database, visitor.browser, phone, 'pin', pin)
      return database.transaction(async (tx) =>
        signIn(tx, await readVerifiedUserId(tx, verifiedCredential), 'pin', visitor),
      )
    })

    on.post('/auth/signup', publicRoute, async (database, visitor, request) => {
      if (!environment.OPEN_SIGNUP) throw new Refusal('signup_closed')
      const { phone, otp_token } = request
      const needsConfirmation = Boolean(environment.MESSAGE_GATEWAY_URL)
      if (needsConfirmation && !otp_token) throw new Refusal('otp_required')
      await countOrRefuseAttempt(database, [
        { key: `signup of ${phone}`, freeAttempts: 10, hours: 24 },
        { key: `signups from ${visitor.browser.ip}`, freeAttempts: 10, hours: 24 },
      ])
      const password_hash = await hashCredential(request.password)
      return database.transaction(async (tx) => {
        if (needsConfirmation) await consumeConfirmation(tx, phone, 'signup', otp_token ?? '')
        const { user } = await createBusiness(tx, { ...request, password_hash })
        await logCredentialChange(tx, user, 'password', 'set', {
          authorKind: 'self',
          agent: visitor.browser.agent,
        })
        return signIn(tx, user, 'signup', visitor)
      })
    })

    on.post('/auth/refresh', { who: anonymous, unlogged: true }, (tx, visitor, { refresh_token }) =>
      refreshTokens(tx, visitor, refresh_token),
    )

    on.post('/auth/logout', { who: anonymous, unlogged: true, endsSession: true }, async (tx, { token }) => {
      // An expired access token can also sign out.
      await tx.run(sql`
        update sign_in set ended_at = now(), end_reason = 'user'
        where ended_at is null and id = (
          select sign_in_id from sign_in_token where hash = ${hashToken(token ?? '')} and kind = 'access'
        )`)
    })
  })
