import { z } from 'zod'
import { id, optionalText, password, phone, pin, text } from './fields.ts'

/** What the sign-in screens and a user's own sign-in settings send. */

// An old password may be anything: it is compared, not judged.
const known = z.string().min(1).max(200)
const token = z.string().min(1).max(200)
const purpose = z.enum(['signup', 'reset'])

export const PasswordLogin = z.object({ phone, password: known })
export const PinLogin = z.object({ phone, pin })
export const RefreshRequest = z.object({ refresh_token: token })

export const SignupRequest = z.object({
  shop_name: text(120, 2),
  owner_name: text(120, 2),
  city: optionalText(80),
  phone,
  password,
  locale: z.enum(['en', 'ur']),
  /** Proves the number, where the server asks for that. */
  otp_token: token.nullish(),
})
export type SignupRequest = z.input<typeof SignupRequest>

export const CodeRequest = z.object({ phone, purpose, lang: z.enum(['en', 'ur']) })
export const CodeCheck = z.object({ phone, purpose, code: z.string().trim().min(4).max(6) })
export const PasswordReset = z.object({ phone, otp_token: token, password })
export const ForgottenPassword = z.object({ phone })

export const PinChange = z.object({ password: known, pin })
export const PasswordChange = z.object({ current_password: known, new_password: password })

export const DeviceKeyRequest = z.object({ name: text(80) })
export const DeviceKeyLogin = z.object({ key_id: id, secret: token })
/** `credential` is what the browser's own ceremony gives, in its JSON form. */
const credential = z.looseObject({ id: z.string().min(1).max(2000), response: z.looseObject({}) })
export const PasskeyRegistration = z.object({ credential, token, name: text(80) })
export const PasskeyLogin = z.object({ credential, token })

export const LinkRequest = z.object({ path: z.string().startsWith('/api/v1/').max(8000) })
