import type { ActivityAbout } from '../../contract/activity.ts'
import type { Paisa } from '../../contract/money.ts'
import type { SaleRules } from '../../contract/settings/settings.ts'
import { logActivity } from '../core/activity.ts'
import { type Database, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, canManage } from '../core/http/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import { countAttempt, deleteAttempts } from '../users/attempts.ts'
import { verifySecret } from '../users/secrets.ts'
import { staffOf } from '../users/staff.ts'

/** The owner whose PIN came with a request. */
export interface Approver {
  id: string
  name: string
}

/**
 * The `before` of every route that takes `approval_pin`. A wrong one is counted, shown to the owner and refused; after five
 * the next try must wait. A right one forgives no earlier tries: the owner types his PIN at a salesman's till every day.
 */
export async function checkOwnerPin(
  database: Database,
  asker: Asker,
  { approval_pin }: { approval_pin?: string | null | undefined },
): Promise<Approver | null> {
  if (!approval_pin || canManage(asker)) return null
  const typist = asker.sender ?? asker.user
  const limit = { of: `owner's PIN by ${typist.id}`, free: 5, hours: 30 * 24, longestWait: 12 * 60 }
  const counted = await countAttempt(database, [limit])
  for (const { pin_hash, ...owner } of await database.snapshot((tx) => listOwnersWithPin(tx, asker.shop))) {
    if (!(await verifySecret(approval_pin, pin_hash))) continue
    await database.transaction((tx) => deleteAttempts(tx, counted))
    return owner
  }
  await database.transaction((tx) =>
    logActivity(tx, { ...asker, user: typist }, { action: 'pin_wrong', entity: 'user', ref: typist.name }),
  )
  throw new Refusal('pin_wrong')
}

/** What somebody wants to sell or price, and for how much. */
export interface Offer {
  about: ActivityAbout
  name: string
  paisa: Paisa
}

/**
 * Names neither the goods nor a figure: the cost may have chosen them. The owner reads what was tried, because whoever may
 * try often enough finds out a cost all the same.
 */
export const priceRefusal = ({ about, name, paisa }: Offer) =>
  new Refusal('approval_required').leaving({
    ...about,
    action: 'price_refused',
    ref: name,
    amount_paisa: paisa,
  })

/**
 * Refuses unless the shop's rule lets this user sell under the asking price, or change that price. Answers the owner
 * where it took his PIN.
 */
export async function approvePrice(
  tx: Transaction,
  asker: Asker,
  rule: keyof SaleRules,
  offer: Offer,
  approver: Approver | null | undefined,
): Promise<Approver | null> {
  if (canManage(asker)) return null
  const who = (await readShopSettings(tx, asker.shop)).sale_rules[rule]
  if (who === 'allow') return null
  if (who !== 'pin') throw priceRefusal(offer)
  if (approver) return approver
  throw (await mayAskForPin(tx, asker, approver)) ? askForPin(offer) : priceRefusal(offer)
}

/** Whatever the shop's rules say of sales: the owner's PIN allows it, and each try is a line in his list. */
export async function requireOwnerPin(
  tx: Transaction,
  asker: Asker,
  offer: Offer,
  approver: Approver | null | undefined,
): Promise<Approver | null> {
  if (canManage(asker)) return null
  if (approver) return approver
  const refusal = priceRefusal(offer)
  throw (await mayAskForPin(tx, asker, approver)) ? askForPin(offer).leaving(refusal.activity!) : refusal
}

const askForPin = ({ name }: Offer) => new Refusal('pin_required', { what: name })

// Undefined: the form has no field for a PIN, so asking for one would lead nowhere.
const mayAskForPin = async (tx: Transaction, { shop }: Asker, approver: Approver | null | undefined) =>
  approver === null && (await listOwnersWithPin(tx, shop)).length > 0

// Never a visiting provider: whoever guessed his PIN at a till could sign in as him.
const listOwnersWithPin = (tx: Transaction, shop: string) =>
  tx.list<Approver & { pin_hash: string }>(sql`
    select id, name, pin_hash from app_user
    where ${staffOf(shop)} and role = 'owner' and is_active and pin_hash is not null`)
