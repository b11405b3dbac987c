import type { Me, MeUser, ShopBrief } from '../../contract/people.ts'
import { defaultSettings } from '../../contract/settings.ts'
import { type Transaction, sql } from '../core/database.ts'
import { signedIn, subject } from '../core/requests.ts'

export const me = subject((on) => {
  on.get('/me', { who: signedIn }, (tx, asker) => readMe(tx, asker.user.id))
})

/** The user's own record: who he is, where he works, what his business trades. */
export async function readMe(tx: Transaction, userId: string): Promise<Me> {
  const { trade_lines, ...user } = await tx.one<MeUser & { trade_lines: string[] | null }>(sql`
    select app_user.id, app_user.name, phone, role, pin_hash is not null as has_pin, is_superuser, trade_lines
    from app_user left join business on business.id = app_user.business_id
    where app_user.id = ${userId}`)
  const shops = await tx.list<ShopBrief>(sql`
    select shop.id, name, name_ur, city, coalesce(settings -> 'currency', ${JSON.stringify(defaultSettings.currency)}) as currency
    from shop join shop_member on shop_member.shop_id = shop.id
    where user_id = ${userId}
    order by shop.created_at, shop.id`)
  return { user, shops, ...(shops[0] && { active_shop_id: shops[0].id }), plan: { modules: trade_lines } }
}
