import { shopDay } from '../../contract/days.ts'
import { createFirstAccounts } from '../books/cash-accounts.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker } from '../core/http/requests.ts'

interface NewBusiness {
  shop_name: string
  owner_name: string
  city: string | null
  phone: string
  password_hash: string
  locale: 'en' | 'ur'
}

/** Creates a business with its first shop and its owner. */
export async function createBusiness(
  tx: Transaction,
  newBusiness: NewBusiness,
): Promise<{ shop: string; user: string }> {
  if (await tx.find(sql`select 1 as taken from app_user where phone = ${newBusiness.phone}`))
    throw new Refusal('phone_taken')
  const business = await tx.one<{ id: string }>(sql`insert into business default values returning id`)
  const user = await tx.one<{ id: string }>(sql`
    insert into app_user (business_id, name, phone, role, password_hash)
    values (${business.id}, ${newBusiness.owner_name}, ${newBusiness.phone}, 'owner', ${newBusiness.password_hash}) returning id`)
  const shop = await createShop(tx, business.id, newBusiness)
  await tx.run(sql`insert into shop_member (shop_id, user_id) values (${shop}, ${user.id})`)
  return { shop, user: user.id }
}

/** Creates a shop with its first money accounts: the first shop of a business, or a further branch. */
export async function createShop(
  tx: Transaction,
  business: string,
  newShop: { shop_name: string; city: string | null; locale: 'en' | 'ur' },
): Promise<string> {
  // Until the owner enters another number, the shop's papers show the number with which he signs in.
  const { phone } = await tx.one<{ phone: string }>(sql`
    select phone from app_user where business_id = ${business} and role = 'owner' order by created_at limit 1`)
  const settings = JSON.stringify({ default_locale: newShop.locale, phone })
  const shop = await tx.one<{ id: string }>(sql`
    insert into shop (business_id, name, city, settings)
    values (${business}, ${newShop.shop_name}, ${newShop.city}, ${settings}) returning id`)
  await createFirstAccounts(tx, shop.id, shopDay(new Date()))
  return shop.id
}

/** All shops of the user's business. */
export const listShopIds = async (tx: Transaction, { business }: Asker) =>
  (await tx.list<{ id: string }>(sql`select id from shop where business_id = ${business}`)).map(
    ({ id }) => id,
  )
