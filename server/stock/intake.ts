import { randomUUID } from 'node:crypto'
import { shopDay } from '../../contract/days.ts'
import type { Paisa } from '../../contract/money.ts'
import { blocksNumberReuse, isImei, takesImei, type VerificationStatus } from '../../contract/stock/values.ts'
import type { Purchase } from '../../contract/trade/purchases.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker } from '../core/http/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import { allocateBarcodes, readBarcodeSettings, reserveTypedBarcode } from '../settings/own-barcodes.ts'
import { addBoxItems, type NewBoxItem } from './box-items.ts'
import { matchesRoundSql, moveHomeRounds } from './branch-rounds.ts'
import {
  checkUnitNumbers,
  cleanDetails,
  readUnitLabels,
  saveFormSuggestions,
  type UnitInput,
} from './details.ts'
import { moveIdChecks, needsIdCheck } from './id-check/seller.ts'
import { applyUnitEvents, identifyingNumbersOf, listFlaggedNumbers, numbersOf, unitColumns } from './moves.ts'
import { isOwnedByShopSql } from './unit-sql.ts'
import {
  describeUnitState,
  findBranchWithUnit,
  formatUnitName,
  listUnits,
  matchesNumbersSql,
  type Unit,
  type UnitState,
} from './units.ts'

export interface NewUnit {
  device: UnitInput
  /** The cost in the books. */
  cost_paisa: Paisa
  /** The price typed on the bill, if it differs from the cost. */
  price_paisa?: Paisa
  asking_paisa: Paisa | null
  accessories: NewBoxItem[]
  verification_status: VerificationStatus
  /** The status that the unit had in the branch that sends it. Default: faulty if the unit has faults, else in stock. */
  status?: Unit['status']
}

interface Source {
  /** The document with which the units came in. Old stock has none: `id` is absent, and each unit gets its own `source_id`. */
  document: { type: UnitState['source_type']; id?: string; no?: string | null }
  party?: string | null
  /** Default: the time of the request. */
  at?: Date
  data?: object
  /** Only for an edit: the id of the old purchase, which must be reversed already. */
  replaces?: string | undefined
}

/**
 * The only function that adds units to the stock. A phone that the shop had before gets a new round on its old record. The caller
 * posts `debit({ unit: id }, cost_paisa)` for each unit.
 */
export async function receiveUnits(
  tx: Transaction,
  asker: Asker,
  source: Source,
  newUnits: NewUnit[],
): Promise<Unit[]> {
  if (!newUnits.length) return []
  const { shop } = asker
  const isFromBranch = isBranchTransfer(source)
  const roundsBeforeEdit = await listRoundsBeforeEdit(tx, shop, source.replaces)
  const preparedUnits = await prepareUnits(tx, shop, newUnits, isFromBranch, roundsBeforeEdit)
  if (!isFromBranch) await refuseUnitsInBranch(tx, asker, preparedUnits, roundsBeforeEdit)
  const barcodes = await assignBarcodes(tx, asker, preparedUnits, isFromBranch)
  const flaggedNumbers = await listFlaggedNumbers(
    tx,
    asker,
    preparedUnits.flatMap(({ device }) => identifyingNumbersOf(device)),
  )
  const arrivedAt = source.at ?? asker.at

  const units = preparedUnits.map((newUnit, index) => {
    const { label, existingUnit } = newUnit
    const changes = {
      ...computeStateOnArrival(newUnit, barcodes[index]!, source),
      verification_status: computeIdCheckStatusOnArrival(newUnit, flaggedNumbers),
      came_in_at: arrivedAt.toISOString(),
    }
    const unit: Unit = existingUnit ?? {
      ...changes,
      ...noHolderFields,
      label,
      shop_id: shop,
      id: randomUUID(),
      last_seq: barcodeEventSeq,
      status: 'removed',
      times_bought: 0,
    }
    return { ...newUnit, unit, changes }
  })

  await createUnitRecords(
    tx,
    asker,
    arrivedAt,
    units.flatMap(({ unit, existingUnit }) => (existingUnit ? [] : unit)),
  )
  await applyUnitEvents(
    tx,
    asker,
    units.map(({ unit, changes, price_paisa, cost_paisa }) => ({
      unit,
      type: isFromBranch ? 'transferred_in' : 'purchased',
      changes,
      document: { ...source.document, id: changes.source_id },
      party: changes.source_party_id,
      amount_paisa: price_paisa ?? cost_paisa,
      data: source.data ?? {},
      day: shopDay(arrivedAt),
    })),
  )
  await moveRecordsOfEditedRounds(tx, shop, units)
  await addBoxItems(
    tx,
    shop,
    units.map(({ unit, changes, accessories }) => ({ id: unit.id, round: changes.round, accessories })),
  )
  await saveFormSuggestions(
    tx,
    shop,
    preparedUnits.map(({ device }) => device),
  )
  return units.map(({ unit, changes, label }) => ({
    ...unit,
    ...changes,
    label,
    last_seq: changes.round,
    current_party_id: null,
    current_party_name: null,
  }))
}

const isBranchTransfer = ({ document }: Source) => document.type === 'branch_transfer'

/** The number of a new record's first event, which assigns its barcode. The arrival is the second one. */
const barcodeEventSeq = 1

/** Returns the unit's details, prices and origin as they are after its arrival. */
function computeStateOnArrival(
  { device, existingUnit, roundBeforeEdit, status, cost_paisa, asking_paisa }: PreparedUnit,
  barcode: string,
  source: Source,
) {
  return {
    ...device,
    // The purchase form has no field for notes.
    notes: device.notes ?? roundBeforeEdit?.notes ?? null,
    status: status ?? (device.faults.length ? 'faulty' : 'in_stock'),
    // Without an IMEI, this field holds the serial number or the barcode.
    imei1: device.imei1 ?? (takesImei(device) ? null : device.serial) ?? barcode,
    barcode,
    cost_paisa,
    asking_paisa: asking_paisa || null,
    first_asking_paisa: roundBeforeEdit?.first_asking_paisa ?? (asking_paisa || null),
    round: (existingUnit?.last_seq ?? barcodeEventSeq) + 1,
    times_bought: (existingUnit?.times_bought ?? 0) + (isBranchTransfer(source) ? 0 : 1),
    source_type: source.document.type,
    source_id: source.document.id ?? randomUUID(),
    source_party_id: source.party ?? null,
  }
}

const noHolderFields = {
  current_party_id: null,
  current_party_name: null,
  reserved_party_id: null,
  reserved_party_name: null,
  reserved_until: null,
  reserved_note: null,
}

type PreparedUnit = NewUnit & {
  device: ReturnType<typeof cleanDetails>
  label: string
  existingUnit: Unit | undefined
  /** Only if the unit was already on the edited purchase, perhaps with a wrong IMEI. */
  roundBeforeEdit: RoundBeforeEdit | undefined
}

/** Checks the arriving units. Returns each with its cleaned details and its earlier record in this shop. */
async function prepareUnits(
  tx: Transaction,
  shop: string,
  newUnits: NewUnit[],
  isFromBranch: boolean,
  roundsBeforeEdit: RoundBeforeEdit[],
): Promise<PreparedUnit[]> {
  const devices = newUnits.map(({ device }) => cleanDetails(device))
  for (const device of devices) {
    // Screens show the barcode of a locked phone as its IMEI, and send it back as `imei1`. Move it to `barcode`.
    const isBarcode =
      device.imei1 === device.barcode || (!device.barcode && /[A-Z]/i.test(device.imei1 ?? ''))
    if (isBarcode && !isImei(device.imei1)) Object.assign(device, { barcode: device.imei1, imei1: null })
    device.barcode = device.barcode?.toUpperCase() ?? null
  }
  const labels = await readUnitLabels(tx, shop, devices)
  const { require_lock_check } = (await readShopSettings(tx, shop)).device_prefs
  const typedBarcodes = devices.flatMap((device) => device.barcode ?? [])
  const numbers = [...devices.flatMap(numbersOf), ...typedBarcodes]
  const existingUnits = [
    ...(await listUnits(tx, shop, sql`${matchesNumbersSql(shop, numbers)} order by last_event_at desc`)),
    ...(typedBarcodes.length ? await listUnits(tx, shop, sql`barcode = any(${typedBarcodes}::text[])`) : []),
  ].map((unit) => ({
    unit,
    numbers: numbersOf(unit),
    keepsNumber: unit.status !== 'removed' && blocksNumberReuse(unit.status),
  }))

  const unitsByNumber = devices.map(
    (device) =>
      identifyingNumbersOf(device).flatMap((number) =>
        existingUnits.filter(({ numbers }) => numbers.includes(number)),
      )[0]?.unit,
  )
  const isFoundByNumber = (id: string) => unitsByNumber.some((unit) => unit?.id === id)
  const seenIdentifiers = new Set<string>()
  return devices.map((device, index) => {
    const label = labels[index]!
    const refusalValues = { unit: formatUnitName({ label, imei1: device.imei1 ?? device.serial }) }
    const ownNumbers = numbersOf(device)
    // Find the unit's earlier record in this shop: first by its numbers, then by its barcode, because its IMEI may have been
    // corrected. A typed barcode can also belong to another phone. So a record with the same barcode counts only if its phone has
    // left the stock, no line has the numbers of that phone, and one of these is true: the purchase of that phone was deleted or
    // edited, the phone comes back from a branch with a corrected IMEI, or this line has no number.
    const existingUnit =
      unitsByNumber[index] ??
      existingUnits.find(
        ({ unit, keepsNumber }) =>
          unit.barcode === device.barcode &&
          !isFoundByNumber(unit.id) &&
          !keepsNumber &&
          (unit.status === 'removed' ||
            (isFromBranch && unit.status === 'transferred' && !ownNumbers.includes(unit.barcode)) ||
            !ownNumbers.length),
      )?.unit
    // An edit can correct the IMEI to that of another phone. The line's barcode then still names the unit of the old version.
    const hasTypedBarcode = ({ barcode }: RoundBeforeEdit) => barcode === device.barcode
    const roundBeforeEdit =
      roundsBeforeEdit.find(({ device_id }) => device_id === existingUnit?.id) ??
      roundsBeforeEdit.find((round) => hasTypedBarcode(round) && !isFoundByNumber(round.device_id))
    // A phone that the shop never had before gets a barcode of its own, because older bills show the phone with the old IMEI.
    if (!existingUnit && roundsBeforeEdit.some(hasTypedBarcode)) device.barcode = null
    // Don't check the numbers of units that come from another branch, because that branch has checked them already.
    if (!isFromBranch) checkUnitNumbers(device, label, existingUnit)
    const needsLockCheck = require_lock_check || device.category === 'tablet' || device.category === 'watch'
    if (
      needsLockCheck &&
      !isFromBranch &&
      !device.lock_type &&
      Object.values(device.lock_checks ?? {}).includes('not_cleared')
    )
      throw new Refusal('lock_still_on', refusalValues)

    for (const number of ownNumbers) {
      const unitWithSameNumber = existingUnits.find(
        ({ numbers, keepsNumber }) => keepsNumber && numbers.includes(number),
      )
      if (unitWithSameNumber)
        throw new Refusal('duplicate_imei', { number, ...describeUnitState(unitWithSameNumber.unit) })
    }
    const isBarcodeTaken = existingUnits.some(
      ({ unit, numbers }) => unit.id !== existingUnit?.id && numbers.includes(device.barcode ?? ''),
    )
    if (!existingUnit && !isFromBranch && isBarcodeTaken)
      throw new Refusal('barcode_taken', { code: device.barcode ?? '' })

    for (const identifier of [...ownNumbers, ...(existingUnit ? [existingUnit.id] : [])]) {
      if (seenIdentifiers.has(identifier)) throw new Refusal('unit_twice', refusalValues)
      seenIdentifiers.add(identifier)
    }
    return { ...newUnits[index]!, device, label, existingUnit, roundBeforeEdit }
  })
}

/**
 * Refuses units that this shop has sent to a branch which still has them. They come back by a transfer: if they were bought, they
 * would be in both stocks, and paid twice. A unit that the edited purchase already had is accepted, so that the purchase's other
 * lines can be edited.
 */
async function refuseUnitsInBranch(
  tx: Transaction,
  asker: Asker,
  preparedUnits: PreparedUnit[],
  roundsBeforeEdit: RoundBeforeEdit[],
) {
  for (const { existingUnit } of preparedUnits) {
    if (existingUnit?.status !== 'transferred') continue
    if (roundsBeforeEdit.some(({ device_id }) => device_id === existingUnit.id)) continue
    const branch = await findBranchWithUnit(tx, asker, identifyingNumbersOf(existingUnit), isOwnedByShopSql)
    if (branch)
      throw new Refusal('sent_to_branch', { unit: formatUnitName(existingUnit), branch: branch.name })
  }
}

/** Assigns barcodes. A unit that already has one keeps it. */
async function assignBarcodes(
  tx: Transaction,
  asker: Asker,
  preparedUnits: PreparedUnit[],
  isFromBranch: boolean,
): Promise<string[]> {
  const settings = await readBarcodeSettings(tx, asker.shop)
  const barcodes: (string | null)[] = []
  for (const { existingUnit, device } of preparedUnits) {
    if (!existingUnit && device.barcode && !isFromBranch) await reserveTypedBarcode(tx, asker, device.barcode)
    const barcode = device.barcode ?? (settings.value_mode === 'imei' ? device.imei1 : null)
    // Another unit may have this IMEI as its barcode, because it was first entered with the wrong IMEI. Then this unit gets a new
    // barcode instead.
    const isTaken =
      !existingUnit &&
      barcode &&
      (await tx.find(
        sql`select 1 as taken from device where shop_id = ${asker.shop} and barcode = ${barcode}`,
      ))
    barcodes.push(existingUnit?.barcode ?? (isTaken ? null : barcode))
  }
  const newBarcodes = await allocateBarcodes(
    tx,
    asker,
    settings,
    barcodes.filter((barcode) => !barcode).length,
  )
  return barcodes.map((barcode) => barcode ?? newBarcodes.shift()!.barcode)
}

/**
 * Creates the units with the status `removed`. An event then puts them into stock, so that undoing this event makes them
 * `removed` again.
 */
async function createUnitRecords(tx: Transaction, asker: Asker, arrivedAt: Date, units: Unit[]) {
  if (!units.length) return
  await tx.run(sql`
    with added as (
      insert into device (shop_id, id, last_seq, last_event_at, ${unitColumns})
      select ${asker.shop}::uuid, id, last_seq, ${asker.at}::timestamptz, ${unitColumns}
      from jsonb_populate_recordset(null::device, ${JSON.stringify(units)}::jsonb)
      returning shop_id, id, round, status, barcode
    )
    insert into device_event (shop_id, device_id, seq, round, type, day, at, from_status, to_status, data, before, user_id, reversed)
    select shop_id, id, 1, round, 'barcode_assigned', ${shopDay(arrivedAt)}::date, ${arrivedAt}::timestamptz, status, status,
      jsonb_build_object('barcode', barcode), '{}', ${asker.user.id}::uuid, false
    from added`)
}

/** A unit's round that ended because its purchase was edited. The new round continues it. */
interface RoundBeforeEdit {
  device_id: string
  barcode: string
  round: number
  /** The status of the unit's ID check at the time of the edit. */
  status: VerificationStatus
  kind: Purchase['kind']
  condition: Unit['condition']
  notes: string | null
  /** Only if the asking price was changed after the unit came in: the price with which it came in. */
  first_asking_paisa: Paisa | null
}

/**
 * Returns the status of an arriving unit's ID check. On an edited purchase, the check keeps its status, unless the edit has changed
 * whether a check is needed.
 */
function computeIdCheckStatusOnArrival(
  { device, existingUnit, roundBeforeEdit, verification_status }: PreparedUnit,
  flaggedNumbers: string[],
): VerificationStatus {
  const isFlagged =
    existingUnit?.verification_status === 'flagged' ||
    identifyingNumbersOf(device).some((number) => flaggedNumbers.includes(number))
  if (isFlagged) return 'flagged'
  if (!roundBeforeEdit || roundBeforeEdit.status === 'flagged') return verification_status
  const requiredStatusBeforeEdit = needsIdCheck(roundBeforeEdit.kind, roundBeforeEdit.condition)
    ? 'pending'
    : 'not_required'
  return roundBeforeEdit.status === 'clear' || requiredStatusBeforeEdit === verification_status
    ? roundBeforeEdit.status
    : verification_status
}

/** Moves the ID checks, the home rounds and the box items of an edited purchase to the new rounds of its units. */
async function moveRecordsOfEditedRounds(
  tx: Transaction,
  shop: string,
  units: (Pick<NewUnit, 'accessories'> & {
    roundBeforeEdit: RoundBeforeEdit | undefined
    unit: Unit
    changes: Pick<Unit, 'round'>
  })[],
) {
  const movedRounds = []
  for (const { unit, changes, roundBeforeEdit, accessories } of units) {
    if (!roundBeforeEdit) continue
    const { device_id, round } = roundBeforeEdit
    const fromRound = { shop_id: shop, device_id, round }
    movedRounds.push({ ...fromRound, to_device_id: unit.id, to_round: changes.round })
    // Keep the earlier box items only if the edited purchase lists none.
    if (!accessories.length)
      await tx.run(sql`
        update device_accessory set device_id = ${unit.id}, round = ${changes.round} where ${matchesRoundSql(fromRound)}`)
  }
  if (!movedRounds.length) return
  await moveIdChecks(tx, movedRounds)
  // If another phone was bought, the branches' records still belong to the old one.
  await moveHomeRounds(
    tx,
    movedRounds.filter(({ device_id, to_device_id }) => device_id === to_device_id),
  )
}

/**
 * Lists the rounds of the units on the old version of an edited purchase, which is reversed already. In the query, `undone` is the
 * event that reversed it, and `undone.before` is the unit as it was until then.
 */
const listRoundsBeforeEdit = async (tx: Transaction, shop: string, editedPurchaseId: string | undefined) =>
  editedPurchaseId
    ? tx.list<RoundBeforeEdit>(sql`
        select event.device_id, event.round, bill.kind, undone.before ->> 'barcode' as barcode,
          undone.before ->> 'verification_status' as status, undone.before ->> 'condition' as condition,
          undone.before ->> 'notes' as notes,
          case when undone.before -> 'asking_paisa' <> undone.before -> 'first_asking_paisa'
            then (undone.before ->> 'first_asking_paisa')::bigint end as first_asking_paisa
        from device_event event
        join device_event undone on (undone.shop_id, undone.device_id, undone.undoes_seq) = (event.shop_id, event.device_id, event.seq)
        join purchase bill on bill.shop_id = event.shop_id and bill.id = event.document_id
        where event.shop_id = ${shop} and event.document_id = ${editedPurchaseId} and event.type = 'purchased'`)
    : []
