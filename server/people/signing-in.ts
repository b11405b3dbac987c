import { PasswordLogin, PinLogin, RefreshRequest, SignupRequest } from '../../contract/signing-in.ts'
import { sql } from '../core/database.ts'
import { Refusal } from '../core/refusal.ts'
import { anyone, subject } from '../core/requests.ts'
import type { Settings } from '../core/settings.ts'
import { countAttempt } from './attempts.ts'
import { openBusiness } from './businesses.ts'
import { noteCredential } from './credentials.ts'
import { takeProof } from './one-time-codes.ts'
import { proveUser } from './proof.ts'
import { hashSecret, hashToken } from './secrets.ts'
import { refresh, signIn } from './sign-ins.ts'

// Hashing takes long on purpose, so these rules open their own transactions. There is no shop yet to note them in.
const door = { who: anyone, quiet: true, ownTransactions: true } as const

export const signingIn = (settings: Settings) =>
  subject((on) => {
    on.post(
      '/auth/login',
      { ...door, body: PasswordLogin },
      async (database, visitor, { phone, password }) => {
        const user = await proveUser(database, visitor.device, phone, 'password', password)
        return database.transaction((tx) => signIn(tx, user, 'password', visitor))
      },
    )

    on.post('/auth/pin-login', { ...door, body: PinLogin }, async (database, visitor, { phone, pin }) => {
      const user = await proveUser(database, visitor.device, phone, 'pin', pin)
      return database.transaction((tx) => signIn(tx, user, 'pin', visitor))
    })

    on.post('/auth/signup', { ...door, body: SignupRequest }, async (database, visitor, request) => {
      if (!settings.OPEN_SIGNUP) throw new Refusal('signup_closed')
      const { phone, otp_token } = request
      const confirms = Boolean(settings.MESSAGE_GATEWAY_URL)
      if (confirms && !otp_token) throw new Refusal('otp_required')
      await countAttempt(database, [
        { of: `signup of ${phone}`, free: 10, hours: 24 },
        { of: `signups from ${visitor.device.ip}`, free: 10, hours: 24 },
      ])
      const password_hash = await hashSecret(request.password)
      return database.transaction(async (tx) => {
        if (confirms) await takeProof(tx, phone, 'signup', otp_token ?? '')
        const { user } = await openBusiness(tx, { ...request, password_hash })
        await noteCredential(tx, user, 'password', 'set', { by: 'self', agent: visitor.device.agent })
        return signIn(tx, user, 'signup', visitor)
      })
    })

    on.post('/auth/refresh', { who: anyone, quiet: true, body: RefreshRequest }, (tx, _, { refresh_token }) =>
      refresh(tx, refresh_token),
    )

    on.post('/auth/logout', { who: anyone, quiet: true }, async (tx, { token }) => {
      // An access token that ran out meanwhile still says whose sign-in it is.
      await tx.run(sql`
        update sign_in set ended_at = now(), end_reason = 'user'
        where ended_at is null and id = (
          select sign_in_id from sign_in_token where hash = ${hashToken(token ?? '')} and kind = 'access'
        )`)
    })
  })
