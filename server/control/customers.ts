/*
 * Lets the provider list, create, change, delete and restore the customers of this program. A
 * customer is a business with one or more shops, and a route can name him by the id of any of
 * them. Each change of an existing customer first locks his business and reads his current row,
 * then writes, adds an activity entry in the shop, and returns the row read anew. Deleting only
 * marks the business and ends its sign-ins, which is why restoring can bring everything else back.
 */
import type { CustomerShop } from '../../contract/control.ts'
import { isSameName } from '../../contract/words/names.ts'
import { logActivity } from '../core/activity.ts'
import {
  type Database,
  emptySql,
  listJsonChunks,
  type Sql,
  sql,
  type Transaction,
} from '../core/database/database.ts'
import { JsonAnswer } from '../core/http/answers.ts'
import { lockBusinessForWrite } from '../core/http/gate.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, provider, type RequestTo, type SignedIn } from '../core/http/requests.ts'
import { readShopSettings, readShopTradeLines } from '../core/shop-settings.ts'
import { createBusiness, createShop } from '../users/businesses.ts'
import { logCredentialChange } from '../users/credentials.ts'
import { hashCredential } from '../users/secrets.ts'
import { endSignIns } from '../users/sessions.ts'

/**
 * The provider has no shop of his own, so these routes write their activity entries in the customer's shop. With `unlogged`, the
 * gate doesn't require an entry for the provider himself.
 */
export const providerRoute = { who: provider, unlogged: true } as const

/**
 * Runs as the `prepare` step of a route, with the database instead of a transaction. The handler
 * receives the hash as its last argument, as `createCustomer` does with `password_hash`.
 */
export const hashPassword = (_: Database, __: SignedIn, { password }: { password: string }) =>
  hashCredential(password)

/** The businesses that use this program. The provider lists, creates, deletes and restores them. */
export const customers = defineRoutes((on) => {
  on.get('/admin/shops', providerRoute, listCustomers)
  on.post('/admin/shops', { ...providerRoute, prepare: hashPassword }, createCustomer)
  on.patch('/admin/shops/:id/modules', providerRoute, setTradeLines)
  on.post('/admin/shops/:id/branches', providerRoute, addBranch)
  on.post('/admin/shops/:id/delete', providerRoute, deleteCustomer)
  on.post('/admin/shops/:id/restore', providerRoute, restoreCustomer)
})

/** SQL for one row per customer: his `business`, its first `shop` and its `owner`. */
export const customerRowsSql = sql`
  business
  join lateral (
    select id, name, city from shop where business_id = business.id order by created_at, id limit 1
  ) shop on true
  join lateral (
    select id, name, phone from app_user where business_id = business.id and role = 'owner' order by created_at limit 1
  ) owner on true`

/** Finds a customer by the name or city of any of his shops, or by the owner's name or phone number. */
export function customerFilterSql(q: string | null): Sql {
  // The result begins with `and`, so it must follow a condition in the query. Without a search
  // text nothing is added.
  if (!q) return emptySql
  const text = q.toLowerCase()
  // Remove the country code: +92 300 1234567 is stored as 03001234567.
  const digits = /^[\d\s()+-]+$/.test(q) && q.replace(/\D/g, '').replace(/^(00)?92(?=3)/, '')
  // '0092 300 1234567' becomes 3001234567, which is found within 03001234567. A text with letters
  // is compared with the phone number unchanged. So is a text such as '+', which leaves no digits:
  // `strpos` finds an empty text everywhere, and every owner would match.
  return sql`and business.id in (
    select business_id from shop where strpos(lower(name), ${text}) > 0 or strpos(lower(city), ${text}) > 0
    union all
    select business_id from app_user
    where role = 'owner' and (strpos(lower(name), ${text}) > 0 or strpos(phone, ${digits || q}) > 0)
  )`
}

/**
 * Within the two counts, `shop` and `app_user` are the whole tables, not the single rows joined
 * below, so all branches and users are counted. A null in `modules` means that the customer has no
 * selection of his own, while an empty list is a selection.
 */
const selectCustomersSql = sql`
  select shop.id, shop.name, shop.city, owner.name as owner_name, owner.phone as owner_phone,
    (select count(*) from shop where business_id = business.id) as branches,
    (select count(*) from app_user where business_id = business.id) as users,
    moment(deleted_at) as deleted_at, deleted_reason, modules, modules is not null as modules_custom
  from ${customerRowsSql}`

async function listCustomers(tx: Transaction, _: SignedIn, { q, deleted }: RequestTo<'GET /admin/shops'>) {
  const deletionStateSql = deleted ? sql`deleted_at is not null` : sql`deleted_at is null`
  // The id decides the order of customers that were created at the same moment.
  return new JsonAnswer(
    await listJsonChunks(
      tx,
      sql`${selectCustomersSql} where ${deletionStateSql} ${customerFilterSql(q)} order by business.created_at desc, business.id`,
    ),
  )
}

const readCustomer = (tx: Transaction, business: string) =>
  tx.one<CustomerShop>(sql`${selectCustomersSql} where business.id = ${business}`)

/**
 * Any branch leads to the same business, not just the first shop. An id that belongs to no shop is
 * refused here, before anything is locked or written.
 */
export async function readBusinessId(tx: Transaction, shop: string): Promise<string> {
  const row = await tx.find<{ business_id: string }>(sql`select business_id from shop where id = ${shop}`)
  if (!row) throw new Refusal('unknown_customer')
  return row.business_id
}

/**
 * Locks the customer's business until the transaction ends. `askerInShop`: the provider as if he worked in this shop, for functions
 * that need an asker.
 */
async function lockCustomerForWrite(tx: Transaction, asker: SignedIn, shop: string) {
  // Only the business's id is read before the lock. The customer is read after it, so his
  // `deleted_at` can't be changed by another request that takes the same lock until this
  // transaction ends. `askerInShop` keeps the shop named in the request, so activity is logged in
  // that branch.
  const business = await readBusinessId(tx, shop)
  await lockBusinessForWrite(tx, business)
  const askerInShop: Asker = { ...asker, shop, business, tradeLines: await readShopTradeLines(tx, shop) }
  return { askerInShop, customer: await readCustomer(tx, business) }
}

/** Like `lockCustomerForWrite`, but refuses a deleted customer. */
export async function lockActiveCustomerForWrite(tx: Transaction, asker: SignedIn, shop: string) {
  const lockedCustomer = await lockCustomerForWrite(tx, asker, shop)
  // The check must follow the lock: otherwise the customer could be deleted between the check and
  // the write.
  if (lockedCustomer.customer.deleted_at)
    throw new Refusal('customer_in_bin', { name: lockedCustomer.customer.name })
  return lockedCustomer
}

async function createCustomer(
  tx: Transaction,
  asker: SignedIn,
  request: RequestTo<'POST /admin/shops'>,
  password_hash: string,
) {
  // The phone number is compared with the users of all businesses, whatever their role, because
  // people sign in with it.
  if (await tx.find(sql`select 1 as taken from app_user where phone = ${request.phone}`))
    throw new Refusal('staff_phone_taken')
  const { shop, user } = await createBusiness(tx, { ...request, password_hash })
  // The business must exist before it can be locked, so here the lock follows the creation.
  const { askerInShop } = await lockActiveCustomerForWrite(tx, asker, shop)
  await saveTradeLines(tx, askerInShop.business, request.modules)
  // The first password is recorded as set by the provider, so the customer's credential history
  // begins with it. Without a `request_id`, the update below changes nothing, because no id equals
  // null.
  await logCredentialChange(tx, user, 'password', 'set', changedByProvider(asker))
  // If the customer had asked for a shop on the website, save with his request which shop he got.
  await tx.run(sql`update shop_request set opened_shop_id = ${shop} where id = ${request.request_id ?? null}`)
  await logActivity(tx, askerInShop, { action: 'create', entity: 'shop', ref: request.shop_name })
  return readCustomer(tx, askerInShop.business)
}

export const changedByProvider = ({ user, browser }: SignedIn) =>
  ({ authorKind: 'super_admin', authorId: user.id, agent: browser.agent }) as const

/**
 * Null removes the customer's own selection. An empty list is saved as it is and leaves him
 * without trade lines.
 */
const saveTradeLines = (tx: Transaction, business: string, modules: string[] | null) =>
  tx.run(sql`update business set modules = ${modules} where id = ${business}`)

async function setTradeLines(
  tx: Transaction,
  asker: SignedIn,
  { id, modules }: RequestTo<'PATCH /admin/shops/:id/modules'>,
) {
  const { askerInShop, customer } = await lockActiveCustomerForWrite(tx, asker, id)
  await saveTradeLines(tx, askerInShop.business, modules)
  await logActivity(tx, askerInShop, { action: 'update', entity: 'shop', ref: customer.name })
  return readCustomer(tx, askerInShop.business)
}

/**
 * Adds a shop to the customer's business. The lock comes before the search for an existing branch,
 * so that two requests for the same customer run one after the other. Names are compared without
 * regard to capitals, but spaces count. Two branches without a city count as having the same city,
 * because `is not distinct from` treats two nulls as equal.
 */
async function addBranch(
  tx: Transaction,
  asker: SignedIn,
  { id, name, city }: RequestTo<'POST /admin/shops/:id/branches'>,
) {
  const { askerInShop } = await lockActiveCustomerForWrite(tx, asker, id)
  // Refuse a second branch with the same name and city: the provider may have repeated his request after a lost answer.
  const existingBranch = await tx.find(sql`
    select id from shop
    where business_id = ${askerInShop.business} and lower(name) = lower(${name}) and city is not distinct from ${city}`)
  if (existingBranch) throw new Refusal('name_taken', { name })
  // The new branch starts with the language of the shop named in the request.
  const { default_locale: locale } = await readShopSettings(tx, id)
  const branch = await createShop(tx, askerInShop.business, { shop_name: name, city, locale })
  // Only the owner becomes a member of the new branch. Other staff of the business aren't added.
  await tx.run(sql`
    insert into shop_member (shop_id, user_id)
    select ${branch}, id from app_user where business_id = ${askerInShop.business} and role = 'owner'`)
  await logActivity(tx, askerInShop, { action: 'create', entity: 'shop', ref: name })
  return readCustomer(tx, askerInShop.business)
}

async function deleteCustomer(
  tx: Transaction,
  asker: SignedIn,
  { id, confirm_name, reason }: RequestTo<'POST /admin/shops/:id/delete'>,
) {
  const { askerInShop, customer } = await lockActiveCustomerForWrite(tx, asker, id)
  // The typed name is compared with that of the customer's first shop, even if the request names
  // another branch. '  madina MOBILES' is accepted for 'Madina  Mobiles', but 'Madina Mobile' is
  // not.
  if (!isSameName(confirm_name, customer.name)) throw new Refusal('other_shop_name', { name: customer.name })
  await tx.run(
    sql`update business set deleted_at = now(), deleted_reason = ${reason} where id = ${askerInShop.business}`,
  )
  // The condition covers the users of all branches, because the whole business is closed and not
  // one shop.
  await endSignIns(tx, sql`business_id = ${askerInShop.business}`, 'closed')
  await logActivity(tx, askerInShop, { action: 'delete', entity: 'shop', ref: customer.name })
  return readCustomer(tx, askerInShop.business)
}

async function restoreCustomer(
  tx: Transaction,
  asker: SignedIn,
  { id }: RequestTo<'POST /admin/shops/:id/restore'>,
) {
  // `lockActiveCustomerForWrite` can't be used here, because it refuses exactly the customers that
  // need restoring.
  const { askerInShop, customer } = await lockCustomerForWrite(tx, asker, id)
  // A repeated request returns the customer as he is and adds no second entry to the log.
  if (!customer.deleted_at) return customer
  await tx.run(
    sql`update business set deleted_at = null, deleted_reason = null where id = ${askerInShop.business}`,
  )
  await logActivity(tx, askerInShop, { action: 'restore', entity: 'shop', ref: customer.name })
  // `customer` was read before the update and still has the old `deleted_at`, so the row is read
  // again.
  return readCustomer(tx, askerInShop.business)
}
