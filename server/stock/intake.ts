import { randomUUID } from 'node:crypto'
import { shopDay } from '../../contract/days.ts'
import type { Paisa } from '../../contract/money.ts'
import { holdsItsNumber, isImei, takesImei, type VerificationStatus } from '../../contract/stock/values.ts'
import type { Purchase } from '../../contract/trade/purchases.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker } from '../core/http/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import { allocateBarcodes, claimBarcode, readBarcodeSettings } from '../settings/own-barcodes.ts'
import { addBoxItems, type NewBoxItem } from './box-items.ts'
import { isRound, moveHomeRounds } from './branch-rounds.ts'
import { checkUnitNumbers, cleanDetails, readLabels, saveDeviceWords, type UnitInput } from './details.ts'
import { isAnothers, type Moved, moveChecks, needsCheck, resetBranchChecks } from './id-check/seller.ts'
import {
  identifyingNumbersOf,
  listFlaggedNumbers,
  numbersOf,
  recordUnitEvents,
  unitColumns,
} from './moves.ts'
import { describeUnitState, listUnits, matchesNumbers, nameOf, type Unit, type UnitState } from './units.ts'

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

export interface Source {
  /** What brought the units. For old stock there is no document: `id` is absent, and each unit gets its own `source_id`. */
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
  arriving: NewUnit[],
): Promise<Unit[]> {
  if (!arriving.length) return []
  const { shop } = asker
  const isFromBranch = source.document.type === 'branch_transfer'
  const entries = await checkEntries(tx, shop, arriving, isFromBranch)
  const barcodes = await giveBarcodes(tx, asker, entries, isFromBranch)
  const earlier = await listEarlierRounds(
    tx,
    shop,
    source,
    entries.flatMap(({ old }) => old?.id ?? []),
  )
  const flagged = await listFlaggedNumbers(
    tx,
    asker,
    entries.flatMap(({ device }) => identifyingNumbersOf(device)),
  )
  const at = source.at ?? asker.at

  const units = entries.map(({ device, label, old, ...entry }, index) => {
    const id = old?.id ?? randomUUID()
    const barcode = barcodes[index]!
    const rounds = earlier.filter((round) => round.device_id === id)
    const kept = rounds[0]
    const papers =
      rounds.find((round) => round.has_check && round.party_id === source.party) ??
      rounds.find((round) => round.has_check && !round.is_anothers)
    // Event 1 of a new record is the assignment of its barcode, so the arrival becomes event 2.
    const last_seq = old?.last_seq ?? 1
    const isFlagged =
      old?.verification_status === 'flagged' ||
      identifyingNumbersOf(device).some((number) => flagged.includes(number))
    const changes = {
      ...device,
      status: entry.status ?? (device.faults.length ? 'faulty' : 'in_stock'),
      imei1: device.imei1 ?? (takesImei(device) ? null : device.serial) ?? barcode,
      barcode,
      verification_status: isFlagged
        ? 'flagged'
        : papers?.is_clear
          ? 'clear'
          : needAfterEdit(kept, entry.verification_status),
      cost_paisa: entry.cost_paisa,
      asking_paisa: entry.asking_paisa || null,
      first_asking_paisa: kept?.first_asking_paisa ?? (entry.asking_paisa || null),
      round: last_seq + 1,
      times_bought: (old?.times_bought ?? 0) + (isFromBranch ? 0 : 1),
      source_type: source.document.type,
      source_id: source.document.id ?? randomUUID(),
      source_party_id: source.party ?? null,
      came_in_at: at.toISOString(),
    }
    const unheld = {
      current_party_id: null,
      reserved_party_id: null,
      reserved_until: null,
      reserved_note: null,
    }
    const names = { label, current_party_name: null, reserved_party_name: null }
    const unit: Unit = old ?? {
      ...changes,
      ...unheld,
      ...names,
      shop_id: shop,
      id,
      last_seq,
      status: 'removed',
      times_bought: 0,
    }
    return { ...entry, unit, isNew: !old, changes, kept, papers, label }
  })

  await addRecords(
    tx,
    asker,
    at,
    units.flatMap(({ unit, isNew }) => (isNew ? unit : [])),
  )
  await recordUnitEvents(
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
      day: shopDay(at),
    })),
  )
  const followed: Moved[] = []
  const homes: Parameters<typeof moveHomeRounds>[1] = []
  for (const { unit, changes, kept, papers, accessories } of units) {
    if (!kept) continue
    const before = { shop_id: shop, device_id: unit.id, round: kept.round }
    const to_round = changes.round
    if (kept.is_anothers) await resetBranchChecks(tx, before)
    homes.push({ ...before, to_round })
    if (papers)
      followed.push({
        ...before,
        round: papers.round,
        to_round,
        was: papers.party_id,
        is: changes.source_party_id,
      })
    if (kept.is_edited && !accessories.length)
      await tx.run(sql`update device_accessory set round = ${changes.round} where ${isRound(before)}`)
  }
  await moveChecks(tx, followed)
  await moveHomeRounds(tx, homes)
  await addBoxItems(
    tx,
    shop,
    units.map(({ unit, changes, accessories }) => ({ id: unit.id, round: changes.round, accessories })),
  )
  await saveDeviceWords(
    tx,
    shop,
    entries.map(({ device }) => device),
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

type Entry = NewUnit & { device: ReturnType<typeof cleanDetails>; label: string; old: Unit | undefined }

/** Checks the arriving units. Returns each with its cleaned details and its earlier record in this shop. */
async function checkEntries(
  tx: Transaction,
  shop: string,
  arriving: NewUnit[],
  isFromBranch: boolean,
): Promise<Entry[]> {
  const devices = arriving.map(({ device }) => cleanDetails(device))
  for (const device of devices) {
    // Screens show the barcode of a locked phone as its IMEI, and send it back as `imei1`. Move it to `barcode`.
    const isBarcode =
      device.imei1 === device.barcode || (!device.barcode && /[A-Z]/i.test(device.imei1 ?? ''))
    if (isBarcode && !isImei(device.imei1)) Object.assign(device, { barcode: device.imei1, imei1: null })
    device.barcode = device.barcode?.toUpperCase() ?? null
  }
  const labels = await readLabels(tx, shop, devices)
  const { require_lock_check } = (await readShopSettings(tx, shop)).device_prefs
  const typed = devices.flatMap((device) => device.barcode ?? [])
  const numbers = [...devices.flatMap(numbersOf), ...typed]
  const known = [
    ...(await listUnits(tx, shop, sql`${matchesNumbers(shop, numbers)} order by last_event_at desc`)),
    ...(typed.length ? await listUnits(tx, shop, sql`barcode = any(${typed}::text[])`) : []),
  ].map((unit) => ({
    unit,
    numbers: numbersOf(unit),
    isHeld: unit.status !== 'removed' && holdsItsNumber(unit.status),
  }))

  const seen = new Set<string>()
  return devices.map((device, index) => {
    const label = labels[index]!
    const named = { unit: nameOf({ label, imei1: device.imei1 ?? device.serial }) }
    const own = numbersOf(device)
    const old = (
      identifyingNumbersOf(device).flatMap((number) =>
        known.filter(({ numbers }) => numbers.includes(number)),
      )[0] ??
      known.find(
        ({ unit, isHeld }) =>
          unit.barcode === device.barcode && !isHeld && (unit.status === 'removed' || !own.length),
      )
    )?.unit
    // Don't check the numbers of units that come from another branch, because that branch has checked them already.
    if (!isFromBranch) checkUnitNumbers(device, label, old)
    const needsLockCheck = require_lock_check || device.category === 'tablet' || device.category === 'watch'
    if (
      needsLockCheck &&
      !isFromBranch &&
      !device.lock_type &&
      Object.values(device.lock_checks ?? {}).includes('not_cleared')
    )
      throw new Refusal('lock_still_on', named)

    for (const number of own) {
      const holder = known.find(({ numbers, isHeld }) => isHeld && numbers.includes(number))
      if (holder) throw new Refusal('duplicate_imei', { number, ...describeUnitState(holder.unit) })
    }
    const isOthersNumber = known.some(
      ({ unit, numbers }) => unit.id !== old?.id && numbers.includes(device.barcode ?? ''),
    )
    if (!old && isOthersNumber) throw new Refusal('barcode_taken', { code: device.barcode ?? '' })

    for (const mark of [...own, ...(old ? [old.id] : [])]) {
      if (seen.has(mark)) throw new Refusal('unit_twice', named)
      seen.add(mark)
    }
    return { ...arriving[index]!, device, label, old }
  })
}

/** Assigns barcodes. A unit that already has one keeps it. */
async function giveBarcodes(
  tx: Transaction,
  asker: Asker,
  entries: Entry[],
  isFromBranch: boolean,
): Promise<string[]> {
  const settings = await readBarcodeSettings(tx, asker.shop)
  const barcodes: (string | null)[] = []
  for (const { old, device } of entries) {
    if (!old && device.barcode && !isFromBranch) await claimBarcode(tx, asker, device.barcode)
    const barcode = old?.barcode ?? device.barcode
    // Another unit may have this IMEI as its barcode, because it was first entered with the wrong IMEI. Then this unit gets a new
    // barcode instead.
    const takesItsImei =
      !barcode &&
      settings.value_mode === 'imei' &&
      !(await tx.find(
        sql`select 1 as taken from device where shop_id = ${asker.shop} and barcode = ${device.imei1}`,
      ))
    barcodes.push(takesItsImei ? device.imei1 : barcode)
  }
  const next = await allocateBarcodes(tx, asker, settings, barcodes.filter((barcode) => !barcode).length)
  return barcodes.map((barcode) => barcode ?? next.shift()!.barcode)
}

/**
 * Creates the units with the status `removed`. An event then puts them into stock, so that undoing this event makes them
 * `removed` again.
 */
async function addRecords(tx: Transaction, asker: Asker, at: Date, units: Unit[]) {
  if (!units.length) return
  await tx.run(sql`
    with added as (
      insert into device (shop_id, id, last_seq, last_event_at, ${unitColumns})
      select ${asker.shop}::uuid, id, last_seq, ${asker.at}::timestamptz, ${unitColumns}
      from jsonb_populate_recordset(null::device, ${JSON.stringify(units)}::jsonb)
      returning shop_id, id, round, status, barcode
    )
    insert into device_event (shop_id, device_id, seq, round, type, day, at, from_status, to_status, data, before, user_id, reversed)
    select shop_id, id, 1, round, 'barcode_assigned', ${shopDay(at)}::date, ${at}::timestamptz, status, status,
      jsonb_build_object('barcode', barcode), '{}', ${asker.user.id}::uuid, false
    from added`)
}

/** How many days the ID checks of a deleted purchase are kept, in case the user enters the purchase again. */
export const paperDays = 7

interface EarlierRound {
  device_id: string
  round: number
  is_edited: boolean
  party_id: string | null
  /** True if the saved ID check is that of another person, and not of the seller. */
  is_anothers: boolean
  has_check: boolean
  /** Whether the ID check of the earlier round found no problem, and belongs to the present seller. */
  is_clear: boolean
  /** The status of the ID check when the earlier purchase was edited or deleted. */
  status: VerificationStatus
  kind: Purchase['kind']
  condition: Unit['condition']
  /**
   * Only if the unit's bill is being edited, and its asking price was changed after it came in: the price with which it came in.
   */
  first_asking_paisa: Paisa | null
}

/** Returns the status of a unit's ID check after its bill was edited. It stays, unless the edit has changed whether a check is needed. */
function needAfterEdit(before: EarlierRound | undefined, now: VerificationStatus) {
  if (!before?.is_edited || before.status === 'clear' || before.status === 'flagged') return now
  const said = needsCheck(before.kind, before.condition) ? 'pending' : 'not_required'
  return said === now ? before.status : now
}

/**
 * Lists the earlier rounds that these units continue: those of the bill that is being edited, and those of a recently deleted
 * bill with the same seller.
 */
const listEarlierRounds = (tx: Transaction, shop: string, { replaces, party }: Source, units: string[]) =>
  tx.list<EarlierRound>(sql`
    select earlier.*, status = 'clear' and not is_anothers as is_clear
    from (
      select event.device_id, event.round, event.seq, bill.id is not distinct from ${replaces ?? null}::uuid as is_edited, bill.party_id,
        ${isAnothers(sql`bill.party_id`, party ?? null)} as is_anothers, undone.before ->> 'verification_status' as status,
        bill.kind, undone.before ->> 'condition' as condition,
        id_check.round is not null or exists (
          select from id_check_skip skip where (skip.shop_id, skip.device_id, skip.round) = (event.shop_id, event.device_id, event.round)
        ) as has_check,
        case when bill.id = ${replaces ?? null} and undone.before -> 'asking_paisa' <> undone.before -> 'first_asking_paisa'
          then (undone.before ->> 'first_asking_paisa')::bigint end as first_asking_paisa
      from device_event event
      join device_event undone on (undone.shop_id, undone.device_id, undone.undoes_seq) = (event.shop_id, event.device_id, event.seq)
      join purchase bill on bill.shop_id = event.shop_id and bill.id = event.document_id
      left join id_check on (id_check.shop_id, id_check.device_id, id_check.round) = (event.shop_id, event.device_id, event.round)
      where event.shop_id = ${shop} and event.device_id = any(${units}::uuid[]) and event.type = 'purchased' and (
        bill.id = ${replaces ?? null} or (bill.party_id = ${party ?? null} and voided_at > now() - ${paperDays} * interval '1 day')
      )
    ) earlier
    order by is_edited desc, seq desc`)
