import type { Paisa } from '../../contract/money.ts'
import { type RepairStatus, stageOf } from '../../contract/repairs/values.ts'
import { readKhata } from '../books/khata.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker } from '../core/http/requests.ts'
import { dropMessages, writeMessage } from '../core/messages.ts'
import { readNotificationSettings, readShopSettings } from '../core/shop-settings.ts'
import { labCharges, ofJob, tripsWithLab } from './job-sql.ts'

/** A job as the rules that change it need it. It has a customer or a unit. */
export interface Job {
  id: string
  no: string
  status: RepairStatus
  party_id: string | null
  device_id: string | null
  device_desc: string
  advance_paisa: Paisa
  labour_paisa: Paisa
  total_paisa: Paisa
  lab_charges_paisa: Paisa
  /** The name of the lab that has the phone now. */
  at_lab: string | null
}

export async function readJob(tx: Transaction, shop: string, id: string): Promise<Job> {
  const job = await tx.find<Job>(sql`
    select id, no, status, party_id, device_id, device_desc, advance_paisa, labour_paisa, total_paisa,
      ${labCharges} as lab_charges_paisa,
      (select lab.name from ${tripsWithLab} where ${ofJob('trip')} and trip.status = 'at_lab') as at_lab
    from repair_job where shop_id = ${shop} and id = ${id}`)
  if (!job) throw new Refusal('not_found')
  return job
}

export async function readOpenJob(tx: Transaction, shop: string, id: string): Promise<Job> {
  const job = await readJob(tx, shop, id)
  if (stageOf(job.status) === 'given') throw new Refusal('repair_closed', { no: job.no })
  return job
}

export function refuseAtLab({ no, at_lab }: Job) {
  if (at_lab) throw new Refusal('repair_at_lab', { no, lab: at_lab })
}

/** How the books and a unit's history name it. */
export const documentOf = ({ id, no }: Pick<Job, 'id' | 'no'>) => ({ type: 'repair', id, no }) as const

export const entryOf = (job: Pick<Job, 'id' | 'no' | 'device_desc'>, party: string | null) =>
  ({ type: 'repair', document: documentOf(job), party, memo: job.device_desc }) as const

/** The one door through which a job's status changes: with its line in the history, and the customer's message. */
export async function moveJob(
  tx: Transaction,
  asker: Asker,
  job: Job,
  status: RepairStatus,
  note: string | null = null,
) {
  if (status === job.status && !note) return
  const { shop, day, at, user } = asker
  const isCancelled = status === 'cancelled'
  await tx.run(sql`
    with logged as (
      insert into repair_log (shop_id, job_id, to_status, note, at, user_id)
      values (${shop}, ${job.id}, ${status}, ${note}, ${at}, ${user.id})
    )
    update repair_job set status = ${status}, ready_on = ${status === 'repaired' ? day : sql`ready_on`},
      closed_on = ${stageOf(status) === 'given' ? day : null}, voided_at = ${isCancelled ? at : null},
      voided_by = ${isCancelled ? user.id : null}, void_reason = ${isCancelled ? note : null}
    where shop_id = ${shop} and id = ${job.id}`)
  if (status === 'repaired') await writeReadyMessage(tx, shop, job)
  else if (stageOf(job.status) === 'ready') await dropMessages(tx, shop, 'repair_ready', job.id)
}

// It names no amount: the bill may be made or changed after the phone is ready.
async function writeReadyMessage(tx: Transaction, shop: string, { id, no, party_id, device_desc }: Job) {
  if (!party_id) return
  const { name, phone } = await readKhata(tx, shop, party_id)
  if (!phone) return
  const settings = await readShopSettings(tx, shop)
  const language = (await readNotificationSettings(tx, shop)).language ?? settings.default_locale
  const body =
    language === 'ur'
      ? `السلام علیکم ${name}،\nآپ کا ${device_desc} (${no}) ٹھیک ہو گیا ہے۔ ${settings.name_ur || settings.name} سے لے جائیں۔\nشکریہ۔`
      : `Assalam o Alaikum ${name},\nyour ${device_desc} (${no}) is ready. Please collect it from ${settings.name}.\nThank you.`
  await writeMessage(tx, shop, { topic: 'repair_ready', about: id, recipient: phone, body })
}
