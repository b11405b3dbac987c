import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import { isOnShelf } from '../../../contract/stock/values.ts'
import { listItemBlockers, moveItems } from '../../accessories/moves.ts'
import type { ItemCause } from '../../accessories/plan-moves.ts'
import { addMissingItems, hideUnused } from '../../accessories/same-in-branch.ts'
import { credit, debit, postEntry } from '../../books/ledger.ts'
import { addMissingNames } from '../../catalogue/catalogue.ts'
import { logActivity } from '../../core/activity.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { nextNumber } from '../../core/document-numbers.ts'
import { Refusal } from '../../core/http/refusal.ts'
import type { Asker, RequestTo } from '../../core/http/requests.ts'
import { learnDeliveries, listOwedBySellers, listThingsInBox } from '../box-items.ts'
import { linkBranchRounds } from '../branch-rounds.ts'
import { type NewUnit, receiveUnits } from '../intake.ts'
import { listMovedUnits, numbersOf, recordUnitEvents, undoUnitMoves } from '../moves.ts'
import { holdsNumber } from '../unit-sql.ts'
import {
  describeUnitState,
  detailColumns,
  listUnits,
  matchesNumbers,
  nameOf,
  readUnits,
  type Unit,
  type UnitDetails,
} from '../units.ts'

/** One line of a transfer. Each shop has its own record of the goods: the `to_…` fields belong to the receiver. */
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

/** Moves goods and their value from one shop's books to the other's. This is not a sale, and no money moves. */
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
  const returning = await listReturning(tx, from, to, units)
  const numbers = units.flatMap((unit) => {
    const back = returning.get(unit)
    return numbersOf(back ? { ...back.record, ...back.changes } : unit)
  })
  const [holder] = await listUnits(
    tx,
    to.shop,
    sql`${matchesNumbers(to.shop, numbers)} and ${holdsNumber} limit 1`,
  )
  if (holder) throw new Refusal('already_in_branch', { branch: toShop.to_shop, ...describeUnitState(holder) })
  await recordUnitEvents(
    tx,
    from,
    units.map((unit) => ({
      unit,
      type: 'transferred_out',
      document,
      data: toShop,
      // Save the present details in the history. When the unit comes back, they show what other branches have changed.
      changes: { ...detailsOf(unit), asking_paisa: unit.asking_paisa },
    })),
  )
  await comeBack(tx, transfer, returning)
  const others = units.filter((unit) => !returning.has(unit))
  const arrived = await bringIn(tx, transfer, others)
  return units.map((unit) => ({
    label: nameOf(unit),
    device_id: unit.id,
    to_device_id: (returning.get(unit)?.record ?? arrived[others.indexOf(unit)]!).id,
    item_id: null,
    to_item_id: null,
    qty: 1,
    cost_paisa: unit.cost_paisa,
  }))
}

type Returning = Map<Unit, { record: Unit; changes: Partial<Unit> }>

/**
 * Finds the units that the receiving branch had earlier sent away itself. Returns the record that this branch still has of each
 * unit, and the details that have changed since then.
 */
async function listReturning(tx: Transaction, from: Asker, to: Asker, units: Unit[]): Promise<Returning> {
  const found = await tx.list<{ id: string; there: string; stood: Partial<Unit> }>(sql`
    select unit.id, record.id as there, (
      select jsonb_object_agg(name, value) from (
        select distinct on (name) name, value
        from device_event event cross join lateral jsonb_each(before) column_then (name, value)
        where event.shop_id = record.shop_id and device_id = record.id and seq >= (
          select max(seq) from device_event gone
          where gone.shop_id = record.shop_id and gone.device_id = record.id and type = 'transferred_out'
        )
        order by name, seq
      ) earliest
    ) as stood
    from device unit
    join branch_round here on (here.shop_id, here.device_id, here.round) = (unit.shop_id, unit.id, unit.round)
    join branch_round there using (home_shop_id, home_device_id, home_round)
    join device record on (record.shop_id, record.id, record.round) = (there.shop_id, there.device_id, there.round)
    where unit.shop_id = ${from.shop} and unit.id = any(${units.map(({ id }) => id)}::uuid[])
      and record.shop_id = ${to.shop} and record.status = 'transferred'`)
  const records = await listUnits(tx, to.shop, sql`id = any(${found.map(({ there }) => there)}::uuid[])`)
  const returning: Returning = new Map()
  for (const { id, there, stood } of found) {
    const unit = units.find((unit) => unit.id === id)!
    const record = records.find((record) => record.id === there)!
    const { barcode, location, ...details } = detailsOf(unit)
    const now = { ...details, ...(await addMissingNames(tx, to, unit)), asking_paisa: unit.asking_paisa }
    const left = { ...record, ...stood }
    const changed = Object.entries(now).filter(
      ([name, value]) => !isDeepStrictEqual(value, left[name as keyof typeof now]),
    )
    returning.set(unit, { record, changes: Object.fromEntries(changed) })
  }
  return returning
}

/** Takes units back into the branch that had once sent them away. They don't start a new round. */
async function comeBack(tx: Transaction, { from, to, document, fromShop }: Transfer, returning: Returning) {
  await recordUnitEvents(
    tx,
    to,
    [...returning].map(([{ status, cost_paisa, verification_status }, { record, changes }]) => ({
      unit: record,
      type: 'transferred_in',
      document,
      changes: { ...changes, status, cost_paisa, verification_status },
      amount_paisa: cost_paisa,
      data: fromShop,
    })),
  )
  const places = [...returning].map(([unit, { record }]) => ({ here: record.id, there: unit.id }))
  await learnDeliveries(tx, to.shop, from.shop, places)
}

/** Adds units to the receiving branch, on a new record or in a new round of an old one. */
async function bringIn(tx: Transaction, { from, to, document, fromShop }: Transfer, units: Unit[]) {
  const ids = units.map(({ id }) => id)
  const things = await listThingsInBox(tx, from.shop, ids)
  const owed = await listOwedBySellers(tx, from.shop, ids)
  const arriving: NewUnit[] = []
  for (const unit of units) {
    arriving.push({
      device: { ...detailsOf(unit), ...(await addMissingNames(tx, to, unit)), location: null },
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
  const arrived = await receiveUnits(tx, to, { document, data: fromShop }, arriving)
  await linkBranchRounds(
    tx,
    from,
    to,
    units.map((left, at) => ({ left, came: arrived[at]! })),
  )
  return arrived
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
  const there = await addMissingItems(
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

/** Undoes a transfer by sending the goods back at the same cost. */
export async function sendBack(
  tx: Transaction,
  home: Asker,
  branch: Asker,
  sent: { id: string; no: string },
  reason: string,
) {
  const left = await listMovedUnits(tx, home.shop, sent.id)
  const came = await listMovedUnits(tx, branch.shop, sent.id)
  // Refuse if a unit was moved since. If its purchase was deleted, `moved_on` is `null`, so check the status, too.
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
  const items = await tx.list<Line & { item_id: string }>(sql`
    select label, null as device_id, null as to_device_id, to_item_id as item_id, item_id as to_item_id, qty, cost_paisa
    from branch_transfer_line where shop_id = ${home.shop} and transfer_id = ${sent.id} and item_id is not null
    order by position`)
  // If the transfer `sent` has itself undone an earlier transfer, send its pieces back as a new movement, at their present cost.
  const cameBack = await tx.find(sql`
    select from item_movement where shop_id = ${home.shop} and document_id = ${sent.id} and undoes_id is not null limit 1`)
  if (cameBack) {
    const again = items.map(({ item_id, qty }) => ({ id: item_id, qty }))
    lines.push(...(await sendItems(tx, transfer, again)))
  } else lines.push(...items)
  for (const asker of cameBack ? [] : [branch, home]) {
    const moves = await tx.list<{ undo: string }>(sql`
      select id as undo from item_movement where shop_id = ${asker.shop} and document_id = ${sent.id} order by seq desc`)
    await moveItems(tx, asker, transfer.itemCause, moves)
  }
  await hideUnused(
    tx,
    home.shop,
    branch.shop,
    lines.flatMap(({ item_id }) => item_id ?? []),
  )
  const back = await endTransfer(tx, transfer, lines)
  // The branch had already sold some of these units, or returned them to the supplier, before the transfer brought them back.
  // Restore this earlier status.
  const gone = came
    .filter(({ before: { status } }) => status === 'sold' || status === 'returned_to_supplier')
    .map(({ unit }) => unit.id)
  for (const { id } of gone.length ? [back, sent] : [])
    await undoUnitMoves(tx, branch, id, { cause: 'correction', reason }, undefined, gone)
  await tx.run(sql`
    update branch_transfer set undone_by_id = ${back.id}, undo_reason = ${reason} where shop_id = ${home.shop} and id = ${sent.id}`)
  await logActivity(tx, home, { action: 'reverse', entity: 'branch_transfer', ref: sent.no })
  return back
}

async function beginTransfer(tx: Transaction, from: Asker, to: Asker, note: string | null) {
  const { from_shop, to_shop, first } = await tx.one<Record<'from_shop' | 'to_shop' | 'first', string>>(sql`
    select (select name from shop where id = ${from.shop}) as from_shop, (select name from shop where id = ${to.shop}) as to_shop,
      (select id from shop where business_id = ${from.business} order by created_at, id limit 1) as first`)
  // All branches share one numbering, because a shop's list shows its own transfers and those of others.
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

/** Saves the lines and posts them in the books of both shops. */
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
  await postEntry(tx, from, { type: 'branch_transfer', document, memo: toShop.to_shop }, [
    debit('branch_transfer', total),
    ...lines.map((line) => credit(goods(line.device_id, line.item_id), line.cost_paisa)),
  ])
  await postEntry(tx, to, { type: 'branch_transfer', document, memo: fromShop.from_shop }, [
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
