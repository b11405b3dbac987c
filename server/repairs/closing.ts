import { type Paisa, sumOf, toPaisa, toRupees } from '../../contract/money.ts'
import { repairStage } from '../../contract/repairs/values.ts'
import { assignMovesToLines, moveItems } from '../accessories/moves.ts'
import { findOrCreateCashAccount } from '../books/cash-accounts.ts'
import { credit, debit, type JournalLine, postEntry } from '../books/ledger.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { saveSecurityEvents } from '../core/security-events.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import { checkStateToken } from '../core/state-tokens.ts'
import { replaceDebt } from '../money/debts.ts'
import { addDeviceEvent } from '../stock/changes/events.ts'
import { readDevice } from '../stock/devices.ts'
import { applyUnitEvents } from '../stock/moves.ts'
import { type Approver, checkOwnerPin, requireOwnerPin } from '../stock/price-rules.ts'
import { describeUnit, readUnit } from '../stock/units.ts'
import {
  describeRepair,
  type Repair,
  readOpenRepair,
  refuseIfAtLab,
  repairDocument,
  repairEntry,
  setRepairStatus,
} from './progress.ts'
import { belongsToRepairSql } from './repair-sql.ts'
import { readRepairDetails } from './repairs.ts'

/**
 * Closes a repair when the phone is given back, fixed or not. Only then do its parts leave the stock, and only then is its income
 * included in the profit.
 */
export const closing = defineRoutes((on) => {
  on.post(
    '/repairs/:id/deliver',
    { who: shopStaff, idempotent: true, prepare: checkOwnerPin },
    async (tx, asker, { id, ...handover }, approver) => {
      if (asker.user.role === 'technician') throw new Refusal('technician_gives_back')
      await closeRepair(tx, asker, await readOpenRepair(tx, asker.shop, id), handover, approver)
    },
  )
  on.post('/devices/:id/events', { who: shopStaff, idempotent: true }, addEventOrCloseRepair)
})

type Handover = Omit<RequestTo<'POST /repairs/:id/deliver'>, 'id' | 'approval_pin'> & { note?: string | null }

/** Closes the repair of a customer's phone, which he gets back, or of the shop's own, which returns to stock. */
async function closeRepair(
  tx: Transaction,
  asker: Asker,
  repair: Repair,
  handover: Handover,
  approver?: Approver | null,
) {
  refuseIfAtLab(repair)
  checkStateToken(handover.bill_token, repair.bill_token)
  if (repairStage(repair.status) !== 'ready') throw new Refusal('repair_not_ready', { no: repair.no })
  if (handover.from_khata && (await readRepairDetails(tx, asker, repair.id)).khata < handover.from_khata)
    throw new Refusal('customer_money_used')

  const { party_id: customerId } = repair
  const paid = customerId ? toPaisa(handover.paid) : 0
  const outsideCost = customerId ? 0 : toPaisa(handover.outside_cost ?? 0)
  const usedParts = await removePartsFromStock(tx, asker, repair)
  if (customerId) await checkBillPrice(tx, asker, repair, usedParts, approver)
  const cashAccountId = await findOrCreateCashAccount(tx, asker.shop, asker.day, null)
  if (customerId) {
    await postRepairClosing(
      tx,
      asker,
      repair,
      customerId,
      { bill: repair.total_paisa, paid, parts: usedParts.cost },
      [...usedParts.lines, debit({ cash: cashAccountId, reason: 'repairs' }, paid)],
    )
  } else {
    await returnToStock(tx, asker, repair, { repairCost: usedParts.cost + outsideCost, note: handover.note })
    await postEntry(tx, asker, repairEntry(repair, null), [
      debit({ unit: repair.device_id! }, usedParts.cost + outsideCost),
      ...usedParts.lines,
      credit({ cash: cashAccountId, reason: 'repair_parts' }, outsideCost),
    ])
  }
  await tx.run(sql`
    update repair_job set paid_paisa = ${paid}, parts_cost_paisa = ${usedParts.cost}, outside_cost_paisa = ${outsideCost},
      warranty_days = ${handover.warranty_days ?? null}, paid_before_reopening_paisa = null
    where shop_id = ${asker.shop} and id = ${repair.id}`)
  await setRepairStatus(tx, asker, repair, 'delivered', handover.note)
  await logActivity(tx, asker, {
    action: 'deliver',
    entity: 'repair',
    ref: customerId ? repair.no : `${repair.no} · ${repair.device_desc}`,
    // Log the total of the bill. For a phone of the shop, which has no bill, log what was paid for the repair in cash.
    ...((customerId || outsideCost > 0) && { amount_paisa: customerId ? repair.total_paisa : outsideCost }),
  })
}

/**
 * Applies the shop's rules for low prices to the total of the bill. With the owner's PIN, any total is allowed, for example 0 for a
 * repair under warranty. `partSums`: what the used parts have cost together, and the sum of their lowest allowed prices.
 */
async function checkBillPrice(
  tx: Transaction,
  asker: Asker,
  repair: Repair,
  partSums: Record<'lowest' | 'cost', Paisa>,
  approver: Approver | null | undefined,
) {
  const billTotal = repair.total_paisa
  const offer = { entity: 'repair', name: repair.no, paisa: billTotal } as const
  const limits = { below_asking: partSums.lowest, below_cost: partSums.cost + repair.lab_charges_paisa }
  const isLowPriceAllowed = (await readShopSettings(tx, asker.shop)).sale_rules.below_asking === 'allow'
  const needsOwnerPin =
    billTotal < limits.below_cost || (billTotal < limits.below_asking && !isLowPriceAllowed)
  const approvingOwner = needsOwnerPin ? await requireOwnerPin(tx, asker, offer, approver) : null
  await saveSecurityEvents(
    tx,
    asker,
    (['below_asking', 'below_cost'] as const)
      .filter((kind) => billTotal < limits[kind])
      .map((kind) => ({
        ...describeRepair(repair),
        kind,
        before: toRupees(limits[kind]),
        after: toRupees(billTotal),
        approved_by: approvingOwner?.name ?? null,
        amount_paisa: billTotal - limits[kind],
      })),
  )
}

/** Closes the repair of a phone that wasn't fixed. The customer pays nothing, and the shop owes him his advance. */
export async function returnUnrepaired(
  tx: Transaction,
  asker: Asker,
  repair: Repair,
  note: string | null = null,
) {
  refuseIfAtLab(repair)
  if (repair.party_id)
    await postRepairClosing(tx, asker, repair, repair.party_id, { bill: 0, paid: 0, parts: 0 }, [])
  else await returnToStock(tx, asker, repair, { note })
  await setRepairStatus(tx, asker, repair, 'returned_unrepaired', note)
}

/** Posts a customer's repair when it is closed. Until then, the advance and the labs' charges are in the account `suspense`. */
async function postRepairClosing(
  tx: Transaction,
  asker: Asker,
  repair: Repair,
  customerId: string,
  { bill: billTotal, paid, parts: partsCost }: Record<'bill' | 'paid' | 'parts', Paisa>,
  stockAndCashLines: JournalLine[],
) {
  const khataAccount = { party: customerId, movement: 'repairs' } as const
  const totalPaid = repair.advance_paisa + paid
  await postEntry(tx, asker, repairEntry(repair, customerId), [
    debit(khataAccount, billTotal),
    credit('repair_income', billTotal),
    debit('suspense', repair.advance_paisa),
    credit(khataAccount, totalPaid),
    debit('repair_income', partsCost + repair.lab_charges_paisa),
    credit('suspense', repair.lab_charges_paisa),
    ...stockAndCashLines,
  ])
  // A reopened repair has a debt already.
  await replaceDebt(tx, asker, repair.id, {
    type: 'repair',
    document: repair,
    party: customerId,
    amount_paisa: billTotal - totalPaid,
  })
}

/** Takes the bill's parts out of stock. Returns their cost, their lowest price, and their lines for the journal. */
async function removePartsFromStock(tx: Transaction, asker: Asker, repair: Repair) {
  const isOfRepairSql = sql`shop_id = ${asker.shop} and job_id = ${repair.id}`
  const parts = await tx.list<{ position: number; item: string; out: number; lowest_paisa: Paisa }>(sql`
    select position, item_id as item, qty as out,
      qty * coalesce((select min_price_paisa from item where shop_id = part.shop_id and id = item_id), 0) as lowest_paisa
    from repair_part part where ${isOfRepairSql} and item_id is not null order by position`)
  const cause = { reason: 'repair', document: repairDocument(repair), party: repair.party_id } as const
  const moves = await moveItems(tx, asker, cause, parts)
  for (const [{ position }, { value_paisa }] of assignMovesToLines(parts, moves))
    await tx.run(sql`
      update repair_part set cost_paisa = ${0 - value_paisa} where ${isOfRepairSql} and position = ${position}`)
  return {
    cost: 0 - sumOf(moves, (move) => move.value_paisa),
    lowest: sumOf(parts, (part) => part.lowest_paisa),
    lines: moves.map(({ item, value_paisa }) => debit({ item }, value_paisa)),
  }
}

/**
 * Puts a phone of the shop back on the shelf after a repair. `repairCost`: what the repair cost. Absent: the phone wasn't fixed.
 */
async function returnToStock(
  tx: Transaction,
  asker: Asker,
  repair: Repair,
  { repairCost, note }: { repairCost?: Paisa; note: string | null | undefined },
) {
  const unit = await readUnit(tx, asker.shop, repair.device_id!)
  const newCost = unit.cost_paisa + (repairCost ?? 0)
  await applyUnitEvents(tx, asker, [
    {
      unit,
      type: 'repair_returned',
      document: repairDocument(repair),
      changes: repairCost === undefined ? { status: 'faulty' } : { faults: [], cost_paisa: newCost },
      amount_paisa: repairCost || null,
      data: { note },
    },
  ])
  // Tell the owner if the phone now costs more than its asking price.
  if (repairCost && unit.asking_paisa !== null && newCost > unit.asking_paisa)
    await saveSecurityEvents(tx, asker, [
      {
        ...describeUnit(unit),
        kind: 'stock_adjust',
        before: toRupees(unit.cost_paisa),
        after: toRupees(newCost),
        reason: repair.no,
        amount_paisa: unit.asking_paisa - newCost,
      },
    ])
}

/**
 * Records an event of a unit. If the unit is in repair, the event "back from repair" closes the repair: as fixed, unless a lab has
 * given up on the unit and nobody has fixed it since.
 */
async function addEventOrCloseRepair(
  tx: Transaction,
  asker: Asker,
  request: RequestTo<'POST /devices/:id/events'>,
) {
  const openRepair =
    request.type === 'repair_returned' &&
    (await tx.find<{ id: string; is_given_up: boolean }>(sql`
      select id, status <> 'repaired' and exists (
        select from lab_trip trip where ${belongsToRepairSql('trip')} and outcome = 'not_fixed'
      ) as is_given_up
      from repair_job where shop_id = ${asker.shop} and device_id = ${request.id} and closed_on is null`))
  if (!openRepair) return addDeviceEvent(tx, asker, request)

  const repair = await readOpenRepair(tx, asker.shop, openRepair.id)
  if (openRepair.is_given_up) {
    await returnUnrepaired(tx, asker, repair, request.note)
    await logActivity(tx, asker, { action: 'status', entity: 'repair', ref: repair.no })
  } else await closeRepair(tx, asker, { ...repair, status: 'repaired' }, { paid: 0, note: request.note })
  return readDevice(tx, asker.shop, request.id)
}
