import { type Paisa, toRupees } from '../../contract/money.ts'
import { type RepairStatus, repairStage } from '../../contract/repairs/values.ts'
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
    select id, no, status, party_id, device_id, device_desc, advance_paisa, labour_paisa, total_paisa,
      ${partsTokenSql} as parts_token, ${billTokenSql} as bill_token,
      ${labChargesSql} as lab_charges_paisa,
      (select lab.name from ${tripsWithLab} where ${belongsToRepairSql('trip')} and trip.status = 'at_lab') as at_lab
    from repair_job where shop_id = ${shop} and id = ${id}`)
}

export async function readOpenRepair(tx: Transaction, shop: string, id: string): Promise<Repair> {
  const repair = await readRepair(tx, shop, id)
  if (repairStage(repair.status) === 'given') throw new Refusal('repair_closed', { no: repair.no })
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
      closed_on = ${repairStage(status) === 'given' ? day : null},
      voided_at = ${isCancelled ? at : null}, voided_by = ${isCancelled ? user.id : null}, void_reason = ${isCancelled ? note : null}
    where shop_id = ${shop} and id = ${repair.id}`)
  // Don't ask the customer to collect his phone if the repair was only reopened: he has already come for it.
  if (status === 'repaired' && repairStage(repair.status) !== 'given')
    await queuePickupMessage(tx, shop, repair)
  else if (repairStage(repair.status) === 'ready') await cancelMessages(tx, shop, 'repair_ready', repair.id)
}

/** Returns how an entry of the owner's security list names a repair and links to it. */
export const describeRepair = ({ id, no, device_desc }: Repair) =>
  ({ label: device_desc, ref: no, link: { type: 'repair', id } }) as const

/** Returns whether the repair was ever finished, even if the work was resumed since. */
const wasEverFinished = async (tx: Transaction, shop: string, { id }: Repair) =>
  Boolean(
    await tx.find(
      sql`select 1 as finished from repair_log where shop_id = ${shop} and job_id = ${id} and to_status = 'repaired' limit 1`,
    ),
  )

/**
 * Returns the entry for the owner's security list if the bill of a finished repair gets lower, otherwise `false`. A cancelled
 * repair has a bill of 0.
 */
export const describeLoweredBill = async (tx: Transaction, shop: string, repair: Repair, newTotal: Paisa) =>
  newTotal < repair.total_paisa &&
  repair.party_id !== null &&
  repairStage(repair.status) !== 'given' &&
  (await wasEverFinished(tx, shop, repair)) &&
  ({
    ...describeRepair(repair),
    kind: 'reversal',
    before: toRupees(repair.total_paisa),
    after: toRupees(newTotal),
    amount_paisa: newTotal - repair.total_paisa,
  } as const)

// Tells the customer that his phone is ready. The message has no amount, because the bill may still change.
async function queuePickupMessage(tx: Transaction, shop: string, { id, no, party_id, device_desc }: Repair) {
  if (!party_id) return
  const { phone, ...customer } = await readKhata(tx, shop, party_id)
  if (!phone) return
  const { language, shopName, words: phrases, nameOf } = await readMessageLocale(tx, shop)
  const urduText = `آپ کا ${device_desc} (${no}) ٹھیک ہو گیا ہے۔ ${shopName} سے لے جائیں۔`
  const englishText = `your ${device_desc} (${no}) is ready. Please collect it from ${shopName}.`
  const body = phrases.letter(nameOf(customer), language === 'ur' ? urduText : englishText)
  await queueMessage(tx, shop, {
    topic: 'repair_ready',
    about: id,
    recipient: phone,
    body,
    party: party_id,
    khata_sentence: '',
  })
}
