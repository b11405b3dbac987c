import type { UsageCounts } from '../../contract/control.ts'
import { startOfDay } from '../../contract/days.ts'
import { emptySql, listJsonChunks, sql, type Transaction } from '../core/database/database.ts'
import { JsonAnswer } from '../core/http/answers.ts'
import { defineRoutes, type RequestTo, type SignedIn } from '../core/http/requests.ts'
import { customerFilterSql, customerRowsSql, lockActiveCustomerForWrite, providerRoute } from './customers.ts'

/** Counts which customers use the product. Deleted customers are left out. */
export const usage = defineRoutes((on) => {
  on.get('/admin/business/overview', providerRoute, countUsage)
  on.get('/admin/business/shops', providerRoute, listUsage)
  on.patch('/admin/shops/:id/deployment', providerRoute, async (tx, asker, { id, deployment }) => {
    const { askerInShop } = await lockActiveCustomerForWrite(tx, asker, id)
    await tx.run(sql`update business set deployment = ${deployment} where id = ${askerInShop.business}`)
  })
})

// The last time that somebody in a customer's business used the program. Visits of the provider are ignored.
const lastUseJoin = sql`
  left join (
    select business_id, max((select max(last_seen_at) from sign_in where user_id = app_user.id)) as at
    from app_user group by business_id
  ) used on used.business_id = business.id`

const isInUseSql = (now: Date) => sql`
  coalesce(used.at > ${now}::timestamptz - case deployment when 'local' then interval '1 hour' else interval '10 minutes' end, false)`

async function countUsage(tx: Transaction, { at, day }: SignedIn) {
  const counts = await tx.one<UsageCounts>(sql`
    select count(*) filter (where ${isInUseSql(at)}) as online_now,
      count(*) filter (where used.at >= ${startOfDay(day)}) as active_today,
      count(*) filter (where used.at > ${at}::timestamptz - interval '7 days') as active_7d,
      count(*) filter (where deployment = 'cloud') as cloud,
      count(*) filter (where deployment = 'local') as local
    from business ${lastUseJoin} where deleted_at is null`)
  return { counts }
}

async function listUsage(
  tx: Transaction,
  { at }: SignedIn,
  { q, deployment }: RequestTo<'GET /admin/business/shops'>,
) {
  // The version is that of an installation on a shop's own PC, and none reports it yet.
  const shopsSql = sql`
    select business.id as organisation_id, shop.id as shop_id, shop.name, shop.city, deployment, ${isInUseSql(at)} as online,
      moment(used.at) as last_used_at, null as install_version
    from ${customerRowsSql} ${lastUseJoin}
    where deleted_at is null ${deployment ? sql`and deployment = ${deployment}` : emptySql} ${customerFilterSql(q)}
    order by used.at desc nulls last, shop.name, shop.id`
  return new JsonAnswer(await listJsonChunks(tx, shopsSql))
}
