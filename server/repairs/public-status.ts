import { addDays, shopDay } from '../../contract/days.ts'
import { toPaisa, toRupees } from '../../contract/money.ts'
import type { PublicRepairStatus } from '../../contract/repairs/jobs.ts'
import { amountOfJob, type RepairStatus, stageOf } from '../../contract/repairs/values.ts'
import { type Database, sql } from '../core/database/database.ts'
import { anonymous, defineRoutes, type RequestTo, type Visitor } from '../core/http/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import { countAttempt, deleteAttempts } from '../users/attempts.ts'
import { readWholeJob, type WholeJob } from './jobs.ts'
import { faultOf } from './words.ts'

/** The page that a customer opens with the link on his slip. */
export const publicStatus = defineRoutes((on) => {
  on.get('/public/repair/:token', { who: anonymous, ownTransactions: true }, readPublicStatus)
})

async function readPublicStatus(
  database: Database,
  { browser, day }: Visitor,
  { token }: RequestTo<'GET /public/repair/:token'>,
): Promise<PublicRepairStatus> {
  // Allow many requests per IP address, because many customers of a mobile network share one.
  const counted = await countAttempt(database, [
    { of: `repair links from ${browser.ip}`, free: 20, hours: 1 },
  ])
  const { job, settings } = await database.snapshot(async (tx) => {
    const found = await tx.read<{ shop: string; id: string }>(sql`
      select shop_id as shop, repair_job.id from repair_job
      join shop on shop.id = shop_id join business on business.id = business_id
      where status_token = ${token} and business.deleted_at is null`)
    const { shop, id } = found
    return { job: await readWholeJob(tx, { shop, day }, id), settings: await readShopSettings(tx, shop) }
  })
  await database.transaction((tx) => deleteAttempts(tx, counted))

  const { name, name_ur, city, phone, default_locale: locale, currency } = settings
  const { status, no, fault_text, promised_at, warranty_days } = job
  return {
    shop: { name, name_ur, city, phone, locale },
    currency,
    status,
    no,
    fault_text,
    promised_at,
    warranty_days,
    warranty: warrantyOf(job),
    unfixed: job.unfixed,
    device: job.device_desc,
    imei_last4: job.imei?.slice(-4) ?? null,
    at_workshop: job.at_lab !== null,
    closed: stageOf(status) === 'given',
    steps: listSteps(job),
    faults: job.fault_codes.map(faultOf),
    ...billOf(job),
  }
}

/** Returns what the customer has to pay and what he has paid. A repair that ended without fixing the phone costs nothing. */
export function billOf(job: WholeJob) {
  const isGiven = stageOf(job.status) === 'given'
  const final = isGiven || job.unfixed || job.total > 0
  const bill = job.status === 'cancelled' ? 0 : amountOfJob(job)
  const open = toPaisa(bill) - toPaisa(job.paid)
  const khata = toPaisa(job.khata)
  // Subtract the credit on the customer's khata from the bill, because the credit pays the bill when the repair is closed.
  const left = isGiven && job.party_id ? toPaisa(job.due) : Math.max(0, open - Math.max(0, khata))
  // If the customer has paid more than the bill, the difference first pays what he owes on his khata.
  const above = final ? Math.max(0, -open) : 0
  const owed = isGiven ? toPaisa(job.credit) : Math.max(0, above + Math.min(0, khata))
  const handedBack = Math.min(above - owed, toPaisa(job.handed_back))
  return {
    final,
    bill,
    paid: toRupees(toPaisa(job.paid) + Math.max(0, open) - left),
    left: toRupees(left),
    owed: toRupees(owed),
    to_khata: toRupees(above - owed - handedBack),
  }
}

/** Returns the warranty period, which starts on the day when the customer got his phone back. */
export function warrantyOf({ status, status_log, warranty_days: days }: WholeJob) {
  const givenBack = status === 'delivered' && status_log.findLast(({ to_status }) => to_status === status)
  if (!givenBack || !days) return null
  const from = shopDay(new Date(givenBack.at))
  return { from, until: addDays(from, days) }
}

const steps: RepairStatus[] = ['received', 'diagnosed', 'in_progress', 'repaired', 'delivered']
const stepOf = (status: RepairStatus) =>
  steps.indexOf(status === 'waiting_parts' ? 'in_progress' : status === 'unclaimed' ? 'repaired' : status)

/** Lists the steps of a repair with their dates. A skipped step gets the date of the next one that was reached. */
function listSteps({ status, unfixed, status_log: log }: WholeJob) {
  const dayOf = (at: string) => shopDay(new Date(at))
  const endsOtherwise = stepOf(status) < 0
  const furthest = endsOtherwise ? steps.indexOf('in_progress') : stepOf(status)
  const shown = steps.map((step, place) => {
    const entry = place <= furthest && log.find(({ to_status }) => stepOf(to_status) >= place)
    return { status: step, at: entry ? dayOf(entry.at) : null }
  })
  const reached = shown.filter(({ at }) => at)
  return endsOtherwise ? [...reached, { status, at: dayOf(log.at(-1)!.at) }] : unfixed ? reached : shown
}
