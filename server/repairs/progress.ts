import { type Paisa, sumOf } from '../../contract/money.ts'
import { type RepairStatus, stageOf } from '../../contract/repairs/values.ts'
import { undoLosses, writeOffPieces } from '../accessories/adjustments.ts'
import {
  arePartsFittedSql,
  fittedParts,
  fittedPiecesSql,
  giveBackToReservations,
  type TakenPieces,
  takeFromReservations,
} from '../accessories/item-sql.ts'
import { readKhata } from '../books/khata.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker } from '../core/http/requests.ts'
import { cancelMessages, queueMessage } from '../core/messages.ts'
import { readMessageLocale } from '../money/customer-messages.ts'
import { belongsToRepairSql, billTokenSql, labChargesSql, partsTokenSql, tripsWithLab } from './repair-sql.ts'

/** A repair with the fields that its rules need. It has either a customer or a unit of the shop. */
export interface Repair {
  id: string
  no: string
  status: RepairStatus
  party_id: string | null
  device_id: string | null
  device_desc: string
  /** True if the phone couldn't be fixed and waits for its owner. */
  created_at: string
  advance_paisa: Paisa
  labour_paisa: Paisa
  parts_token: string
  bill_token: string
  total_paisa: Paisa
  lab_charges_paisa: Paisa
  /** The name of the lab that has the phone now. `null`: no lab has it. */
  at_lab: string | null
}

export function readRepair(tx: Transaction, shop: string, id: string): Promise<Repair> {
  return tx.read<Repair>(sql`
    select id, no, status, party_id, device_id, device_desc,
      moment(created_at) as created_at, advance_paisa, labour_paisa, total_paisa,
      ${partsTokenSql} as parts_token, ${billTokenSql} as bill_token,
      ${labChargesSql} as lab_charges_paisa,
      (select lab.name from ${tripsWithLab} where ${belongsToRepairSql('trip')} and trip.status = 'at_lab') as at_lab
    from repair_job where shop_id = ${shop} and id = ${id}`)
}

export async function readOpenRepair(tx: Transaction, shop: string, id: string): Promise<Repair> {
  const repair = await readRepair(tx, shop, id)
  if (stageOf(repair.status) === 'given') throw new Refusal('repair_closed', { no: repair.no })
  return repair
}

export function refuseIfAtLab({ no, at_lab }: Repair) {
  if (at_lab) throw new Refusal('repair_at_lab', { no, lab: at_lab })
}

/** The repair as a document, for the journal and the history of units. */
export const repairDocument = ({ id, no }: Pick<Repair, 'id' | 'no'>) => ({ type: 'repair', id, no }) as const

export const repairEntry = (repair: Pick<Repair, 'id' | 'no' | 'device_desc'>, party: string | null) =>
  ({ type: 'repair', document: repairDocument(repair), party, memo: repair.device_desc }) as const

/** The only function that changes the status of a repair. */
export async function setRepairStatus(
  tx: Transaction,
  asker: Asker,
  repair: Repair,
  status: RepairStatus,
  note: string | null = null,
) {
  if (status === repair.status && !note) return
  const { shop, day, at, user } = asker
  const isCancelled = status === 'cancelled'
  await tx.run(sql`
    with logged as (
      insert into repair_log (shop_id, job_id, to_status, note, at, user_id)
      values (${shop}, ${repair.id}, ${status}, ${note}, ${at}, ${user.id})
    )
    update repair_job set status = ${status}, ready_on = ${status === 'repaired' ? day : sql`ready_on`},
      unfixed_on = null, closed_on = ${stageOf(status) === 'given' ? day : null},
      voided_at = ${isCancelled ? at : null}, voided_by = ${isCancelled ? user.id : null}, void_reason = ${isCancelled ? note : null}
    where shop_id = ${shop} and id = ${repair.id}`)
  if (status !== 'delivered') await reconcileFittedParts(tx, asker, repair)
  // Don't ask the customer to collect his phone if "given back" was only undone: he has already come for it.
  if (status === 'repaired' && stageOf(repair.status) !== 'given') await writePickupMessage(tx, shop, repair)
  else if (stageOf(repair.status) === 'ready') await cancelMessages(tx, shop, 'repair_ready', repair.id)
}

/** Returns whether the repair was ever finished, even if the work was resumed since. */
export const wasFinished = async (tx: Transaction, shop: string, { id }: Repair) =>
  Boolean(
    await tx.find(
      sql`select 1 as finished from repair_log where shop_id = ${shop} and job_id = ${id} and to_status = 'repaired' limit 1`,
    ),
  )

/**
 * Returns the amounts for the activity log when a repair is cancelled or closed as not repaired. If it was already finished, its
 * bill falls to 0.
 */
export const lostBillAmounts = async (tx: Transaction, shop: string, repair: Repair) =>
  repair.party_id && stageOf(repair.status) !== 'given' && (await wasFinished(tx, shop, repair))
    ? { before_paisa: repair.total_paisa, amount_paisa: 0 }
    : {}

/** A stock count may have written off parts as missing that are really built into this phone. Puts them back into stock. */
export async function reconcileFittedParts(
  tx: Transaction,
  asker: Asker,
  { id, no, device_desc, created_at, party_id }: Repair,
) {
  const { shop } = asker
  if (party_id) await applyReservations(tx, shop, id, party_id)
  const reason = `${no}: ${device_desc}`
  const parts = await tx.list<Record<'fitted' | 'found' | 'short', number> & { item: string }>(sql`
    with fitted as (
      select part.item_id, sum(part.qty)::int as qty from ${fittedParts} where job.shop_id = ${shop} and job.id = ${id} group by 1
    ),
    found as (select item_id, qty from found_part where shop_id = ${shop} and job_id = ${id})
    select item.id as item, coalesce(fitted.qty, 0) as fitted, coalesce(found.qty, 0) as found, ${fittedPiecesSql} - item.qty as short
    from fitted full join found using (item_id) join item on item.shop_id = ${shop} and item.id = item_id
    order by item.id`)
  for (const { item, fitted, found: restoredBefore, short: shortage } of parts) {
    const [removed, missing] = [restoredBefore - fitted, Math.min(fitted - restoredBefore, shortage)]
    if (removed > 0) await writeOffPieces(tx, asker, { item, qty: removed, reason })
    const restoredNow =
      missing > 0 ? await undoLosses(tx, asker, { item, qty: missing, since: created_at, reason }) : 0
    if (removed > 0 || restoredNow)
      await tx.run(sql`
        insert into found_part (shop_id, job_id, item_id, qty) values (${shop}, ${id}, ${item}, ${Math.min(restoredBefore, fitted) + restoredNow})
        on conflict (shop_id, job_id, item_id) do update set qty = excluded.qty`)
  }
}

/**
 * Uses a customer's reservations for the parts that were built into his phone. `kept_part` stores which reservations were used,
 * so that they can be restored.
 */
async function applyReservations(tx: Transaction, shop: string, repairId: string, customer: string) {
  const parts = await tx.list<
    Record<'fitted' | 'others', number> & { item: string; reservations: TakenPieces[]; has_parts: boolean }
  >(sql`
    with fitted as (
      select part.item_id, sum(part.qty)::int as qty from ${fittedParts}
      where job.shop_id = ${shop} and job.id = ${repairId} and part.item_id is not null group by 1
    ),
    kept as (select item_id, others, reservations from kept_part where shop_id = ${shop} and job_id = ${repairId})
    select item_id as item, coalesce(qty, 0) as fitted, coalesce(others, 0) as others, coalesce(reservations, '[]') as reservations,
      (select ${arePartsFittedSql} from repair_job job where shop_id = ${shop} and id = ${repairId}) as has_parts
    from fitted full join kept using (item_id) order by item_id`)
  for (const { item, fitted, others, reservations, has_parts } of parts) {
    const returned = countPieces(await giveBackToReservations(tx, shop, reservations))
    // The parts in the phone that came from no reservation, or from one that was released in the meantime.
    const unreserved = others + countPieces(reservations) - returned
    const qtyToTake = Math.max(Math.min(returned, fitted), fitted - unreserved)
    const taken = qtyToTake > 0 ? await takeFromReservations(tx, shop, item, customer, qtyToTake) : []
    await tx.run(sql`
      insert into kept_part (shop_id, job_id, item_id, others, reservations)
      values (${shop}, ${repairId}, ${item}, ${has_parts ? fitted - countPieces(taken) : unreserved}, ${JSON.stringify(taken)}::jsonb)
      on conflict (shop_id, job_id, item_id) do update set others = excluded.others, reservations = excluded.reservations`)
  }
}

const countPieces = (taken: TakenPieces[]) => sumOf(taken, ({ qty }) => qty)

// Tells the customer that his phone is ready. The message has no amount, because the bill may still change.
async function writePickupMessage(tx: Transaction, shop: string, { id, no, party_id, device_desc }: Repair) {
  if (!party_id) return
  const { phone, ...customer } = await readKhata(tx, shop, party_id)
  if (!phone) return
  const { language, shopName, words, nameOf } = await readMessageLocale(tx, shop)
  const urduText = `آپ کا ${device_desc} (${no}) ٹھیک ہو گیا ہے۔ ${shopName} سے لے جائیں۔`
  const englishText = `your ${device_desc} (${no}) is ready. Please collect it from ${shopName}.`
  const body = words.letter(nameOf(customer), language === 'ur' ? urduText : englishText)
  await queueMessage(tx, shop, {
    topic: 'repair_ready',
    about: id,
    recipient: phone,
    body,
    party: party_id,
    khata_words: '',
  })
}
