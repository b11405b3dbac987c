import { randomUUID } from 'node:crypto'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import { carryItem } from '../../accessories/items.ts'
import { listItemBlockers, moveItems } from '../../accessories/moves.ts'
import type { ItemCause } from '../../accessories/plan-moves.ts'
import { credit, debit, post } from '../../books/ledger.ts'
import { carryNames } from '../../catalogue/catalogue.ts'
import { logActivity } from '../../core/activity.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import type { Asker, RequestTo } from '../../core/http/requests.ts'
import { nextNumber } from '../../core/numbers.ts'
import { learnDeliveries, listOwedBySellers, listThingsInBox } from '../box-items.ts'
import { type NewUnit, takeIn } from '../intake.ts'
import { listMovedUnits, numbersOf, recordUnitEvents } from '../moves.ts'
import {
  detailColumns,
  nameOf,
  readUnits,
  refuseTakenNumbers,
  type Unit,
  type UnitDetails,
} from '../units.ts'

/** What moves. Each shop has a record of its own for it: `to_…` are the receiver's. */
interface Line {
  label: string
  device_id: string | null
  to_device_id: string | null
  item_id: string | null
  to_item_id: string | null
  qty: number
  cost_paisa: Paisa
}

type Transfer = Awaited<ReturnType<typeof beginTransfer>>

/** Moves goods and their value out of one shop's books and into the other's. Nothing is sold, and no money moves. */
export async function sendGoods(
  tx: Transaction,
  from: Asker,
  to: Asker,
  request: RequestTo<'POST /transfers'>,
) {
  if (!request.devices.length && !request.items.length) throw new Refusal('nothing_to_send')
  const transfer = await beginTransfer(tx, from, to, request.note)
  const units = await readUnits(tx, from.shop, [...new Set(request.devices)])
  return endTransfer(tx, transfer, [
    ...(await sendUnits(tx, transfer, units)),
    ...(await sendItems(tx, transfer, request.items)),
  ])
}

async function sendUnits(tx: Transaction, transfer: Transfer, units: Unit[]): Promise<Line[]> {
  const { from, to, document, fromShop } = transfer
  await letUnitsGo(tx, transfer, units)
  const ids = units.map(({ id }) => id)
  const things = await listThingsInBox(tx, from.shop, ids)
  const owed = await listOwedBySellers(tx, from.shop, ids)
  const arriving: NewUnit[] = []
  for (const unit of units) {
    const details = Object.fromEntries(detailColumns.map((column) => [column, unit[column]])) as UnitDetails
    arriving.push({
      device: { ...details, ...(await carryNames(tx, to, unit)), barcode: unit.barcode, location: null },
      cost_paisa: unit.cost_paisa,
      asking_paisa: unit.asking_paisa,
      verification_status: unit.verification_status,
      accessories: [
        ...things.map((thing) => ({ ...thing, came_with: true, pending_from: 'none' as const })),
        ...owed,
      ].filter(({ device_id }) => device_id === unit.id),
    })
  }
  const arrived = await takeIn(tx, to, { document, data: fromShop }, arriving)
  return units.map((unit, at) => unitLine(unit, arrived[at]!.id))
}

const letUnitsGo = (tx: Transaction, { from, document, toShop }: Transfer, units: Unit[]) =>
  recordUnitEvents(
    tx,
    from,
    units.map((unit) => ({ unit, type: 'transferred_out', document, data: toShop })),
  )

const unitLine = (unit: Unit, there: string): Line => ({
  label: nameOf(unit),
  device_id: unit.id,
  to_device_id: there,
  item_id: null,
  to_item_id: null,
  qty: 1,
  cost_paisa: unit.cost_paisa,
})

async function sendItems(
  tx: Transaction,
  transfer: Transfer,
  items: { id: string; qty: number }[],
): Promise<Line[]> {
  const { from, to, itemCause } = transfer
  const gone = await moveItems(
    tx,
    from,
    itemCause,
    items.map(({ id, qty }) => ({ item: id, out: qty })),
  )
  const lines: Line[] = []
  for (const { item, qty_delta, value_paisa } of gone) {
    const { id, label } = await carryItem(tx, from.shop, to.shop, item)
    const moved = { qty: -qty_delta, cost_paisa: Math.abs(value_paisa) }
    lines.push({ label, device_id: null, to_device_id: null, item_id: item, to_item_id: id, ...moved })
  }
  await moveItems(
    tx,
    to,
    itemCause,
    lines.map((line) => ({
      item: line.to_item_id!,
      in: line.qty,
      value_paisa: line.cost_paisa,
      source: 'transfer',
    })),
  )
  return lines
}

/**
 * A transfer the other way, at the same cost. Pieces come back into their batches, and a unit into the round that it
 * left: with its seller, its ID check and its age.
 */
export async function sendBack(
  tx: Transaction,
  home: Asker,
  branch: Asker,
  sent: { id: string; no: string },
  reason: string,
) {
  const left = await listMovedUnits(tx, home.shop, sent.id)
  const came = await listMovedUnits(tx, branch.shop, sent.id)
  const movedOn = [...came, ...left].find(({ moved_on }) => moved_on)
  const [itemGone] = await listItemBlockers(tx, branch.shop, sent.id)
  const what = movedOn ? nameOf(movedOn.unit) : itemGone?.phone
  if (what) throw new Refusal('moved_on_in_branch', { what })

  const carried = await tx.list<Line>(sql`
    select label, to_device_id as device_id, device_id as to_device_id, to_item_id as item_id, item_id as to_item_id, qty, cost_paisa
    from branch_transfer_line where shop_id = ${home.shop} and transfer_id = ${sent.id} order by position`)
  // A unit's purchase price may have been corrected where it now is.
  const lines = carried.map((line) => ({
    ...line,
    cost_paisa: came.find(({ unit }) => unit.id === line.device_id)?.unit.cost_paisa ?? line.cost_paisa,
  }))
  const costOf = ({ id }: Unit) => lines.find((line) => line.to_device_id === id)!.cost_paisa

  const transfer = await beginTransfer(tx, branch, home, `${sent.no}: ${reason}`)
  const { document, fromShop, itemCause } = transfer
  for (const { unit } of left) await refuseTakenNumbers(tx, home.shop, numbersOf(unit), unit.id)
  await letUnitsGo(
    tx,
    transfer,
    came.map(({ unit }) => unit),
  )
  await recordUnitEvents(
    tx,
    home,
    left.map(({ unit }) => ({
      unit,
      type: 'transferred_in',
      document,
      changes: { cost_paisa: costOf(unit) },
      amount_paisa: costOf(unit),
      data: fromShop,
    })),
  )
  const places = carried.flatMap((line) =>
    line.device_id ? { here: line.to_device_id!, there: line.device_id } : [],
  )
  await learnDeliveries(tx, home.shop, branch.shop, places)
  for (const asker of [branch, home]) {
    const moves = await tx.list<{ undo: string }>(sql`
      select id as undo from item_movement where shop_id = ${asker.shop} and document_id = ${sent.id} order by seq desc`)
    await moveItems(tx, asker, itemCause, moves)
  }
  const back = await endTransfer(tx, transfer, lines)
  await tx.run(sql`
    update branch_transfer set undone_by_id = ${back.id}, undo_reason = ${reason} where shop_id = ${home.shop} and id = ${sent.id}`)
  await logActivity(tx, home, { action: 'reverse', entity: 'branch_transfer', ref: sent.no })
  return back
}

async function beginTransfer(tx: Transaction, from: Asker, to: Asker, note: string | null) {
  const { from_shop, to_shop, first } = await tx.one<Record<'from_shop' | 'to_shop' | 'first', string>>(sql`
    select (select name from shop where id = ${from.shop}) as from_shop, (select name from shop where id = ${to.shop}) as to_shop,
      (select id from shop where business_id = ${from.business} order by created_at, id limit 1) as first`)
  // One count for all branches: a shop's list holds its own transfers and the others'.
  const document = {
    type: 'branch_transfer',
    id: randomUUID(),
    no: await nextNumber(tx, first, 'branch_transfer', 'BT'),
  } as const
  await tx.run(sql`
    insert into branch_transfer (shop_id, id, no, to_shop_id, day, at, note, user_id)
    values (${from.shop}, ${document.id}, ${document.no}, ${to.shop}, ${from.day}, ${from.at}, ${note}, ${from.user.id})`)
  const itemCause: ItemCause = { reason: 'adjust', document, note, onlyOnHand: true }
  return { from, to, document, itemCause, fromShop: { from_shop }, toShop: { to_shop } }
}

/** Keeps the lines, and books them in both shops. */
async function endTransfer(
  tx: Transaction,
  { from, to, document, fromShop, toShop }: Transfer,
  lines: Line[],
) {
  const rows = lines.map((line, position) => ({
    ...line,
    position,
    shop_id: from.shop,
    to_shop_id: to.shop,
    transfer_id: document.id,
  }))
  await tx.run(sql`
    insert into branch_transfer_line select * from jsonb_populate_recordset(null::branch_transfer_line, ${JSON.stringify(rows)}::jsonb)`)
  const total = sumOf(lines, (line) => line.cost_paisa)
  const goods = (unit: string | null, item: string | null) => (unit ? { unit } : { item: item! })
  await post(tx, from, { type: 'branch_transfer', document, memo: toShop.to_shop }, [
    debit('branch_transfer', total),
    ...lines.map((line) => credit(goods(line.device_id, line.item_id), line.cost_paisa)),
  ])
  await post(tx, to, { type: 'branch_transfer', document, memo: fromShop.from_shop }, [
    ...lines.map((line) => debit(goods(line.to_device_id, line.to_item_id), line.cost_paisa)),
    credit('branch_transfer', total),
  ])
  await logActivity(tx, from, {
    action: 'create',
    entity: 'branch_transfer',
    ref: document.no,
    amount_paisa: total,
  })
  return { id: document.id }
}
