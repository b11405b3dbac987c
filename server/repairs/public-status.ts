import { shopDay } from '../../contract/days.ts'
import { subtractRupees } from '../../contract/money.ts'
import type { PublicRepairStatus } from '../../contract/repairs/repairs.ts'
import { type RepairStatus, repairAmount, repairStage } from '../../contract/repairs/values.ts'
import { type Database, sql } from '../core/database/database.ts'
import { anonymous, defineRoutes, type RequestTo, type Visitor } from '../core/http/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import { countOrRefuseAttempt, deleteAttempts } from '../users/attempts.ts'
import { type RepairDetails, readRepairDetails } from './repairs.ts'
import { faultFromCode } from './words.ts'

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
  const attempts = await countOrRefuseAttempt(database, [
    { key: `repair links from ${browser.ip}`, freeAttempts: 20, hours: 1 },
  ])
  const { repair, settings } = await database.snapshot(async (tx) => {
    const match = await tx.read<{ shop: string; id: string }>(sql`
      select shop_id as shop, repair_job.id from repair_job
      join shop on shop.id = shop_id join business on business.id = business_id
      where status_token = ${token} and business.deleted_at is null`)
    const { shop, id } = match
    return {
      repair: await readRepairDetails(tx, { shop, day }, id),
      settings: await readShopSettings(tx, shop),
    }
  })
  await database.transaction((tx) => deleteAttempts(tx, attempts))

  const { name, name_ur, city, phone, default_locale: locale } = settings
  const { status, no, fault_text, promised_at, warranty_days } = repair
  return {
    shop: { name, name_ur, city, phone, locale },
    status,
    no,
    fault_text,
    promised_at,
    warranty_days,
    device: repair.device_desc,
    imei_last4: repair.imei?.slice(-4) ?? null,
    at_workshop: repair.at_lab !== null,
    closed: repairStage(status) === 'given',
    steps: listSteps(repair),
    faults: repair.fault_codes.map(faultFromCode),
    ...computeBill(repair),
  }
}

/** Returns what the customer has to pay and what he has paid. A repair that ended without fixing the phone costs nothing. */
export function computeBill(repair: RepairDetails) {
  const isClosed = repairStage(repair.status) === 'given'
  const bill = repair.status === 'cancelled' ? 0 : repairAmount(repair)
  // The customer's free money pays the repair when it is closed. Subtract it already, or he would be asked for it again.
  const unpaid = isClosed ? repair.due : subtractRupees(bill, repair.paid + Math.max(0, repair.khata))
  const paid = Math.max(repair.paid, subtractRupees(bill, unpaid))
  return { final: isClosed || repair.total > 0, bill, paid, left: unpaid }
}

const steps: RepairStatus[] = ['received', 'diagnosed', 'in_progress', 'repaired', 'delivered']
const stepIndex = (status: RepairStatus) =>
  steps.indexOf(status === 'waiting_parts' ? 'in_progress' : status === 'unclaimed' ? 'repaired' : status)

/** Lists the steps of a repair with their dates. A skipped step gets the date of the next one that was reached. */
function listSteps({ status, status_log: log }: RepairDetails) {
  const toShopDay = (at: string) => shopDay(new Date(at))
  const hasEndedEarly = stepIndex(status) < 0
  const lastIndex = hasEndedEarly ? steps.indexOf('in_progress') : stepIndex(status)
  const datedSteps = steps.map((step, index) => {
    const logEntry = index <= lastIndex && log.find(({ to_status }) => stepIndex(to_status) >= index)
    return { status: step, at: logEntry ? toShopDay(logEntry.at) : null }
  })
  const reachedSteps = datedSteps.filter(({ at }) => at)
  return hasEndedEarly ? [...reachedSteps, { status, at: toShopDay(log.at(-1)!.at) }] : datedSteps
}
