import { z } from 'zod'
import { strictObject, timestamp } from './answers.ts'
import { id, optionalText, password, phone, pin, queryFlag, text } from './fields.ts'
import { CredentialEvent, Role } from './users/users.ts'

/** A business that uses Veltora: a customer of the provider. `id` and `name` are those of its first shop. */
export const CustomerShop = strictObject({
  id: z.string(),
  name: z.string(),
  city: z.string().nullable(),
  owner_name: z.string(),
  owner_phone: z.string(),
  branches: z.number(),
  users: z.number(),
  /** When the provider deleted the business. He can restore it. */
  deleted_at: timestamp.nullable(),
  deleted_reason: z.string().nullable(),
  modules: z.array(z.string()).nullable(),
  /** `false`: the business sells all kinds of goods. */
  modules_custom: z.boolean(),
})
export type CustomerShop = z.output<typeof CustomerShop>

/** A request for a new shop, sent from the website. */
export const ShopRequest = strictObject({
  id: z.string(),
  shop_name: z.string(),
  city: z.string().nullable(),
  name: z.string(),
  phone: z.string(),
  note: z.string().nullable(),
  created_at: timestamp,
})
export type ShopRequest = z.output<typeof ShopRequest>

/** A request from a user who forgot his password. */
export const PasswordRequest = strictObject({
  id: z.string(),
  name: z.string(),
  phone: z.string(),
  shop_name: z.string(),
  shop_id: z.string(),
  user_id: z.string(),
  role: Role,
  created_at: timestamp,
})
export type PasswordRequest = z.output<typeof PasswordRequest>

const UsageCounts = strictObject({
  online_now: z.number(),
  active_today: z.number(),
  active_7d: z.number(),
  cloud: z.number(),
  local: z.number(),
})
export type UsageCounts = z.output<typeof UsageCounts>

/** `local`: the server runs on the shop's own PC. */
const Deployment = z.enum(['cloud', 'local'])
export type Deployment = z.output<typeof Deployment>

export const UsageShop = strictObject({
  organisation_id: z.string(),
  shop_id: z.string(),
  name: z.string(),
  city: z.string().nullable(),
  deployment: Deployment,
  online: z.boolean(),
  last_used_at: timestamp.nullable(),
  install_version: z.string().nullable(),
})
export type UsageShop = z.output<typeof UsageShop>

const modules = z.array(text(40)).max(20).nullable()
const q = optionalText(200)
const OpenOnlyQuery = z.object({ open_only: queryFlag })
/** The user who gets a new password or PIN. Default: the shop's owner. */
const forUser = { user_id: id.nullish() }
const ChangedUser = strictObject({ phone: z.string() })

export const controlApi = {
  'GET /admin/shops': { query: z.object({ q, deleted: queryFlag }), answer: z.array(CustomerShop) },
  'POST /admin/shops': {
    body: z.object({
      shop_name: text(120, 2),
      owner_name: text(120, 2),
      city: optionalText(80),
      phone,
      password,
      locale: z.enum(['ur', 'en']),
      modules: modules.default(null),
      request_id: id.nullish(),
    }),
    answer: CustomerShop,
  },
  'PATCH /admin/shops/:id/modules': { body: z.object({ modules }), answer: CustomerShop },
  'POST /admin/shops/:id/branches': {
    body: z.object({ name: text(120, 2), city: optionalText(80) }),
    answer: CustomerShop,
  },
  'POST /admin/shops/:id/delete': {
    body: z.object({ confirm_name: z.string().max(500), reason: optionalText(200) }),
    answer: CustomerShop,
  },
  'POST /admin/shops/:id/restore': { answer: CustomerShop },

  'POST /admin/shops/:id/enter': {},
  'POST /admin/shops/:id/owner-password': { body: z.object({ password, ...forUser }), answer: ChangedUser },
  'POST /admin/shops/:id/owner-pin': { body: z.object({ pin, ...forUser }), answer: ChangedUser },
  'GET /admin/shops/:id/credential-history': { answer: z.array(CredentialEvent) },

  'GET /admin/shop-requests': { query: OpenOnlyQuery, answer: z.array(ShopRequest) },
  'POST /admin/shop-requests/:id/done': {},
  'GET /admin/password-requests': { query: OpenOnlyQuery, answer: z.array(PasswordRequest) },
  'POST /admin/password-requests/:id/done': {},

  'GET /admin/business/overview': { answer: strictObject({ counts: UsageCounts }) },
  'GET /admin/business/shops': {
    query: z.object({ q, deployment: Deployment.optional() }),
    answer: z.array(UsageShop),
  },
  'PATCH /admin/shops/:id/deployment': { body: z.object({ deployment: Deployment }) },
} as const
