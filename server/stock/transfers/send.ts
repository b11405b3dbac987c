import { randomUUID } from 'node:crypto'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import { isOnShelf } from '../../../contract/stock/values.ts'
import { carryItems, hideCarried } from '../../accessories/carry.ts'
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
import { listMovedUnits, numbersOf, recordUnitEvents, type UnitEvent } from '../moves.ts'
import { holdsNumber } from '../unit-sql.ts'
import {
  detailColumns,
  goesBy,
  listUnits,
  nameOf,
  readUnits,
  type Unit,
  type UnitDetails,
  wordsFor,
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
  const { from, to, document, toShop } = transfer
  const numbers = units.flatMap(numbersOf)
  const [holder] = await listUnits(tx, to.shop, sql`${goesBy(to.shop, numbers)} and ${holdsNumber} limit 1`)
  if (holder) throw new Refusal('already_in_branch', { branch: toShop.to_shop, ...wordsFor(holder) })
  await recordUnitEvents(
    tx,
    from,
    units.map((unit) => ({ unit, type: 'transferred_out', document, data: toShop })),
  )
  const records = await findRecordsThere(tx, from, to, units)
  await comeBack(tx, transfer, records)
  const others = units.filter((unit) => !records.has(unit))
  const arrived = await bringIn(tx, transfer, others)
  return units.map((unit) => ({
    label: nameOf(unit),
    device_id: unit.id,
    to_device_id: (records.get(unit) ?? arrived[others.indexOf(unit)]!).id,
    item_id: null,
    to_item_id: null,
    qty: 1,
    cost_paisa: unit.cost_paisa,
  }))
}

/**
 * Of units that the other branch once sent away and that nobody has bought since, its own records: found on their way back
 * through the transfers, up to their purchase.
 */
async function findRecordsThere(tx: Transaction, from: Asker, to: Asker, units: Unit[]) {
  const found = await tx.list<{ id: string; there: string }>(sql`
    with recursive stop as (
      select id as unit, shop_id, id, last_seq as seq, round from device
      where shop_id = ${from.shop} and id = any(${units.map(({ id }) => id)}::uuid[])
      union all
      select unit, gone.shop_id, gone.device_id, gone.seq, gone.round
      from stop
      cross join lateral (
        select type, document_id from device_event event
        where event.shop_id = stop.shop_id and device_id = stop.id and event.seq < stop.seq
          and type in ('purchased', 'transferred_in') and not reversed
        order by event.seq desc limit 1
      ) came
      join shop sender on sender.business_id = ${from.business}
      join branch_transfer_line line
        on line.shop_id = sender.id and line.transfer_id = came.document_id and line.to_device_id = stop.id
      join device_event gone
        on gone.shop_id = line.shop_id and gone.device_id = line.device_id and gone.document_id = line.transfer_id
      where came.type = 'transferred_in'
    )
    select distinct unit as id, device.id as there from stop join device using (shop_id, id, round)
    where shop_id = ${to.shop} and status = 'transferred'`)
  const records = await listUnits(tx, to.shop, sql`id = any(${found.map(({ there }) => there)}::uuid[])`)
  return new Map(
    found.map(({ id, there }) => [
      units.find((unit) => unit.id === id)!,
      records.find((record) => record.id === there)!,
    ]),
  )
}

/** Into the round that it left: with its seller, its ID check and its age. What was put right on the way stays so. */
async function comeBack(
  tx: Transaction,
  { from, to, document, fromShop }: Transfer,
  records: Map<Unit, Unit>,
) {
  const events: UnitEvent[] = []
  for (const [unit, record] of records) {
    const { barcode, location, ...details } = detailsOf(unit)
    const { status, cost_paisa, asking_paisa, verification_status } = unit
    events.push({
      unit: record,
      type: 'transferred_in',
      document,
      changes: {
        ...details,
        ...(await carryNames(tx, to, unit)),
        status,
        cost_paisa,
        asking_paisa,
        verification_status,
      },
      amount_paisa: cost_paisa,
      data: fromShop,
    })
  }
  await recordUnitEvents(tx, to, events)
  const places = [...records].map(([unit, record]) => ({ here: record.id, there: unit.id }))
  await learnDeliveries(tx, to.shop, from.shop, places)
}

/** On a record of its own, or in a new round of an old one. */
async function bringIn(tx: Transaction, { from, to, document, fromShop }: Transfer, units: Unit[]) {
  const ids = units.map(({ id }) => id)
  const things = await listThingsInBox(tx, from.shop, ids)
  const owed = await listOwedBySellers(tx, from.shop, ids)
  const arriving: NewUnit[] = []
  for (const unit of units) {
    arriving.push({
      device: { ...detailsOf(unit), ...(await carryNames(tx, to, unit)), location: null },
      cost_paisa: unit.cost_paisa,
      asking_paisa: unit.asking_paisa,
      verification_status: unit.verification_status,
      status: unit.status,
      accessories: [
        ...things.map((thing) => ({ ...thing, came_with: true, pending_from: 'none' as const })),
        ...owed,
      ].filter(({ device_id }) => device_id === unit.id),
    })
  }
  return takeIn(tx, to, { document, data: fromShop }, arriving)
}

const detailsOf = (unit: Unit) =>
  Object.fromEntries(detailColumns.map((column) => [column, unit[column]])) as UnitDetails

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
  const there = await carryItems(
    tx,
    from.shop,
    to.shop,
    gone.map(({ item }) => item),
  )
  const lines = gone.map(({ item, qty_delta, value_paisa }, at) => ({
    label: there[at]!.label,
    device_id: null,
    to_device_id: null,
    item_id: item,
    to_item_id: there[at]!.id,
    qty: -qty_delta,
    cost_paisa: Math.abs(value_paisa),
  }))
  await moveItems(
    tx,
    to,
    itemCause,
    lines.map((line) => ({
      item: line.to_item_id,
      in: line.qty,
      value_paisa: line.cost_paisa,
      source: 'transfer',
    })),
  )
  return lines
}

/** A transfer the other way, at the same cost. Pieces come back into their batches, and units into the round that they left. */
export async function sendBack(
  tx: Transaction,
  home: Asker,
  branch: Asker,
  sent: { id: string; no: string },
  reason: string,
) {
  const left = await listMovedUnits(tx, home.shop, sent.id)
  const came = await listMovedUnits(tx, branch.shop, sent.id)
  // What was deleted since stands nowhere.
  const movedOn =
    [...came, ...left].find(({ moved_on }) => moved_on) ?? came.find(({ unit }) => !isOnShelf(unit.status))
  const [itemGone] = await listItemBlockers(tx, branch.shop, sent.id)
  const what = movedOn ? nameOf(movedOn.unit) : itemGone?.phone
  if (what) throw new Refusal('moved_on_in_branch', { what })

  const transfer = await beginTransfer(tx, branch, home, `${sent.no}: ${reason}`)
  const lines = await sendUnits(
    tx,
    transfer,
    came.map(({ unit }) => unit),
  )
  lines.push(
    ...(await tx.list<Line>(sql`
      select label, null as device_id, null as to_device_id, to_item_id as item_id, item_id as to_item_id, qty, cost_paisa
      from branch_transfer_line where shop_id = ${home.shop} and transfer_id = ${sent.id} and item_id is not null
      order by position`)),
  )
  for (const asker of [branch, home]) {
    const moves = await tx.list<{ undo: string }>(sql`
      select id as undo from item_movement where shop_id = ${asker.shop} and document_id = ${sent.id} order by seq desc`)
    await moveItems(tx, asker, transfer.itemCause, moves)
  }
  await hideCarried(
    tx,
    home.shop,
    branch.shop,
    lines.flatMap(({ item_id }) => item_id ?? []),
  )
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
