import { type Paisa, sumOf, toPaisa, toRupees } from '../../contract/money.ts'
import { isListed } from '../accessories/item-sql.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { checkStateToken } from '../core/state-tokens.ts'
import { refuseTooLarge } from '../trade/bills.ts'
import { returnUnrepaired } from './closing.ts'
import { checkTechnician } from './jobs.ts'
import {
  findFittedParts,
  type Job,
  lostBill,
  readOpenJob,
  refuseAtLab,
  setJobStatus,
  wasFinished,
} from './progress.ts'

/** Changes an open repair: its progress and its bill. Saving the bill moves neither stock nor money yet. */
export const bench = defineRoutes((on) => {
  on.post('/repairs/:id/status', { who: shopStaff, once: true }, changeStatus)
  on.put('/repairs/:id/parts', { who: shopStaff }, saveParts)
  on.patch('/repairs/:id', { who: shopStaff, once: true }, changeJob)
})

/** Changes the given fields of an open repair. Absent fields stay as they are. */
async function changeJob(
  tx: Transaction,
  asker: Asker,
  { id, parts, parts_token, status, labour, labour_before, technician_id }: RequestTo<'PATCH /repairs/:id'>,
) {
  const job = await readOpenJob(tx, asker.shop, id)
  if (labour_before !== undefined && toPaisa(labour_before) !== job.labour_paisa)
    throw new Refusal('preview_stale')
  if (technician_id !== undefined) {
    await checkTechnician(tx, asker.shop, technician_id)
    await tx.run(sql`
      update repair_job set technician_id = ${technician_id} where shop_id = ${asker.shop} and id = ${id}`)
  }
  if (parts || labour !== undefined)
    await saveBill(
      tx,
      asker,
      job,
      parts ? await writeParts(tx, asker, job, { parts, parts_token }) : job.total_paisa - job.labour_paisa,
      labour === undefined ? job.labour_paisa : toPaisa(labour),
    )
  else await logActivity(tx, asker, { action: 'update', entity: 'repair', paper: job.id, ref: job.no })
  if (status) await changeStatus(tx, asker, { id, status, still_here: false })
}

async function changeStatus(
  tx: Transaction,
  asker: Asker,
  { id, status, still_here }: RequestTo<'POST /repairs/:id/status'>,
) {
  const job = await readOpenJob(tx, asker.shop, id)
  if (status === 'repaired') {
    refuseAtLab(job)
    await creditWork(tx, asker, id)
  }
  if (status === 'returned_unrepaired' && still_here) await giveUp(tx, asker, job)
  else if (status === 'returned_unrepaired') await returnUnrepaired(tx, asker, job)
  else await setJobStatus(tx, asker, job, status)
  const isGone = status === 'returned_unrepaired' && !still_here
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'repair',
    paper: job.id,
    ref: job.no,
    ...(isGone && (await lostBill(tx, asker.shop, job))),
  })
}

/** Saves who fixed the phone: the chosen technician if he still works in the shop, otherwise the asker if he is a technician. */
const creditWork = (tx: Transaction, { shop, user }: Asker, id: string) =>
  tx.run(sql`
    update repair_job set technician_id = coalesce(
      case when ready_on is not null or technician_id in (select user_id from shop_member join app_user on id = user_id where shop_id = ${shop} and is_active) then technician_id end,
      ${user.role === 'technician' ? user.id : null}::uuid
    )
    where shop_id = ${shop} and id = ${id}`)

/** Ends the work on a phone that can't be fixed. The repair stays open until the customer has fetched the phone. */
async function giveUp(tx: Transaction, asker: Asker, job: Job) {
  refuseAtLab(job)
  await setJobStatus(tx, asker, job, 'in_progress', null, { unfixed: true })
}

async function saveParts(
  tx: Transaction,
  asker: Asker,
  { id, ...bill }: RequestTo<'PUT /repairs/:id/parts'>,
) {
  const job = await readOpenJob(tx, asker.shop, id)
  await saveBill(tx, asker, job, await writeParts(tx, asker, job, bill), job.labour_paisa)
}

/** Saves the parts and returns their total. The caller must save this total together with the rest of the bill. */
async function writeParts(
  tx: Transaction,
  asker: Asker,
  job: Job,
  { parts, parts_token }: Omit<RequestTo<'PUT /repairs/:id/parts'>, 'id'>,
): Promise<Paisa> {
  const { shop } = asker
  checkStateToken(parts_token, job.parts_token)
  const items = [...new Set(parts.flatMap((part) => part.accessory_id ?? []))]
  const known = await tx.list(sql`
    select id from item where shop_id = ${shop} and id = any(${items}::uuid[]) and ${isListed}`)
  if (known.length < items.length) throw new Refusal('not_found')

  const rows = parts.map((part, position) => ({ ...part, position, paisa: toPaisa(part.unit_price) }))
  await tx.run(sql`delete from repair_part where shop_id = ${shop} and job_id = ${job.id}`)
  await tx.run(sql`
    insert into repair_part (shop_id, job_id, position, description, item_id, qty, unit_price_paisa)
    select ${shop}::uuid, ${job.id}::uuid, position, description, accessory_id, qty, paisa
    from jsonb_to_recordset(${JSON.stringify(rows)}::jsonb)
      as part (position int, description text, accessory_id uuid, qty int, paisa bigint)`)
  await findFittedParts(tx, asker, job)
  return sumOf(rows, (row) => row.qty * row.paisa)
}

async function saveBill(tx: Transaction, asker: Asker, job: Job, parts: Paisa, labour: Paisa) {
  const total = parts + labour
  refuseTooLarge(toRupees(total))
  await tx.run(sql`
    update repair_job set labour_paisa = ${labour}, total_paisa = ${total} where shop_id = ${asker.shop} and id = ${job.id}`)
  if (job.status === 'received' && total > 0) await setJobStatus(tx, asker, job, 'diagnosed')
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'repair',
    paper: job.id,
    ref: job.no,
    amount_paisa: total,
    ...(total < job.total_paisa &&
      (await wasFinished(tx, asker.shop, job)) && { before_paisa: job.total_paisa }),
  })
}
