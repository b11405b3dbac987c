import type { Day } from '../../contract/days.ts'
import type { EntryType } from '../../contract/money/books.ts'
import { type Paisa, toPaisa } from '../../contract/money.ts'
import {
  blocksNumberReuse,
  type DeviceEventType,
  type DeviceStatus,
  isOwnedByShop,
  leftShopStatuses,
  normalizeSerial,
  shelfStatuses,
} from '../../contract/stock/values.ts'
import { type Reversal, readReversalDays, timestampOn, typeWhenReversed } from '../books/ledger.ts'
import { emptySql, rawSql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker } from '../core/http/requests.ts'
import { type NewSecurityEvent, saveSecurityEvents } from '../core/security-events.ts'
import { isOwnedByShopSql } from './unit-sql.ts'
import {
  describeReservation,
  describeUnit,
  describeUnitState,
  detailColumns,
  findBranchWithUnit,
  formatUnitName,
  listRecordsByNumber,
  listUnits,
  refuseTakenNumbers,
  stateColumns,
  type Unit,
  type UnitDetails,
  type UnitState,
} from './units.ts'

export interface UnitEvent {
  unit: Unit
  type: DeviceEventType
  /** Changes of the unit's fields, in addition to those that every event of this type makes: status, holder, reservation. */
  changes?: Partial<UnitDetails & UnitState>
  document?: { type: EntryType; id: string; no?: string | null }
  /** The buyer, seller or holder. */
  party?: string | null
  amount_paisa?: Paisa | null
  /**
   * Further details for the unit's history, with amounts in rupees. For a cost, set `field` to `cost` or `paid`, and put the
   * amounts in `from` and `to`: only then are they hidden from salesmen.
   */
  data?: object
  /** Default: the day of the request. */
  day?: Day
  /** True if an edited bill makes the event again. The owner's security list has it already. */
  isRepeated?: boolean
}

interface Transition {
  from: readonly Unit['status'][]
  /** The status after the event. `shelf`: faulty if the unit has faults, otherwise in stock. */
  to: DeviceStatus | 'shelf'
  /** True if the event is refused while the unit is reserved, except for a sale to the person for whom it is reserved. */
  mustBeUnreserved?: true
}

const arrivalTransition: Transition = { from: [...leftShopStatuses, 'removed'], to: 'shelf' }

/** The types of events that change a unit's status. All others are allowed in every status. */
const transitions: Partial<Record<DeviceEventType, Transition>> = {
  purchased: arrivalTransition,
  transferred_in: arrivalTransition,
  sold: { from: [...shelfStatuses, 'on_loan'], to: 'sold', mustBeUnreserved: true },
  sale_returned: { from: ['sold'], to: 'shelf' },
  loaned_out: { from: ['in_stock'], to: 'on_loan', mustBeUnreserved: true },
  loan_returned: { from: ['on_loan'], to: 'in_stock' },
  approval_out: { from: ['in_stock'], to: 'with_customer_for_approval', mustBeUnreserved: true },
  approval_returned: { from: ['with_customer_for_approval'], to: 'in_stock' },
  sent_to_repair: { from: shelfStatuses, to: 'in_repair' },
  repair_returned: { from: ['in_repair'], to: 'shelf' },
  marked_faulty: { from: shelfStatuses, to: 'faulty' },
  faulty_cleared: { from: ['faulty'], to: 'in_stock' },
  reserved: { from: ['in_stock'], to: 'in_stock', mustBeUnreserved: true },
  returned_to_supplier: { from: shelfStatuses, to: 'returned_to_supplier', mustBeUnreserved: true },
  // Allow sending faulty units, because the other branch may be able to return them to their supplier.
  transferred_out: { from: shelfStatuses, to: 'transferred', mustBeUnreserved: true },
  used_for_parts: { from: shelfStatuses, to: 'used_for_parts', mustBeUnreserved: true },
}

/**
 * The only function that changes the status and cost of units. A call may contain one event per unit. The caller posts the
 * journal entries.
 */
export async function applyUnitEvents(tx: Transaction, asker: Asker, events: UnitEvent[]) {
  await saveUnitEvents(
    tx,
    asker,
    events.map((event) => ({ ...event, changes: { ...computeNextState(asker, event), ...event.changes } })),
  )
  // Leave out the events that an edited bill repeats, because the owner's security list has them already.
  const newEvents = events.filter(({ isRepeated }) => !isRepeated)
  await saveSecurityEvents(tx, asker, newEvents.flatMap(listSecurityEvents))
}

/** The fields of `UnitEvent.data` that the owner's security list shows, too. */
interface ChangeData {
  field?: string
  from?: string | number | null
  to?: string | number | null
  reason?: string | null
  approved_by?: string | null
  note?: string | null
}

/** What the owner's security list says about an event: a changed price, model or IMEI, and a unit that was written off. */
function listSecurityEvents({ unit, type, amount_paisa, data = {} }: UnitEvent): NewSecurityEvent[] {
  const {
    field = '',
    from = null,
    to = null,
    reason = null,
    approved_by = null,
    note = null,
  }: ChangeData = data
  if (type === 'used_for_parts')
    return [
      {
        ...describeUnit(unit),
        kind: 'stock_adjust',
        before: 1,
        after: 0,
        reason: note,
        amount_paisa: -amount_paisa!,
      },
    ]
  const change = { ...describeUnit(unit), before: from, after: to, reason, approved_by }
  if (type === 'price_changed')
    return [{ ...change, kind: 'asking_changed', amount_paisa: toPaisa(Number(to)) - toPaisa(Number(from)) }]
  // A cheap and an expensive phone may have been swapped. The asking price helps the owner to notice this.
  if (type === 'corrected' && ['model', 'imei1', 'imei2'].includes(field) && from)
    return [{ ...change, kind: 'stock_adjust', amount_paisa: unit.asking_paisa }]
  return []
}

/** Returns the fields that every event of this type changes. Refuses the event if the unit's status or a reservation forbids it. */
function computeNextState(
  asker: Asker,
  { unit, type, party = null, changes, day }: UnitEvent,
): Partial<UnitState> {
  const transition = transitions[type]
  if (!transition) return {}
  if (!transition.from.includes(unit.status)) throw new Refusal('unit_not_free', describeUnitState(unit))
  if (
    transition.mustBeUnreserved &&
    unit.reserved_party_id &&
    !(type === 'sold' && party === unit.reserved_party_id)
  )
    throw new Refusal('unit_not_free', describeUnitState(unit, describeReservation(unit)))
  const shelfStatus = (changes?.faults ?? unit.faults).length ? 'faulty' : 'in_stock'
  const status = transition.to === 'shelf' ? shelfStatus : transition.to
  const hasHolder = status === 'sold' || status === 'on_loan' || status === 'with_customer_for_approval'
  return {
    status,
    current_party_id: hasHolder ? party : null,
    ...(type === 'sold' && { reserved_party_id: null, reserved_until: null, reserved_note: null }),
    ...(type === 'sale_returned' && { came_in_at: timestampOn(asker, day ?? asker.day).toISOString() }),
  }
}

/** A unit that a document has moved, and what has happened to it since. */
export interface MovedUnit {
  unit: Unit
  seq: number
  type: DeviceEventType
  day: Day
  at: Date
  amount_paisa: Paisa | null
  document: { type: EntryType; id: string; no: string | null }
  before: Partial<UnitDetails & UnitState>
  /** The unit's latest move after this one. `null`: the unit is still where the document put it. */
  later_move: { type: EntryType | null; id: string | null; no: string | null; to_shop: string | null } | null
}

/* Three conditions for a later move (`later`) that leaves the unit where the move of the document (`event`) had put it. */

const staysOnShelfSql = sql`(later.from_status = any(${shelfStatuses}) and later.to_status = any(${shelfStatuses}))`

const isOfDeletedPurchaseSql = sql`exists (
  select from device_event arrival
  where arrival.shop_id = later.shop_id and arrival.device_id = later.device_id and arrival.seq = later.round and arrival.reversed
)`

/** The unit went to another branch and came back, or the other way round, and its cost has not changed there. */
const movedToBranchAndBackSql = sql`(later.type in ('transferred_out', 'transferred_in') and later.round = event.round
  and (later.type = 'transferred_out' or later.amount_paisa = (later.before ->> 'cost_paisa')::bigint)
  and (event.to_status = 'transferred') = (
    select type = 'transferred_out' from device_event last
    where last.shop_id = event.shop_id and last.device_id = event.device_id and last.round = event.round
      and type in ('transferred_out', 'transferred_in') and not reversed
    order by seq desc limit 1
  ))`

/** Lists the units that a document has moved: to find what blocks its deletion, and to undo it. */
export async function listMovedUnits(
  tx: Transaction,
  shop: string,
  documentId: string,
  /** Lists only events of this type. A repair has two: one sends the unit away, one brings it back. */
  type: DeviceEventType | null = null,
): Promise<MovedUnit[]> {
  const events = await tx.list<Omit<MovedUnit, 'unit'> & { device_id: string }>(sql`
    select device_id, seq, type, day, at, before, amount_paisa, json_build_object('type', document_type, 'id', document_id, 'no', document_no) as document, (
      select json_build_object('type', later.document_type, 'id', later.document_id, 'no', later.document_no, 'to_shop', later.data ->> 'to_shop')
      from device_event later
      where later.shop_id = event.shop_id and later.device_id = event.device_id and later.seq > event.seq and not later.reversed
        and later.from_status <> later.to_status and not (${staysOnShelfSql} or ${isOfDeletedPurchaseSql} or ${movedToBranchAndBackSql})
      order by later.seq desc limit 1
    ) as later_move
    from device_event event
    where shop_id = ${shop} and document_id = ${documentId} and from_status <> to_status and not reversed
      ${type ? sql`and type = ${type}` : emptySql}`)
  if (!events.length) return []
  const units = await listUnits(tx, shop, sql`id = any(${events.map((event) => event.device_id)}::uuid[])`)
  return events.map(({ device_id, ...event }) => ({
    ...event,
    unit: units.find(({ id }) => id === device_id)!,
  }))
}

/**
 * Moves the units of a document back: sold ones to the shelf, bought ones out of stock. The caller must check first that nothing
 * blocks this.
 */
export async function undoUnitMoves(
  tx: Transaction,
  asker: Asker,
  documentId: string,
  reversal: Reversal,
  type?: DeviceEventType,
  /** The units to move back. Default: all units of the document. */
  unitIds?: string[],
) {
  const documentUnits = await listMovedUnits(tx, asker.shop, documentId, type)
  const movedUnits = unitIds ? documentUnits.filter(({ unit }) => unitIds.includes(unit.id)) : documentUnits
  const { chooseReversalDay } = await readReversalDays(tx, asker, documentId, reversal)
  for (const { unit, before, later_move } of movedUnits) {
    if (later_move) throw new Refusal('unit_not_free', describeUnitState(unit))
    if (!blocksNumberReuse(unit.status)) await refuseTakenNumbers(tx, asker.shop, numbersOf(unit), unit.id)
    if (before.status === 'on_loan')
      await tx.run(sql`
        update loan set status = 'out', settled_at = null, invoice_id = null
        where shop_id = ${asker.shop} and invoice_id = ${documentId} and device_id = ${unit.id}`)
  }
  // `contract/words/stored-texts.ts` translates this text.
  const outcomeText = reversal.replaced_by
    ? `edited, replaced by ${reversal.replaced_by}`
    : type === 'repair_returned'
      ? 'opened again'
      : 'deleted'
  await saveUnitEvents(
    tx,
    asker,
    movedUnits.map(({ unit, seq, day, document, before, ...event }) => ({
      unit,
      type: 'note',
      // Subtract only what the repair had added to the cost, because other costs may have been added since.
      changes:
        event.type === 'repair_returned'
          ? {
              ...before,
              cost_paisa: unit.cost_paisa - (event.amount_paisa ?? 0),
              // The phone gets back its faults from before the repair, together with those that were found since.
              faults: [...new Set([...(before.faults ?? []), ...unit.faults])],
            }
          : { ...before, ...keepCorrectedNumbers(unit, before), ...keepStolenFlag(unit, before) },
      undoes_seq: seq,
      document: { ...document, type: typeWhenReversed(document.type) },
      day: chooseReversalDay(day),
      data: {
        note: `${document.no ?? (document.type === 'loan' ? 'Amanat' : 'Entry')} ${outcomeText}`,
        reason: reversal.reason,
      },
    })),
  )
  // When a document is edited, its new version may take the same units out again. The caller then calls `refuseUnitsBoughtByBranch`
  // after saving the new version.
  if (reversal.kind === 'void') await refuseUnitsBoughtByBranch(tx, asker, movedUnits)
}

/**
 * Refuses to put units back into this shop's stock if another branch has received them in the meantime. Call this after they were
 * put back: `movedUnits` shows them as they were before.
 */
export async function refuseUnitsBoughtByBranch(tx: Transaction, asker: Asker, movedUnits: MovedUnit[]) {
  const unitsThatWereAway = movedUnits.filter(({ unit }) => !isOwnedByShop(unit.status))
  if (!unitsThatWereAway.length) return
  const unitsBackInStock = await listUnits(
    tx,
    asker.shop,
    sql`id = any(${unitsThatWereAway.map(({ unit }) => unit.id)}::uuid[]) and ${isOwnedByShopSql}`,
  )
  for (const { unit, at } of unitsThatWereAway.filter(({ unit }) =>
    unitsBackInStock.some(({ id }) => id === unit.id),
  )) {
    // Look for a branch that got the unit after it had left this shop. A sale can be dated before the unit came in, so the later
    // of the two dates counts.
    const cameInSinceSql = sql`came_in_at > greatest(${at}::timestamptz, ${unit.came_in_at}::timestamptz)`
    const branch = await findBranchWithUnit(
      tx,
      asker,
      numbersOf(unit),
      sql`${isOwnedByShopSql} and ${cameInSinceSql}`,
    )
    if (branch) throw new Refusal('stands_in_branch', { unit: formatUnitName(unit), branch: branch.name })
    const sellingBranch = await findBranchWithUnit(
      tx,
      asker,
      numbersOf(unit),
      sql`status = 'sold' and ${cameInSinceSql}`,
    )
    if (sellingBranch)
      throw new Refusal('sold_by_branch', { unit: formatUnitName(unit), branch: sellingBranch.name })
  }
}

/**
 * Keeps a corrected IMEI when a purchase is voided or edited. If the unit is entered again, its ID check and its flag are found
 * by this IMEI.
 */
const keepCorrectedNumbers = ({ imei1, imei2, serial }: Unit, previousState: Partial<UnitState>) =>
  previousState.status === 'removed' && { imei1, imei2, serial }

/** The flag for stolen phones doesn't depend on documents: undoing a document neither removes nor restores it. */
function keepStolenFlag(
  { verification_status: currentStatus }: Unit,
  { verification_status: previousStatus }: Partial<UnitState>,
) {
  if (currentStatus === 'flagged') return { verification_status: currentStatus }
  return previousStatus === 'flagged' && { verification_status: 'pending' as const }
}

type UnitNumbers = { [Name in 'imei1' | 'imei2' | 'serial']: string | null }

/** All numbers of a unit, normalized for comparison. */
export const numbersOf = ({ imei1, imei2, serial }: UnitNumbers) => [
  ...new Set([imei1, imei2, serial].flatMap((number) => (number ? normalizeSerial(number) : []))),
]

/**
 * The numbers that identify a unit. A serial number only counts if there is no IMEI, because it is typed by hand and may be
 * wrong.
 */
export const identifyingNumbersOf = (unit: UnitNumbers) =>
  numbersOf(unit.imei1 ? { ...unit, serial: null } : unit)

/**
 * Lists which of the numbers are flagged as stolen in any branch. A flag stays until an owner removes it, whoever sells the phone
 * to the shop.
 */
export async function listFlaggedNumbers(tx: Transaction, { business }: Asker, numbers: string[]) {
  const records = await listRecordsByNumber(tx, business, numbers)
  return records.filter((record) => record.verification_status === 'flagged').flatMap(identifyingNumbersOf)
}

export const unitColumns = rawSql([...detailColumns, ...stateColumns].join(', '))

/**
 * Adds events to the histories of their units, and changes the units. An event with `undoes_seq` marks an earlier event as
 * reversed.
 */
async function saveUnitEvents(
  tx: Transaction,
  asker: Asker,
  events: (UnitEvent & { undoes_seq?: number })[],
) {
  if (!events.length) return
  const { shop } = asker
  const unitIds = events.map(({ unit }) => unit.id)
  if (new Set(unitIds).size < unitIds.length)
    throw new Error('Two events of one unit are recorded one after the other')
  const changes = JSON.stringify(Object.fromEntries(events.map(({ unit, changes }) => [unit.id, changes])))
  const rows = events.map(({ unit, day = asker.day, data = {}, ...event }) => ({
    ...event,
    id: unit.id,
    day,
    at: timestampOn(asker, day),
    data,
  }))
  await tx.run(sql`
    with event as (
      select * from jsonb_to_recordset(${JSON.stringify(rows)}::jsonb) as event (id uuid, type text, changes jsonb, document jsonb,
        party uuid, amount_paisa bigint, data jsonb, day date, at timestamptz, undoes_seq int)
    ),
    changed as (
      update device set last_seq = last_seq + 1, last_event_at = greatest(last_event_at, ${asker.at}),
        (${unitColumns}) = (select ${unitColumns} from jsonb_populate_record(device, ${changes}::jsonb -> device.id::text))
      where shop_id = ${shop} and id = any(${unitIds}::uuid[])
    ),
    ${
      events.some((event) => event.undoes_seq)
        ? sql`undone as (
          update device_event done set reversed = true from event
          where shop_id = ${shop} and device_id = any(${unitIds}::uuid[]) and device_id = event.id
            and (seq = event.undoes_seq or done.type = 'price_changed' and document_id = (event.document ->> 'id')::uuid)
        ),`
        : emptySql
    }
    -- Read the units as they are before this statement changes them.
    unit_before as materialized (select id, status, round, last_seq, to_jsonb(device) as columns from device where shop_id = ${shop} and id = any(${unitIds}::uuid[]))
    insert into device_event (shop_id, device_id, seq, round, type, day, at, from_status, to_status, document_type, document_id,
      document_no, party_id, amount_paisa, data, before, user_id, reversed, undoes_seq)
    select ${shop}::uuid, id, last_seq + 1, coalesce((changes ->> 'round')::int, round), type, day, at, status,
      coalesce(changes ->> 'status', status), document ->> 'type', (document ->> 'id')::uuid, document ->> 'no', party, amount_paisa,
      data, (select coalesce(jsonb_object_agg(name, columns -> name), '{}') from jsonb_object_keys(changes) name),
      ${asker.user.id}::uuid, undoes_seq is not null, undoes_seq
    from event join unit_before using (id)`)
}
