import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import { isOnShelf } from '../../../contract/stock/values.ts'
import { findOrCreateBranchItems, hideUnusedItems } from '../../accessories/branch-items.ts'
import { listItemBlockers, moveItems } from '../../accessories/moves.ts'
import type { ItemCause } from '../../accessories/plan-moves.ts'
import { credit, debit, postEntry } from '../../books/ledger.ts'
import { findOrCreateOwnCatalogueIds } from '../../catalogue/catalogue.ts'
import { logActivity } from '../../core/activity.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { allocateDocumentNumber } from '../../core/document-numbers.ts'
import { Refusal } from '../../core/http/refusal.ts'
import type { Asker, RequestTo } from '../../core/http/requests.ts'
import { copyBoxItemDeliveriesToHome, listBoxItems, listBoxItemsOwedBySellers } from '../box-items.ts'
import { linkBranchRounds } from '../branch-rounds.ts'
import { type NewUnit, receiveUnits } from '../intake.ts'
import { applyUnitEvents, listMovedUnits, numbersOf, undoUnitMoves } from '../moves.ts'
import { blocksNumberReuseSql } from '../unit-sql.ts'
import {
  describeUnitState,
  detailColumns,
  formatUnitName,
  listUnits,
  matchesNumbersSql,
  readUnits,
  type Unit,
  type UnitDetails,
} from '../units.ts'

/** One line of a transfer. Each shop has its own record of the goods: the `to_…` fields belong to the receiver. */
interface TransferLine {
  label: string
  device_id: string | null
  to_device_id: string | null
  item_id: string | null
  to_item_id: string | null
  qty: number
  cost_paisa: Paisa
}

type Transfer = Awaited<ReturnType<typeof createTransfer>>

/** Moves goods and their value from one shop's books to the other's. This is not a sale, and no money moves. */
export async function sendGoods(
  tx: Transaction,
  from: Asker,
  to: Asker,
  request: RequestTo<'POST /transfers'>,
) {
  if (!request.devices.length && !request.items.length) throw new Refusal('nothing_to_send')
  const transfer = await createTransfer(tx, from, to, request.note)
  const units = await readUnits(tx, from.shop, [...new Set(request.devices)])
  return bookTransferLines(tx, transfer, [
    ...(await sendUnits(tx, transfer, units)),
    ...(await sendItems(tx, transfer, request.items)),
  ])
}

/**
 * Moves units from one shop's stock into the other's. A unit that the receiving shop had once sent away goes back to its old record
 * there.
 */
async function sendUnits(tx: Transaction, transfer: Transfer, units: Unit[]): Promise<TransferLine[]> {
  const { from, to, document, departureData } = transfer
  const returningUnits = await listReturningUnits(tx, from, to, units)
  const numbers = units.flatMap((unit) => {
    const returningUnit = returningUnits.get(unit)
    return numbersOf(returningUnit ? { ...returningUnit.record, ...returningUnit.changes } : unit)
  })
  const [unitWithSameNumber] = await listUnits(
    tx,
    to.shop,
    sql`${matchesNumbersSql(to.shop, numbers)} and ${blocksNumberReuseSql} limit 1`,
  )
  if (unitWithSameNumber)
    throw new Refusal('already_in_branch', {
      branch: departureData.to_shop,
      ...describeUnitState(unitWithSameNumber),
    })
  await applyUnitEvents(
    tx,
    from,
    units.map((unit) => ({
      unit,
      type: 'transferred_out',
      document,
      data: departureData,
      // Save the present details in the history. When the unit comes back, they show what other branches have changed.
      changes: { ...detailsOf(unit), asking_paisa: unit.asking_paisa },
    })),
  )
  await receiveReturningUnits(tx, transfer, returningUnits)
  const unitsNewToBranch = units.filter((unit) => !returningUnits.has(unit))
  const arrivedUnits = await receiveNewUnits(tx, transfer, unitsNewToBranch)
  return units.map((unit) => ({
    label: formatUnitName(unit),
    device_id: unit.id,
    to_device_id: (returningUnits.get(unit)?.record ?? arrivedUnits[unitsNewToBranch.indexOf(unit)]!).id,
    item_id: null,
    to_item_id: null,
    qty: 1,
    cost_paisa: unit.cost_paisa,
  }))
}

type ReturningUnits = Map<Unit, { record: Unit; changes: Partial<Unit> }>

/**
 * Finds the units that the receiving branch had earlier sent away itself. Returns the record that this branch still has of each
 * unit, and the details that have changed since then.
 */
async function listReturningUnits(
  tx: Transaction,
  from: Asker,
  to: Asker,
  units: Unit[],
): Promise<ReturningUnits> {
  const rows = await tx.list<{ id: string; record_id: string; details_before: Partial<Unit> }>(sql`
    select unit.id, record.id as record_id, (
      select jsonb_object_agg(name, value) from (
        select distinct on (name) name, value
        from device_event event cross join lateral jsonb_each(before) column_then (name, value)
        where event.shop_id = record.shop_id and device_id = record.id and seq >= (
          select max(seq) from device_event gone
          where gone.shop_id = record.shop_id and gone.device_id = record.id and type = 'transferred_out'
        )
        order by name, seq
      ) earliest
    ) as details_before
    from device unit
    join branch_round here on (here.shop_id, here.device_id, here.round) = (unit.shop_id, unit.id, unit.round)
    join branch_round there using (home_shop_id, home_device_id, home_round)
    join device record on (record.shop_id, record.id, record.round) = (there.shop_id, there.device_id, there.round)
    where unit.shop_id = ${from.shop} and unit.id = any(${units.map(({ id }) => id)}::uuid[])
      and record.shop_id = ${to.shop} and record.status = 'transferred'`)
  const records = await listUnits(
    tx,
    to.shop,
    sql`id = any(${rows.map(({ record_id }) => record_id)}::uuid[])`,
  )
  const returningUnits: ReturningUnits = new Map()
  for (const { id, record_id, details_before } of rows) {
    const unit = units.find((unit) => unit.id === id)!
    const record = records.find((record) => record.id === record_id)!
    const { barcode, location, ...details } = detailsOf(unit)
    const currentDetails = {
      ...details,
      ...(await findOrCreateOwnCatalogueIds(tx, to, unit)),
      asking_paisa: unit.asking_paisa,
    }
    const detailsWhenSent = { ...record, ...details_before }
    const changedDetails = Object.entries(currentDetails).filter(
      ([name, value]) => !isDeepStrictEqual(value, detailsWhenSent[name as keyof typeof currentDetails]),
    )
    returningUnits.set(unit, { record, changes: Object.fromEntries(changedDetails) })
  }
  return returningUnits
}

/**
 * Takes units back into the branch that had once sent them away. They don't start a new round. `record` is the record that this
 * branch still has of a unit, and `changes` are the details that have changed since.
 */
async function receiveReturningUnits(
  tx: Transaction,
  { from, to, document, arrivalData }: Transfer,
  returningUnits: ReturningUnits,
) {
  await applyUnitEvents(
    tx,
    to,
    [...returningUnits].map(([{ status, cost_paisa, verification_status }, { record, changes }]) => ({
      unit: record,
      type: 'transferred_in',
      document,
      changes: { ...changes, status, cost_paisa, verification_status },
      amount_paisa: cost_paisa,
      data: arrivalData,
    })),
  )
  const unitIdPairs = [...returningUnits].map(([unit, { record }]) => ({
    home_unit_id: record.id,
    branch_unit_id: unit.id,
  }))
  await copyBoxItemDeliveriesToHome(tx, to.shop, from.shop, unitIdPairs)
}

/** Adds units to the receiving branch, on a new record or in a new round of an old one. */
async function receiveNewUnits(
  tx: Transaction,
  { from, to, document, arrivalData }: Transfer,
  units: Unit[],
) {
  const ids = units.map(({ id }) => id)
  const boxItems = await listBoxItems(tx, from.shop, ids)
  const owedBoxItems = await listBoxItemsOwedBySellers(tx, from.shop, ids)
  const newUnits: NewUnit[] = []
  for (const unit of units) {
    newUnits.push({
      device: { ...detailsOf(unit), ...(await findOrCreateOwnCatalogueIds(tx, to, unit)), location: null },
      cost_paisa: unit.cost_paisa,
      asking_paisa: unit.asking_paisa,
      verification_status: unit.verification_status,
      status: unit.status,
      accessories: [
        ...boxItems.map((boxItem) => ({ ...boxItem, came_with: true, pending_from: 'none' as const })),
        ...owedBoxItems,
      ].filter(({ device_id }) => device_id === unit.id),
    })
  }
  const arrivedUnits = await receiveUnits(tx, to, { document, data: arrivalData }, newUnits)
  await linkBranchRounds(
    tx,
    from,
    to,
    units.map((sentUnit, index) => ({ sentUnit, receivedUnit: arrivedUnits[index]! })),
  )
  return arrivedUnits
}

const detailsOf = (unit: Unit) =>
  Object.fromEntries(detailColumns.map((column) => [column, unit[column]])) as UnitDetails

/** Moves pieces from one shop's stock into the other's, at the same cost. */
async function sendItems(
  tx: Transaction,
  transfer: Transfer,
  items: { id: string; qty: number }[],
): Promise<TransferLine[]> {
  const { from, to, itemCause } = transfer
  const sentItems = await moveItems(
    tx,
    from,
    itemCause,
    items.map(({ id, qty }) => ({ item: id, out: qty })),
  )
  const branchItems = await findOrCreateBranchItems(
    tx,
    from.shop,
    to.shop,
    sentItems.map(({ item }) => item),
  )
  const lines = sentItems.map(({ item, qty_delta, value_paisa }, index) => ({
    label: branchItems[index]!.label,
    device_id: null,
    to_device_id: null,
    item_id: item,
    to_item_id: branchItems[index]!.id,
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
export async function undoTransfer(
  tx: Transaction,
  home: Asker,
  branch: Asker,
  transferToUndo: { id: string; no: string },
  reason: string,
) {
  const sentUnits = await listMovedUnits(tx, home.shop, transferToUndo.id)
  const receivedUnits = await listMovedUnits(tx, branch.shop, transferToUndo.id)
  // Refuse if a unit was moved since. If its purchase was deleted, `later_move` is `null`, so check the status, too.
  const movedUnit =
    [...receivedUnits, ...sentUnits].find(({ later_move }) => later_move) ??
    receivedUnits.find(({ unit }) => !isOnShelf(unit.status))
  const [itemBlocker] = await listItemBlockers(tx, branch.shop, transferToUndo.id)
  const nameOfMovedGoods = movedUnit ? formatUnitName(movedUnit.unit) : itemBlocker?.phone
  if (nameOfMovedGoods) throw new Refusal('moved_on_in_branch', { what: nameOfMovedGoods })

  const transfer = await createTransfer(tx, branch, home, `${transferToUndo.no}: ${reason}`)
  const lines = await sendUnits(
    tx,
    transfer,
    receivedUnits.map(({ unit }) => unit),
  )
  const items = await tx.list<TransferLine & { item_id: string }>(sql`
    select label, null as device_id, null as to_device_id, to_item_id as item_id, item_id as to_item_id, qty, cost_paisa
    from branch_transfer_line where shop_id = ${home.shop} and transfer_id = ${transferToUndo.id} and item_id is not null
    order by position`)
  // If the transfer `transferToUndo` has itself undone an earlier transfer, send its pieces back as a new movement, at their
  // present cost.
  const undidEarlierTransfer = await tx.find(sql`
    select from item_movement where shop_id = ${home.shop} and document_id = ${transferToUndo.id} and undoes_id is not null limit 1`)
  if (undidEarlierTransfer) {
    const itemsToSend = items.map(({ item_id, qty }) => ({ id: item_id, qty }))
    lines.push(...(await sendItems(tx, transfer, itemsToSend)))
  } else lines.push(...items)
  for (const asker of undidEarlierTransfer ? [] : [branch, home]) {
    const moves = await tx.list<{ undo: string }>(sql`
      select id as undo from item_movement where shop_id = ${asker.shop} and document_id = ${transferToUndo.id} order by seq desc`)
    await moveItems(tx, asker, transfer.itemCause, moves)
  }
  await hideUnusedItems(
    tx,
    home.shop,
    branch.shop,
    lines.flatMap(({ item_id }) => item_id ?? []),
  )
  const returnTransfer = await bookTransferLines(tx, transfer, lines)
  // The branch had already sold some of these units, or returned them to the supplier, before the transfer brought them back.
  // Restore this earlier status.
  const idsOfUnitsGoneBefore = receivedUnits
    .filter(({ before: { status } }) => status === 'sold' || status === 'returned_to_supplier')
    .map(({ unit }) => unit.id)
  for (const { id } of idsOfUnitsGoneBefore.length ? [returnTransfer, transferToUndo] : [])
    await undoUnitMoves(tx, branch, id, { kind: 'correction', reason }, undefined, idsOfUnitsGoneBefore)
  await tx.run(sql`
    update branch_transfer set undone_by_id = ${returnTransfer.id}, undo_reason = ${reason} where shop_id = ${home.shop} and id = ${transferToUndo.id}`)
  await logActivity(tx, home, { action: 'reverse', entity: 'branch_transfer', ref: transferToUndo.no })
  return returnTransfer
}

/** Saves a transfer that has no lines yet, and returns what is needed to move its goods and to book them in both shops. */
async function createTransfer(tx: Transaction, from: Asker, to: Asker, note: string | null) {
  const {
    from_shop,
    to_shop,
    first: numberingShop,
  } = await tx.one<Record<'from_shop' | 'to_shop' | 'first', string>>(sql`
    select (select name from shop where id = ${from.shop}) as from_shop, (select name from shop where id = ${to.shop}) as to_shop,
      (select id from shop where business_id = ${from.business} order by created_at, id limit 1) as first`)
  // All branches share one numbering, because a shop's list shows its own transfers and those of others.
  const document = {
    type: 'branch_transfer',
    id: randomUUID(),
    no: await allocateDocumentNumber(tx, numberingShop, 'branch_transfer', 'BT'),
  } as const
  await tx.run(sql`
    insert into branch_transfer (shop_id, id, no, to_shop_id, day, at, note, user_id)
    values (${from.shop}, ${document.id}, ${document.no}, ${to.shop}, ${from.day}, ${from.at}, ${note}, ${from.user.id})`)
  const itemCause: ItemCause = { reason: 'adjust', document, note, onlyOnHand: true }
  return { from, to, document, itemCause, arrivalData: { from_shop }, departureData: { to_shop } }
}

/** Saves the lines and posts them in the books of both shops. */
async function bookTransferLines(
  tx: Transaction,
  { from, to, document, arrivalData, departureData }: Transfer,
  lines: TransferLine[],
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
  const stockAccount = (unit: string | null, item: string | null) => (unit ? { unit } : { item: item! })
  await postEntry(tx, from, { type: 'branch_transfer', document, memo: departureData.to_shop }, [
    debit('branch_transfer', total),
    ...lines.map((line) => credit(stockAccount(line.device_id, line.item_id), line.cost_paisa)),
  ])
  await postEntry(tx, to, { type: 'branch_transfer', document, memo: arrivalData.from_shop }, [
    ...lines.map((line) => debit(stockAccount(line.to_device_id, line.to_item_id), line.cost_paisa)),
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
