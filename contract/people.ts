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
