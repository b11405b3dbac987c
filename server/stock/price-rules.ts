import type { ActivityEntity } from '../../contract/activity.ts'
import type { Paisa } from '../../contract/money.ts'
import type { SaleRules } from '../../contract/settings/settings.ts'
import { logActivity } from '../core/activity.ts'
import { type Database, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, canManage } from '../core/http/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import { countOrRefuseAttempt, deleteAttempts } from '../users/attempts.ts'
import { verifyCredential } from '../users/secrets.ts'
import { isStaffOfShopSql } from '../users/staff.ts'

/** The owner whose PIN was sent with a request. */
export interface Approver {
  id: string
  name: string
}

/**
 * Checks the owner's PIN. After five wrong ones, the next try must wait. A correct PIN doesn't reset the number of wrong ones:
 * otherwise a salesman could guess four more times after each correct one.
 */
export async function checkOwnerPin(
  database: Database,
  asker: Asker,
  { approval_pin }: { approval_pin?: string | null | undefined },
): Promise<Approver | null> {
  if (!approval_pin || canManage(asker)) return null
  const attemptLimit = {
    key: `owner's PIN by ${asker.user.id}`,
    freeAttempts: 5,
    hours: 30 * 24,
    maxWaitMinutes: 12 * 60,
  }
  const attempts = await countOrRefuseAttempt(database, [attemptLimit])
  for (const { pin_hash, ...owner } of await database.snapshot((tx) => listOwnersWithPin(tx, asker.shop))) {
    if (!(await verifyCredential(approval_pin, pin_hash))) continue
    await database.transaction((tx) => deleteAttempts(tx, attempts))
    return owner
  }
  await database.transaction((tx) =>
    logActivity(tx, asker, { action: 'pin_wrong', entity: 'user', ref: asker.user.name }),
  )
  throw new Refusal('pin_wrong')
}

/** Goods and the price at which somebody wants to sell or label them. */
export interface Offer {
  entity: ActivityEntity
  name: string
  paisa: Paisa
}

/**
 * Creates the refusal of a price. The text names no limit, because the limit may depend on the cost. The activity log records every
 * refused price, because somebody could find out the cost by trying many prices.
 */
export const priceRefusal = ({ entity, name, paisa }: Offer) =>
  new Refusal('approval_required').withActivity({
    action: 'price_refused',
    entity,
    ref: name,
    amount_paisa: paisa,
  })

/**
 * Refuses a price that the shop's rule doesn't allow this user. Returns the owner whose PIN approved the price, if a PIN was
 * needed.
 */
export async function approvePrice(
  tx: Transaction,
  asker: Asker,
  rule: keyof SaleRules,
  offer: Offer,
  approver: Approver | null | undefined,
): Promise<Approver | null> {
  if (canManage(asker)) return null
  const permission = (await readShopSettings(tx, asker.shop)).sale_rules[rule]
  if (permission === 'allow') return null
  if (permission !== 'pin') throw priceRefusal(offer)
  if (approver) return approver
  throw (await canAskForPin(tx, asker, approver)) ? pinRefusal(offer) : priceRefusal(offer)
}

/** Always requires the owner's PIN, whatever the shop's sale rules say. Each attempt is shown to the owner. */
export async function requireOwnerPin(
  tx: Transaction,
  asker: Asker,
  offer: Offer,
  approver: Approver | null | undefined,
): Promise<Approver | null> {
  if (canManage(asker)) return null
  if (approver) return approver
  const refusal = priceRefusal(offer)
  throw (await canAskForPin(tx, asker, approver))
    ? pinRefusal(offer).withActivity(refusal.activity!)
    : refusal
}

const pinRefusal = ({ name }: Offer) => new Refusal('pin_required', { what: name })

// If `approver` is `undefined`, the form has no field for a PIN, so don't ask for one.
const canAskForPin = async (tx: Transaction, { shop }: Asker, approver: Approver | null | undefined) =>
  approver === null && (await listOwnersWithPin(tx, shop)).length > 0

// Excludes the provider's staff, so that nobody can find out their PINs by trying them on a shop's device.
const listOwnersWithPin = (tx: Transaction, shop: string) =>
  tx.list<Approver & { pin_hash: string }>(sql`
    select id, name, pin_hash from app_user
    where ${isStaffOfShopSql(shop)} and role = 'owner' and is_active and pin_hash is not null`)
