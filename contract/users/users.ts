import { z } from 'zod'
import { strictObject, timestamp } from '../answers.ts'
export const Role = z.enum(['owner', 'manager', 'salesman', 'technician'])
export type Role = z.output<typeof Role>

export const AuthTokens = strictObject({
  access_token: z.string(),
  refresh_token: z.string(),
})
export type AuthTokens = z.output<typeof AuthTokens>

export const CurrencySettings = strictObject({
  symbol: z.string(),
  position: z.enum(['before', 'after']),
  decimals: z.literal([0, 2]),
})
export type CurrencySettings = z.output<typeof CurrencySettings>

export const ShopBrief = strictObject({
  id: z.string(),
  name: z.string(),
  name_ur: z.string().nullable(),
  city: z.string().nullable(),
  currency: CurrencySettings,
})
export type ShopBrief = z.output<typeof ShopBrief>

export const MeUser = strictObject({
  id: z.string(),
  name: z.string(),
  phone: z.string(),
  role: Role,
  has_pin: z.boolean(),
  is_superuser: z.boolean(),
})
export type MeUser = z.output<typeof MeUser>

/** The signed-in user, his shops, and what they trade. */
export const Me = strictObject({
  user: MeUser,
  shops: z.array(ShopBrief),
  active_shop_id: z.string().optional(),
  /**
   * What the shop sells. The list contains `laptops` and `accessories` if it sells them, and `no_mobiles` if it sells no phones.
   * `null`: everything.
   */
  plan: strictObject({ modules: z.array(z.string()).nullable() }),
})
export type Me = z.output<typeof Me>

export const SignInAnswer = strictObject({
  tokens: AuthTokens,
  me: Me,
})
export type SignInAnswer = z.output<typeof SignInAnswer>

/** Tells who changed a password or PIN, and when. It never contains the password or PIN. */
export const CredentialEvent = strictObject({
  id: z.string(),
  kind: z.enum(['password', 'pin']),
  action: z.enum(['set', 'changed', 'removed', 'reset']),
  user_name: z.string(),
  role: Role,
  /** `code`: the user himself, after he got a one-time code. */
  by_kind: z.enum(['self', 'owner', 'super_admin', 'code']),
  by_name: z.string().nullable(),
  at: timestamp,
  user_agent: z.string(),
})
export type CredentialEvent = z.output<typeof CredentialEvent>

/** A key for signing in by fingerprint: `device` in the Android app, `passkey` in a browser. */
export const FingerprintKey = strictObject({
  id: z.string(),
  name: z.string(),
  kind: z.enum(['device', 'passkey']),
  created_at: timestamp,
  last_used_at: timestamp.nullable(),
})
export type FingerprintKey = z.output<typeof FingerprintKey>

/** The user's own keys, and whether his shop allows fingerprints. */
export const FingerprintStatus = strictObject({
  allowed: z.boolean(),
  keys: z.array(FingerprintKey),
})
export type FingerprintStatus = z.output<typeof FingerprintStatus>

export const usersApi = {
  'GET /me': { answer: Me },
  'GET /credentials/history': { answer: z.array(CredentialEvent) },
} as const
