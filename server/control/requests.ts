import type { PasswordRequest, ShopRequest } from '../../contract/control.ts'
import type { ShopRequestForm } from '../../contract/site/site.ts'
import { emptySql, type Sql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { defineRoutes } from '../core/http/requests.ts'
import { hasProvider } from '../users/credentials.ts'
import { customerRowsSql, providerRoute } from './customers.ts'

/**
 * The requests that wait for the provider, oldest first: from people who want a shop, and from owners who forgot their password.
 */
export const requests = defineRoutes((on) => {
  on.get('/admin/shop-requests', providerRoute, (tx, _, { open_only }) =>
    tx.list<ShopRequest>(sql`
      select id, shop_name, city, name, phone, note, moment(created_at) as created_at from shop_request request
      where true ${onlyOpenSql(open_only)} order by request.created_at, id`),
  )
  on.get('/admin/password-requests', providerRoute, (tx, _, { open_only }) =>
    tx.list<PasswordRequest>(sql`
      select request.id, app_user.name, app_user.phone, shop.name as shop_name, shop.id as shop_id, user_id, app_user.role,
        moment(request.created_at) as created_at
      from ${customerRowsSql}
      join app_user on app_user.business_id = business.id
      join password_request request on request.user_id = app_user.id
      where routed_to = 'admin' and deleted_at is null ${onlyOpenSql(open_only)} order by request.created_at, request.id`),
  )
  on.post('/admin/shop-requests/:id/done', providerRoute, (tx, _, { id }) =>
    markDone(tx, sql`shop_request`, sql`id = ${id}`),
  )
  on.post('/admin/password-requests/:id/done', providerRoute, (tx, _, { id }) =>
    markDone(tx, sql`password_request`, sql`id = ${id} and routed_to = 'admin'`),
  )
})

const onlyOpenSql = (isOpenOnly: boolean) => (isOpenOnly ? sql`and done_at is null` : emptySql)

async function markDone(tx: Transaction, table: Sql, filter: Sql) {
  await tx.read(sql`update ${table} set done_at = coalesce(done_at, now()) where ${filter} returning id`)
}

/** Saves a request from the website. If the visitor repeats it, for example after a lost answer, it isn't saved twice. */
export async function saveShopRequest(
  tx: Transaction,
  { shop_name, city, name, phone, note }: ShopRequestForm,
) {
  if (!(await hasProvider(tx))) throw new Refusal('nobody_reads_requests')
  await tx.run(sql`
    insert into shop_request (shop_name, city, name, phone, note)
    select ${shop_name}, ${city}, ${name}, ${phone}, ${note}
    where not exists (
      select 1 from shop_request
      where done_at is null and (shop_name, city, name, phone, note) is not distinct from (${shop_name}, ${city}, ${name}, ${phone}, ${note})
    )`)
}
