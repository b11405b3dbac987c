import type {
  PublicKeyCredentialCreationOptionsJSON,
  PublicKeyCredentialRequestOptionsJSON,
} from '@simplewebauthn/browser'
import { z } from 'zod'
import { strictObject } from '../answers.ts'
import { id, optionalText, password, phone, pin, text } from '../fields.ts'
import { AuthTokens, FingerprintStatus, SignInAnswer } from './users.ts'

// Accept any text as an old password: it is only compared with the saved one.
const oldPassword = z.string().min(1).max(200)
const token = z.string().min(1).max(200)
const purpose = z.enum(['signup', 'reset'])

const PasswordLogin = z.object({ phone, password: oldPassword })
const PinLogin = z.object({ phone, pin })
const RefreshRequest = z.object({ refresh_token: token })

export const SignupRequest = z.object({
  shop_name: text(120, 2),
  owner_name: text(120, 2),
  city: optionalText(80),
  phone,
  password,
  locale: z.enum(['en', 'ur']),
  /** Proves that the phone number belongs to the user. Some servers don't ask for it. */
  otp_token: token.nullish(),
})
export type SignupRequest = z.input<typeof SignupRequest>

const CodeRequest = z.object({ phone, purpose, lang: z.enum(['en', 'ur']) })
/** `none`: this server can't send codes. `unknown`: no account has this number. `registered`: an account already has it. */
const CodeDelivery = strictObject({ delivery: z.enum(['sent', 'none', 'unknown', 'registered']) })
export type CodeDelivery = z.output<typeof CodeDelivery>
const CodeCheck = z.object({ phone, purpose, code: z.string().trim().min(4).max(6) })
const PasswordReset = z.object({ phone, otp_token: token, password })
const ForgottenPassword = z.object({ phone })
/** Who was asked to set a new password: the provider or the shop's owner. `none`: no user has this number. */
const PasswordRequest = strictObject({ to: z.enum(['admin', 'owner', 'none']) })
export type PasswordRequest = z.output<typeof PasswordRequest>

const PinChange = z.object({ password: oldPassword, pin })
const PasswordChange = z.object({ current_password: oldPassword, new_password: password })

const DeviceKeyRequest = z.object({ name: text(80) })
const DeviceKeyLogin = z.object({ key_id: id, secret: token })
/** The result of the browser's WebAuthn call, as JSON. */
const credential: z.ZodType<{ id: string }, { id: string }> = z.looseObject({
  id: z.string().min(1).max(2000),
  response: z.looseObject({}),
})
const PasskeyRegistration = z.object({ credential, token, name: text(80) })
const PasskeyLogin = z.object({ credential, token })

// The path may be very long: for the stickers of 500 phones, it contains all of their ids.
const LinkRequest = z.object({ path: z.string().startsWith('/api/v1/').max(24_000) })

/** The options for the browser's WebAuthn call. `token` is sent back with the result. */
const webAuthnOptions = <Options>() => strictObject({ options: z.custom<Options>(), token: z.string() })

export const signingInApi = {
  'POST /auth/login': { body: PasswordLogin, answer: SignInAnswer },
  'POST /auth/pin-login': { body: PinLogin, answer: SignInAnswer },
  'POST /auth/signup': { body: SignupRequest, answer: SignInAnswer },
  'POST /auth/refresh': { body: RefreshRequest, answer: AuthTokens },
  'POST /auth/logout': {},
  'POST /auth/link': { body: LinkRequest, answer: strictObject({ url: z.string() }) },

  'POST /auth/otp/send': {
    body: CodeRequest,
    answer: CodeDelivery,
  },
  'POST /auth/otp/verify': { body: CodeCheck, answer: strictObject({ otp_token: z.string() }) },
  'POST /auth/reset-password': { body: PasswordReset, answer: SignInAnswer },
  'POST /auth/forgot': {
    body: ForgottenPassword,
    answer: PasswordRequest,
  },
  'PUT /me/pin': { body: PinChange },
  'PUT /me/password': { body: PasswordChange },

  'GET /auth/fingerprint': { answer: FingerprintStatus },
  'DELETE /auth/fingerprint/keys/:id': {},
  'POST /auth/fingerprint/device': {
    body: DeviceKeyRequest,
    answer: strictObject({ key_id: z.string(), secret: z.string() }),
  },
  'POST /auth/fingerprint/device-login': { body: DeviceKeyLogin, answer: SignInAnswer },
  'POST /auth/passkey/register-options': {
    answer: webAuthnOptions<PublicKeyCredentialCreationOptionsJSON>(),
  },
  'POST /auth/passkey/register': { body: PasskeyRegistration, answer: strictObject({ id: z.string() }) },
  'POST /auth/passkey/login-options': { answer: webAuthnOptions<PublicKeyCredentialRequestOptionsJSON>() },
  'POST /auth/passkey/login': { body: PasskeyLogin, answer: SignInAnswer },
} as const
