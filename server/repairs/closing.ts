import { type Paisa, sumOf, toPaisa } from '../../contract/money.ts'
import { stageOf } from '../../contract/repairs/values.ts'
import { moveItems, movesByLine } from '../accessories/moves.ts'
import { accountFor } from '../books/cash-accounts.ts'
import { credit, debit, type Line, postEntry } from '../books/ledger.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import { checkStateToken } from '../core/state-tokens.ts'
import { createDebt } from '../money/debts.ts'
import { addDeviceEvent } from '../stock/changes/events.ts'
import { readDevice } from '../stock/devices.ts'
import { listMovedUnits, recordUnitEvents } from '../stock/moves.ts'
import { type Approver, checkOwnerPin, requireOwnerPin } from '../stock/price-rules.ts'
import {
  documentOf,
  entryOf,
  findFittedParts,
  type Job,
  readOpenJob,
  refuseAtLab,
  setJobStatus,
} from './progress.ts'

/**
 * Closes a repair when the phone is given back, fixed or not. Only then do its parts leave the stock, and its money counts in the
 * profit.
 */
export const closing = defineRoutes((on) => {
  on.post(
    '/repairs/:id/deliver',
    { who: shopStaff, once: true, before: checkOwnerPin },
    async (tx, asker, { id, ...handover }, approver) =>
      giveBack(tx, asker, await readOpenJob(tx, asker.shop, id), handover, approver),
  )
  on.post('/devices/:id/events', { who: shopStaff, once: true }, addEventOrCloseJob)
})

type Handover = Omit<RequestTo<'POST /repairs/:id/deliver'>, 'id' | 'approval_pin'> & { note?: string | null }

async function giveBack(
  tx: Transaction,
  asker: Asker,
  job: Job,
  handover: Handover,
  approver?: Approver | null,
) {
  if (asker.user.role === 'technician') throw new Refusal('technician_gives_back')
  refuseAtLab(job)
  checkStateToken(handover.bill_token, job.bill_token)
  if (stageOf(job.status) !== 'ready') throw new Refusal('repair_not_ready', { no: job.no })

  const { party_id: party } = job
  const paid = party ? toPaisa(handover.paid) : 0
  const outside = party ? 0 : toPaisa(handover.outside_cost ?? 0)
  await findFittedParts(tx, asker, job)
  const parts = await takeParts(tx, asker, job)
  if (party) await judgeBill(tx, asker, job, parts, approver)
  const cash = await accountFor(tx, asker.shop, asker.day, null)
  if (party) {
    await settle(tx, asker, job, party, { bill: job.total_paisa, paid, parts: parts.cost }, [
      ...parts.lines,
      debit({ cash, reason: 'repairs' }, paid),
    ])
  } else {
    await shelveUnit(tx, asker, job, { fixedFor: parts.cost + outside, note: handover.note })
    await postEntry(tx, asker, entryOf(job, null), [
      debit({ unit: job.device_id! }, parts.cost + outside),
      ...parts.lines,
      credit({ cash, reason: 'repair_parts' }, outside),
    ])
  }
  await tx.run(sql`
    update repair_job set paid_paisa = ${paid}, parts_cost_paisa = ${parts.cost}, outside_cost_paisa = ${outside},
      warranty_days = ${handover.warranty_days ?? null}, taken_before_paisa = null
    where shop_id = ${asker.shop} and id = ${job.id}`)
  await setJobStatus(tx, asker, job, 'delivered', handover.note)
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'repair',
    paper: job.id,
    ref: party ? job.no : `${job.no} · ${job.device_desc}`,
    // Log the total of the bill. For a phone of the shop, which has no bill, log what was paid for the repair in cash.
    ...((party || outside > 0) && { amount_paisa: party ? job.total_paisa : outside }),
  })
}

/**
 * Applies the shop's rules for low prices to the total of the bill. With the owner's PIN, any total is allowed, for example 0 for
 * a repair under warranty.
 */
async function judgeBill(
  tx: Transaction,
  asker: Asker,
  { id, no, total_paisa: paisa }: Job,
  parts: Record<'lowest' | 'cost', Paisa>,
  approver: Approver | null | undefined,
) {
  const offer = { about: { entity: 'repair', paper: id }, name: no, paisa } as const
  const isUnder = paisa < parts.lowest
  const mayGoUnder = (await readShopSettings(tx, asker.shop)).sale_rules.below_asking === 'allow'
  const isRefused = paisa < parts.cost || (isUnder && !mayGoUnder)
  const owner = isRefused ? await requireOwnerPin(tx, asker, offer, approver) : null
  if (isUnder || owner)
    await logActivity(
      tx,
      { ...asker, user: { ...asker.user, ...owner } },
      {
        action: 'approve',
        entity: 'repair',
        paper: id,
        ref: no,
        amount_paisa: paisa,
        ...(isUnder && { before_paisa: parts.lowest }),
        ...(owner && { of_user: asker.user.id }),
      },
    )
}

/** Closes the repair of a phone that wasn't fixed. The customer pays nothing, and the shop owes him his advance. */
export async function returnUnrepaired(tx: Transaction, asker: Asker, job: Job, note: string | null = null) {
  refuseAtLab(job)
  if (job.party_id) await settle(tx, asker, job, job.party_id, { bill: 0, paid: 0, parts: 0 }, [])
  else await shelveUnit(tx, asker, job, { note })
  await setJobStatus(tx, asker, job, 'returned_unrepaired', note)
}

/** Posts a customer's repair when it is closed. Until then, the advance and the labs' charges are in the account `suspense`. */
async function settle(
  tx: Transaction,
  asker: Asker,
  job: Job,
  party: string,
  { bill, paid, parts }: Record<'bill' | 'paid' | 'parts', Paisa>,
  stockAndCash: Line[],
) {
  const khata = { party, movement: 'repairs' } as const
  const taken = job.advance_paisa + paid
  await postEntry(tx, asker, entryOf(job, party), [
    debit(khata, bill),
    credit('repair_income', bill),
    debit('suspense', job.advance_paisa),
    credit(khata, taken),
    debit('repair_income', parts + job.lab_charges_paisa),
    credit('suspense', job.lab_charges_paisa),
    ...stockAndCash,
  ])
  await createDebt(tx, asker, { type: 'repair', document: job, party, amount_paisa: bill - taken })
}

/** Takes the bill's parts out of stock. Returns their cost, their lowest price, and their lines for the journal. */
async function takeParts(tx: Transaction, asker: Asker, job: Job) {
  const ofThisJob = sql`shop_id = ${asker.shop} and job_id = ${job.id}`
  const parts = await tx.list<{ position: number; item: string; out: number; lowest_paisa: Paisa }>(sql`
    select position, item_id as item, qty as out,
      qty * coalesce((select min_price_paisa from item where shop_id = part.shop_id and id = item_id), 0) as lowest_paisa
    from repair_part part where ${ofThisJob} and item_id is not null order by position`)
  const cause = { reason: 'repair', document: documentOf(job), party: job.party_id } as const
  const moved = await moveItems(tx, asker, cause, parts)
  for (const [{ position }, { value_paisa }] of movesByLine(parts, moved))
    await tx.run(sql`
      update repair_part set cost_paisa = ${0 - value_paisa} where ${ofThisJob} and position = ${position}`)
  return {
    cost: 0 - sumOf(moved, (move) => move.value_paisa),
    lowest: sumOf(parts, (part) => part.lowest_paisa),
    lines: moved.map(({ item, value_paisa }) => debit({ item }, value_paisa)),
  }
}

/**
 * Puts a phone of the shop back on the shelf after a repair. `fixedFor`: what the repair cost. Absent: the phone wasn't fixed.
 */
async function shelveUnit(
  tx: Transaction,
  asker: Asker,
  job: Job,
  { fixedFor, note }: { fixedFor?: Paisa; note: string | null | undefined },
) {
  const [sent] = await listMovedUnits(tx, asker.shop, job.id, 'sent_to_repair')
  const { unit, before } = sent!
  await recordUnitEvents(tx, asker, [
    {
      unit,
      type: 'repair_returned',
      document: documentOf(job),
      changes:
        fixedFor === undefined
          ? { status: unit.faults.length ? 'faulty' : before.status! }
          : { faults: [], cost_paisa: unit.cost_paisa + fixedFor },
      amount_paisa: fixedFor || null,
      data: { note },
    },
  ])
}

/** Records an event of a unit. If the unit is in repair, the event "back from repair" closes the repair. */
async function addEventOrCloseJob(
  tx: Transaction,
  asker: Asker,
  request: RequestTo<'POST /devices/:id/events'>,
) {
  const open =
    request.type === 'repair_returned' &&
    (await tx.find<{ id: string }>(sql`
      select id from repair_job where shop_id = ${asker.shop} and device_id = ${request.id} and closed_on is null`))
  if (!open) return addDeviceEvent(tx, asker, request)

  const job = await readOpenJob(tx, asker.shop, open.id)
  if (stageOf(job.status) === 'ready') await giveBack(tx, asker, job, { paid: 0, note: request.note })
  else {
    await returnUnrepaired(tx, asker, job, request.note)
    await logActivity(tx, asker, { action: 'update', entity: 'repair', paper: job.id, ref: job.no })
  }
  return readDevice(tx, asker.shop, request.id)
}
