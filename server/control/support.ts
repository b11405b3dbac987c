import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { defineRoutes, type RequestTo, type SignedIn } from '../core/http/requests.ts'
import { listCredentialEvents, setPassword, setPin } from '../users/credentials.ts'
import { hashCredential } from '../users/secrets.ts'
import { endProviderVisits } from '../users/sessions.ts'
import {
  changedByProvider,
  hashPassword,
  lockActiveCustomerForWrite,
  providerRoute,
  readBusinessId,
} from './customers.ts'

/** What the provider does while an owner calls him for help. Each step is logged in the owner's shop. */
export const support = defineRoutes((on) => {
  on.post('/admin/shops/:id/enter', providerRoute, enterShop)
  on.post(
    '/admin/shops/:id/owner-password',
    { ...providerRoute, prepare: hashPassword },
    (tx, asker, request, hash) => setPasswordOrPin(tx, asker, request, 'password', hash),
  )
  on.post('/admin/shops/:id/owner-pin', { ...providerRoute, prepare: hashPin }, (tx, asker, request, hash) =>
    setPasswordOrPin(tx, asker, request, 'pin', hash),
  )
  on.get('/admin/shops/:id/credential-history', providerRoute, async (tx, _, { id }) =>
    listCredentialEvents(tx, sql`app_user.business_id = ${await readBusinessId(tx, id)}`),
  )
})

function hashPin(_: unknown, __: SignedIn, { pin }: { pin: string }) {
  return hashCredential(pin)
}

const maxVisitHours = 12

/** Gives the provider an owner's rights in this shop, for twelve hours at most. */
async function enterShop(tx: Transaction, asker: SignedIn, { id }: RequestTo<'POST /admin/shops/:id/enter'>) {
  const { askerInShop, customer } = await lockActiveCustomerForWrite(tx, asker, id)
  await endProviderVisits(tx, sql`user_id = ${asker.user.id}`)
  await tx.run(sql`
    insert into shop_member (shop_id, user_id, visit_ends_at)
    values (${id}, ${asker.user.id}, now() + ${maxVisitHours} * interval '1 hour')`)
  await logActivity(tx, askerInShop, { action: 'provider_visit', entity: 'shop', ref: customer.name })
}

async function setPasswordOrPin(
  tx: Transaction,
  asker: SignedIn,
  { id, user_id }: Omit<RequestTo<'POST /admin/shops/:id/owner-pin'>, 'pin'>,
  kind: 'password' | 'pin',
  hash: string,
) {
  const { askerInShop, customer } = await lockActiveCustomerForWrite(tx, asker, id)
  const user = await tx.find<{ id: string; name: string; phone: string }>(sql`
    select id, name, phone from app_user
    where business_id = ${askerInShop.business} and not is_superuser
      and ${user_id ? sql`id = ${user_id}` : sql`phone = ${customer.owner_phone}`}`)
  if (!user) throw new Refusal('not_their_user', { name: customer.name })
  await (kind === 'pin' ? setPin : setPassword)(tx, user.id, hash, changedByProvider(asker))
  await logActivity(tx, askerInShop, { action: `provider_${kind}`, entity: 'user', ref: user.name })
  return { phone: user.phone }
}
