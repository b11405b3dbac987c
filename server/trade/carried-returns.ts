import type { Day } from '../../contract/days.ts'
import { type Paisa, sumOf, toRupees } from '../../contract/money.ts'
import type { LineTotals } from '../../contract/trade/sale-totals.ts'
import { debit, type JournalLine } from '../books/ledger.ts'
import { rawSql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker } from '../core/http/requests.ts'
import { deleteDebt, type NewDebt, replaceDebt } from '../money/debts.ts'
import type { BillKind } from './bill-kinds.ts'
import { paidUpfrontForReturnedPaisaSql, withDebt } from './bill-sql.ts'
import { updateReturnTotals } from './returns/sums.ts'

/*
 * When a bill with returned goods is edited, its returns move to the new bill. Call `carryReturnedGoods` before the old bill is
 * reversed, and `moveReturnsToNewBill` after the new one is saved.
 */

interface CarriedLine {
  device_id: string | null
  item_id: string | null
  movement_id: string | null
  /** The quantity times the price. `discount_paisa` is the line's share of the bill's discount. */
  amount_paisa: Paisa
  discount_paisa: Paisa
  tax_rate: number
  tax_inclusive: boolean
  tax_paisa: Paisa
  /** The line's part of the bill's total. */
  worth_paisa: Paisa
  /** The cost of the line's goods in the books. */
  cost_paisa: Paisa
}

export interface CarriedReturns {
  lines: CarriedLine[]
  /** How much of the money paid with the bill belongs to the returned `lines`. */
  paid_paisa: Paisa
  returns: { id: string; at: Date; to_khata_paisa: Paisa; cancelled_debt_paisa: Paisa }[]
  /** The old bill's number, party and day. An edit can't change the party or the day while a return exists. */
  no: string
  party_id: string | null
  day: Day
}

const amountColumnsSql = {
  sale: sql`qty * unit_price_paisa as amount_paisa, discount_paisa, tax_rate, tax_inclusive, tax_paisa,
    net_total_paisa as worth_paisa, cost_paisa`,
  purchase: sql`qty * unit_cost_paisa as amount_paisa, qty * unit_cost_paisa - net_cost_paisa as discount_paisa,
    0 as tax_rate, false as tax_inclusive, 0 as tax_paisa, landed_cost_paisa as worth_paisa, landed_cost_paisa as cost_paisa`,
}

/**
 * For an edited bill with returned goods: assigns the history of these goods to the new version of the bill. Reversing the old
 * version then doesn't move them.
 */
export async function carryReturnedGoods(
  tx: Transaction,
  shop: string,
  kind: BillKind,
  oldBillId: string,
  newBill: { id: string; no: string },
): Promise<CarriedReturns | undefined> {
  const lines = await tx.list<CarriedLine>(sql`
    select device_id, item_id, movement_id, ${amountColumnsSql[kind]}
    from ${rawSql(kind)}_line where shop_id = ${shop} and ${rawSql(kind)}_id = ${oldBillId} and return_id is not null order by position`)
  if (!lines.length) return undefined
  const bill = await tx.one<Omit<CarriedReturns, 'lines' | 'returns'>>(sql`
    select no, ${rawSql(kind)}.party_id, ${rawSql(kind)}.day, ${paidUpfrontForReturnedPaisaSql(kind)} as paid_paisa
    from ${rawSql(kind)} ${withDebt(kind)} where ${rawSql(kind)}.shop_id = ${shop} and id = ${oldBillId}`)
  const returns = await tx.list<CarriedReturns['returns'][number]>(sql`
    select id, at, to_khata_paisa, cancelled_debt_paisa from bill_return
    where shop_id = ${shop} and ${rawSql(kind)}_id = ${oldBillId} and voided_at is null order by at, no`)

  const unitIds = lines.flatMap((line) => line.device_id ?? [])
  // Assign only a unit's events from before its return to the new bill. An earlier edit may have added the returned unit to the
  // old bill again.
  const isCarriedSql = sql`document_id = ${oldBillId} and exists (
    select from device_event back where back.shop_id = device_event.shop_id and back.device_id = device_event.device_id
      and back.document_id = any(${returns.map(({ id }) => id)}::uuid[]) and back.seq > device_event.seq)`
  await tx.run(sql`
    update item_movement set document_id = ${newBill.id}, document_no = ${newBill.no}
    where shop_id = ${shop} and id = any(${lines.flatMap((line) => line.movement_id ?? [])}::uuid[])`)
  await tx.run(sql`
    update device_event set
      document_no = case when ${isCarriedSql} then ${newBill.no} else document_no end,
      document_id = case when ${isCarriedSql} then ${newBill.id} else document_id end,
      -- Each event also stores from which purchase the unit came. Replace the id of the edited purchase there, too.
      before = case before ->> 'source_id' when ${oldBillId} then before || ${JSON.stringify({ source_id: newBill.id })}::jsonb else before end
    where shop_id = ${shop} and device_id = any(${unitIds}::uuid[]) and (document_id = ${oldBillId} or before ->> 'source_id' = ${oldBillId})`)
  await tx.run(sql`
    update device set source_id = ${newBill.id} where shop_id = ${shop} and id = any(${unitIds}::uuid[]) and source_id = ${oldBillId}`)
  return { ...bill, lines, returns }
}

/** Refuses an edit that changes the party or the day, because the returns were posted for the old ones. */
export function refuseOtherPartyOrDay(carriedReturns: CarriedReturns, party: string | null, day: Day) {
  if (carriedReturns.party_id !== party || carriedReturns.day !== day)
    throw new Refusal('returned_holds_terms', { no: carriedReturns.no })
}

export const carriedLineTotals = ({ lines }: CarriedReturns): LineTotals[] =>
  lines.map((line) => ({
    amount: toRupees(line.amount_paisa),
    discount: toRupees(line.discount_paisa),
    rate: line.tax_rate,
    inclusive: line.tax_inclusive,
    tax: toRupees(line.tax_paisa),
    net_total: toRupees(line.worth_paisa),
  }))

/**
 * Journal lines for the goods that were returned before the bill was edited. The edit reverses the whole old version, so the new
 * version must post these goods again.
 */
export const carriedGoodsEntryLines = (
  direction: 'in' | 'out',
  carriedReturns: CarriedReturns | undefined,
): JournalLine[] =>
  (carriedReturns?.lines ?? []).map(({ device_id: unit, item_id: item, cost_paisa }) =>
    debit(unit ? { unit } : item ? { item } : 'purchases', direction === 'in' ? cost_paisa : -cost_paisa),
  )

/** The part of the returns that was credited to the khata, and that reduces what is owed on the bill. */
export const returnedToKhataPaisa = (carriedReturns: CarriedReturns | undefined): Paisa =>
  sumOf(carriedReturns?.returns ?? [], (billReturn) => billReturn.to_khata_paisa)

/** Moves the debt from the edited bill, `id`, to the new one, or deletes it if the new bill has none. */
export async function moveDebtToNewBill(
  tx: Transaction,
  asker: Asker,
  { id, carriedReturns }: { id: string; carriedReturns?: CarriedReturns | undefined },
  debt: NewDebt | null,
) {
  if (!debt) return deleteDebt(tx, asker, id)
  // If the edited bill leaves a credit, the credit dates from the last return, not from the edit.
  const at = carriedReturns?.returns.at(-1)?.at ?? asker.at
  const due = await replaceDebt(tx, { ...asker, at }, id, debt)
  if (carriedReturns) await saveCancelledDebts(tx, asker.shop, carriedReturns, due)
}

/** Saves how much of each return paid off the bill's open amount, oldest return first. The rest of a return is a credit. */
async function saveCancelledDebts(tx: Transaction, shop: string, { returns }: CarriedReturns, due: Paisa) {
  let remainingAmount = due + sumOf(returns, (billReturn) => billReturn.cancelled_debt_paisa)
  for (const { id, to_khata_paisa } of returns) {
    const cancelledDebt = Math.max(0, Math.min(to_khata_paisa, remainingAmount))
    remainingAmount -= cancelledDebt
    await tx.run(
      sql`update bill_return set cancelled_debt_paisa = ${cancelledDebt} where shop_id = ${shop} and id = ${id}`,
    )
  }
}

/** Moves the returned lines and their returns to the new bill. */
export async function moveReturnsToNewBill(
  tx: Transaction,
  shop: string,
  kind: BillKind,
  oldBillId: string,
  newBillId: string,
) {
  await moveReturnedLines(tx, shop, kind, oldBillId, newBillId)
  await tx.run(sql`
    update bill_return set ${rawSql(kind)}_id = ${newBillId}
    where shop_id = ${shop} and ${rawSql(kind)}_id = ${oldBillId} and voided_at is null`)
  if (kind === 'sale')
    await tx.run(
      sql`update loan set invoice_id = ${newBillId} where shop_id = ${shop} and invoice_id = ${oldBillId} and status = 'sold'`,
    )
  for (const id of [oldBillId, newBillId]) await updateReturnTotals(tx, shop, kind, id)
}

/**
 * Moves the returned lines to the new bill. The old bill keeps copies that have no link to the goods, so that its lines still add
 * up to its total.
 */
async function moveReturnedLines(
  tx: Transaction,
  shop: string,
  kind: BillKind,
  oldBillId: string,
  newBillId: string,
) {
  const billColumn = rawSql(`${kind}_id`)
  const linesTable = rawSql(`${kind}_line`)
  const { count } = await tx.one<{ count: number }>(
    sql`select count(*) as count from ${linesTable} where shop_id = ${shop} and ${billColumn} = ${newBillId}`,
  )
  const clearedReferences = {
    device_id: null,
    round: null,
    item_id: null,
    movement_id: null,
    return_id: null,
  }
  await tx.run(sql`
    with moved as (
      update ${linesTable} set ${billColumn} = ${newBillId}, position = position + ${count}, is_void = false
      where shop_id = ${shop} and ${billColumn} = ${oldBillId} and return_id is not null returning *
    )
    insert into ${linesTable} select copy.* from moved cross join lateral jsonb_populate_record(null::${linesTable},
      to_jsonb(moved) || ${JSON.stringify({ ...clearedReferences, [`${kind}_id`]: oldBillId, is_void: true })}::jsonb || jsonb_build_object(
        'id', gen_random_uuid(), 'position', position - ${count},
        'label', concat_ws(' ', label, (select '(' || imei1 || ')' from device where device.shop_id = moved.shop_id and device.id = device_id))
      )) copy`)
}
