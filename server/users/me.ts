import { defaultSettings } from '../../contract/settings/settings.ts'
import type { Me, MeUser, ShopBrief } from '../../contract/users/users.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { defineRoutes, signedIn } from '../core/http/requests.ts'

export const me = defineRoutes((on) => {
  on.get('/me', { who: signedIn }, (tx, asker) => readMe(tx, asker.user.id, asker.shop))
})

/** SQL for whether a user may still work in a shop (`shop_member`). Only the provider's access ends by itself. */
export const isAccessValidSql = sql`(visit_ends_at is null or visit_ends_at > now())`

/** The user's own data: who he is, the shops in which he works, and what they trade. */
export async function readMe(tx: Transaction, userId: string, activeShop?: string): Promise<Me> {
  const user = await tx.one<MeUser>(sql`
    select id, name, phone, role, pin_hash is not null as has_pin, is_superuser from app_user where id = ${userId}`)
  const shops = await tx.list<ShopBrief & { modules: string[] | null }>(sql`
    select shop.id, name, name_ur, city, modules,
      coalesce(settings -> 'currency', ${JSON.stringify(defaultSettings.currency)}) as currency
    from shop
    join shop_member on shop_member.shop_id = shop.id
    join business on business.id = shop.business_id and deleted_at is null
    where user_id = ${userId} and ${isAccessValidSql}
    order by shop.created_at, shop.id`)
  const activeShopRow = shops.find((shop) => shop.id === activeShop) ?? shops[0]
  return {
    user,
    shops: shops.map(({ modules, ...shop }) => shop),
    ...(activeShopRow && { active_shop_id: activeShopRow.id }),
    plan: { modules: activeShopRow?.modules ?? null },
  }
}
