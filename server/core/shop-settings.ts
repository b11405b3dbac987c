import { NotificationSettings } from '../../contract/settings/messages.ts'
import { defaultSettings, type ShopSettings } from '../../contract/settings/settings.ts'
import { readTradeLines } from '../../contract/users/trade-lines.ts'
import { sql, type Transaction } from './database/database.ts'

/**
 * Reads the shop's settings, with defaults for everything that the owner hasn't set. `fingerprint_staff`: whether staff may sign in
 * with a fingerprint.
 */
export async function readShopSettings(tx: Transaction, shop: string): Promise<ShopSettings> {
  const { saved, ...columns } = await tx.one<
    Pick<ShopSettings, 'name' | 'name_ur' | 'city' | 'fingerprint_staff'> & { saved: Partial<ShopSettings> }
  >(sql`
    select name, name_ur, city, fingerprint_staff, settings as saved
    from shop join business on business.id = shop.business_id where shop.id = ${shop}`)
  const settings = { ...defaultSettings, ...saved, ...columns }
  return {
    ...settings,
    // Some nested settings are newer than the saved object, so add defaults there, too.
    audit_prefs: { ...defaultSettings.audit_prefs, ...saved.audit_prefs },
    bank_details: { ...defaultSettings.bank_details, ...saved.bank_details },
    device_prefs: { ...defaultSettings.device_prefs, ...saved.device_prefs },
    item_prefs: { ...defaultSettings.item_prefs, ...saved.item_prefs },
    print_prefs: { ...defaultSettings.print_prefs, ...saved.print_prefs },
    social: { ...defaultSettings.social, ...saved.social },
  }
}

/** Reads who gets which messages, and in which language. */
export async function readNotificationSettings(tx: Transaction, shop: string): Promise<NotificationSettings> {
  const { saved } = await tx.one<{ saved: object }>(
    sql`select notification_settings as saved from shop where id = ${shop}`,
  )
  return NotificationSettings.parse(saved)
}

/** Reads what a shop sells, for code that has no asker. */
export async function readShopTradeLines(tx: Transaction, shop: string) {
  const { modules } = await tx.one<{ modules: string[] | null }>(
    sql`select modules from business where id = (select business_id from shop where id = ${shop})`,
  )
  return readTradeLines(modules)
}
