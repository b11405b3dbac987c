/** Who works in a shop, and what a signed-in user's record tells the client. */
export type Role = 'owner' | 'manager' | 'salesman' | 'technician'

export interface Tokens {
  access_token: string
  refresh_token: string
}

export interface CurrencySettings {
  symbol: string
  position: 'before' | 'after'
  decimals: 0 | 2
}

export interface ShopBrief {
  id: string
  name: string
  name_ur: string | null
  city: string | null
  currency: CurrencySettings
}

export interface MeUser {
  id: string
  name: string
  phone: string
  role: Role
  has_pin: boolean
  is_superuser: boolean
}

/** The signed-in user's record. */
export interface Me {
  user: MeUser
  shops: ShopBrief[]
  active_shop_id?: string
  /** `modules` names the lines the shop trades: laptops, accessories, no_mobiles. Null: all of them. */
  plan: { modules: string[] | null }
}

/** What every way of signing in answers. */
export interface SignInAnswer {
  tokens: Tokens
  me: Me
}

/** That a password or PIN was set or changed, and by whom. Never the value. */
export interface CredentialEvent {
  id: string
  kind: 'password' | 'pin'
  action: 'set' | 'changed' | 'removed' | 'reset'
  user_name: string
  role: Role
  /** `code`: the user himself, after a one-time code. */
  by_kind: 'self' | 'owner' | 'super_admin' | 'code'
  by_name: string | null
  at: string
  user_agent: string
}

/** A key that signs its user in by touch: `device` in the Android app, `passkey` in a browser. */
export interface FingerprintKey {
  id: string
  name: string
  kind: 'device' | 'passkey'
  created_at: string
  last_used_at: string | null
}

/** The user's own keys, and whether his shop lets him use them. */
export interface FingerprintStatus {
  allowed: boolean
  keys: FingerprintKey[]
}
