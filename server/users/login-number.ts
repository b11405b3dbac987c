import { logActivity } from '../core/activity.ts'
import { rawSql, sql, type Transaction } from '../core/database/database.ts'
import { lockBusinessForWrite } from '../core/http/gate.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { SignedIn } from '../core/http/requests.ts'
import { endSignIns } from './sessions.ts'
import { deleteWrongAttempts } from './verify-user.ts'

/**
 * Changes the phone number with which an owner signs in. No screen may offer this, because whoever receives codes at the number
 * can open the shop.
 *
 * The owner is signed out everywhere, but his password and PIN stay.
 */
export async function changeOwnerSignInNumber(tx: Transaction, previousNumber: string, newNumber: string) {
  const owner = await tx.find<SignedIn['user'] & { business: string }>(sql`
    select id, name, phone, role, is_superuser, business_id as business from app_user
    where phone = ${previousNumber} and role = 'owner' and not is_superuser`)
  if (!owner) throw new Refusal('no_such_owner', { phone: previousNumber })
  if (await tx.find(sql`select 1 as taken from app_user where phone = ${newNumber}`))
    throw new Refusal('staff_phone_taken')
  await lockBusinessForWrite(tx, owner.business)
  await deleteWrongAttempts(tx, owner.id)
  await tx.run(sql`delete from one_time_code where phone in (${previousNumber}, ${newNumber})`)
  await tx.run(sql`update app_user set phone = ${newNumber} where id = ${owner.id}`)
  await endSignIns(tx, sql`id = ${owner.id}`, 'number')
  const shops = await tx.list<{ id: string }>(sql`select id from shop where business_id = ${owner.business}`)
  for (const shop of shops)
    await logActivity(
      tx,
      { shop: shop.id, user: owner },
      { action: 'new_number', entity: 'user', ref: `${owner.name} · ${previousNumber} → ${newNumber}` },
    )
  return owner
}

const settingsContainSql = (number: string) =>
  sql`to_jsonb(${number}::text) in (select value from jsonb_each(settings || notification_settings))`

/** Lists the owner's shops that use this number, for messages to him or on printed papers. */
export const listShopsWithNumber = (tx: Transaction, number: string) =>
  tx.list<{ name: string }>(sql`
    select shop.name from shop join app_user owner on owner.business_id = shop.business_id
    where owner.phone = ${number} and owner.role = 'owner' and ${settingsContainSql(number)} order by shop.name`)

/** Replaces the owner's number in the settings of his shops and in unsent messages to him. */
export async function replaceNumberInShopSettings(
  tx: Transaction,
  business: string,
  previousNumber: string,
  newNumber: string,
) {
  await tx.run(sql`
    update message set recipient = ${newNumber}
    where shop_id in (select id from shop where business_id = ${business}) and owner_only and recipient = ${previousNumber}
      and status <> 'sent'`)
  const replaceNumberSql = (column: 'settings' | 'notification_settings') => sql`(
    select coalesce(jsonb_object_agg(key, case value when to_jsonb(${previousNumber}::text) then to_jsonb(${newNumber}::text) else value end), '{}')
    from jsonb_each(${rawSql(column)}))`
  await tx.run(sql`
    update shop set settings = ${replaceNumberSql('settings')}, notification_settings = ${replaceNumberSql('notification_settings')}
    where business_id = ${business} and ${settingsContainSql(previousNumber)}`)
}
