import { shopDay } from '../../../contract/days.ts'
import { repairStatuses, stageOf } from '../../../contract/repairs/values.ts'
import type { StockCountResult } from '../../../contract/stock/shelf.ts'
import { type DeviceStatus, isOnShelf, serialKey, shelfStatuses } from '../../../contract/stock/values.ts'
import { isManualAdjustmentSql } from '../../accessories/adjustments.ts'
import { isItemListedSql, itemLabelSql } from '../../accessories/item-sql.ts'
import { listViaJson, sql, type Transaction } from '../../core/database/database.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import {
  displayStatusSql,
  holdsNumberSql,
  isNotRemovedSql,
  isOnShelfSql,
  joinedUnitLabelSql,
  withNames,
} from '../../stock/unit-sql.ts'
import { matchesNumbersSql } from '../../stock/units.ts'

export const stockCount = defineRoutes((on) => {
  on.post('/barcodes/count', { who: shopStaff, unlogged: true }, checkCount)
})

interface Unit {
  id: string
  label: string
  status: DeviceStatus | 'written_off'
  imei1: string
  imei2: string | null
  serial_key: string | null
  barcode: string
  manufacturer_code: string | null
  /** When the unit last came onto the shelf or left it after the count had begun. `null`: it hasn't moved since then. */
  moved_at: string | null
}

type Item = Omit<StockCountResult['found_items'][number], 'scanned'>

/** Compares the scanned codes with what should be on the shelf. A unit counts once, even if several of its codes were scanned. */
async function checkCount(
  tx: Transaction,
  { shop, at: now }: Asker,
  request: RequestTo<'POST /barcodes/count'>,
): Promise<StockCountResult> {
  const scans = request.codes
    .map((code, index) => ({
      code: code.trim(),
      at: now.getTime() - (request.ages[index] ?? 0) * 1000,
    }))
    .filter(({ code }) => code)
  const timestamps = scans.length ? scans.map(({ at }) => at) : [now.getTime()]
  const [begin, end] = [Math.min(...timestamps), Math.max(...timestamps)]
  const codes = scans.map(({ code }) => code)
  const upperCaseCodes = [...new Set(codes.map((code) => code.toUpperCase()))]
  const units = await listCandidates(tx, shop, upperCaseCodes, new Date(begin))
  const shelfUnits = units.filter(({ status }) => isOnShelf(status))
  const items = await listItems(tx, shop, upperCaseCodes)
  const { foundUnits, unexpected, itemScans } = matchScans(scans, units, items)

  // Leave out units that came onto the shelf after the last scan: nobody could have scanned them.
  const expectedUnits = shelfUnits.filter((unit) => foundUnits.has(unit) || !hasMovedSince(unit, end))
  const toBrief = ({ id, label, imei1, barcode }: Unit) => ({ id, label, imei1, barcode })
  return {
    found_devices: [...foundUnits].map(toBrief),
    missing: expectedUnits.filter((unit) => !foundUnits.has(unit)).map(toBrief),
    unexpected,
    found_items: itemScans.size ? await countItems(tx, shop, itemScans, [begin, end]) : [],
    in_stock: expectedUnits.length,
  }
}

/** Finds the units and items that have the scanned codes. */
function matchScans(
  scans: { code: string; at: number }[],
  units: Unit[],
  items: (Item & { code: string })[],
) {
  const byNumber = indexBy(units, (unit) => [unit.imei1, unit.imei2, unit.serial_key])
  const byBarcode = indexBy(units, (unit) => [unit.barcode])
  const byBox = indexBy(
    units.filter(({ status }) => isOnShelf(status)),
    (unit) => [unit.manufacturer_code],
  )
  const itemsByCode = indexBy(items, ({ code }) => [code])

  const foundUnits = new Set<Unit>()
  const unexpected = new Map<string, StockCountResult['unexpected'][number]>()
  const itemScans = new Map<string, Scans>()
  for (const { code, at } of scans) {
    const [unitWithNumber] = byNumber.get(serialKey(code)) ?? byBarcode.get(code.toUpperCase()) ?? []
    const [item] = itemsByCode.get(code.toUpperCase()) ?? []
    // The manufacturer's barcode is the same on every box of a model. It identifies a unit only if no other unit on the shelf has
    // it.
    const unitsWithBoxCode = byBox.get(code) ?? []
    const unit = unitWithNumber ?? (!item && unitsWithBoxCode.length === 1 ? unitsWithBoxCode[0] : undefined)
    if (unit && isOnShelf(unit.status)) foundUnits.add(unit)
    // The unit was sold after it had been scanned, so it is neither missing nor unexpected.
    else if (unit && hasMovedSince(unit, at)) continue
    else if (unit)
      unexpected.set(unit.id, { code, reason: unit.status, imei1: unit.imei1, device_id: unit.id })
    else if (!item) unexpected.set(code, { code, reason: 'not_found', imei1: null, device_id: null })
    else {
      const { scanned = 0, last = at } = itemScans.get(item.id) ?? {}
      itemScans.set(item.id, { scanned: scanned + 1, last: Math.max(last, at) })
    }
  }
  return { foundUnits, unexpected: [...unexpected.values()], itemScans }
}

const hasMovedSince = ({ moved_at }: Unit, at: number) => moved_at !== null && Date.parse(moved_at) > at

interface Scans {
  scanned: number
  /** The timestamp of the last scan. */
  last: number
}

const givenBackStatuses = repairStatuses.filter((status) => stageOf(status) === 'given')

/** Compares how often each item was scanned with its quantity in the books. Items that nobody scanned are included. */
async function countItems(
  tx: Transaction,
  shop: string,
  scanned: Map<string, Scans>,
  [begin, end]: readonly [number, number],
): Promise<StockCountResult['found_items']> {
  const since = shopDay(new Date(begin))
  const scans = JSON.stringify(
    [...scanned].map(([id, { last, ...scan }]) => ({ id, ...scan, last: new Date(last) })),
  )
  return listViaJson<StockCountResult['found_items'][number]>(
    tx,
    sql`
    with scan as (
      select item.id, scanned, coalesce(last, ${new Date(end)}) as last
      from item left join jsonb_to_recordset(${scans}::jsonb) as scan (id uuid, scanned int, last timestamptz) using (id)
      where shop_id = ${shop}
    ),
    moved_since as (
      select scan.id, sum(qty_delta)::int as qty from scan
      join item_movement movement on movement.shop_id = ${shop} and item_id = scan.id and at > last
        -- Ignore corrections that a user made because of this count. Otherwise the same difference would be shown again.
        and not (${isManualAdjustmentSql} or document_type = 'adjust_undo')
      group by scan.id
    ),
    -- Pieces that were built into repaired phones at the time of the scan.
    fitted as (
      select part.item_id as id, sum(part.qty)::int as qty
      from repair_job job join repair_part part on part.shop_id = job.shop_id and part.job_id = job.id join scan on scan.id = part.item_id
      where job.shop_id = ${shop} and (closed_on is null or closed_on >= ${since}) and (
        select (array_agg(to_status order by seq desc))[1] <> all(${givenBackStatuses})
          and (array_agg(to_status order by seq desc) filter (where to_status = 'repaired' or unfixed))[1] = 'repaired'
        from repair_log log where log.shop_id = job.shop_id and log.job_id = job.id and log.at <= last
      )
      group by 1
    )
    select item.id, ${itemLabelSql} as name, sku, coalesce(scanned, 0) as scanned, books.qty, coalesce(fitted.qty, 0) as fitted
    from item join scan using (id) left join moved_since using (id) left join fitted using (id),
      -- Calculate how many pieces the item had when it was counted. If nobody scanned it, leave out pieces that were sold since,
      -- because they surely aren't missing.
      lateral (select item.qty - case when scanned is null then greatest(0, moved_since.qty) else coalesce(moved_since.qty, 0) end as qty) books
    where item.shop_id = ${shop} and ${isItemListedSql} and (books.qty > 0 or scanned > 0)
    order by lower(item.name), lower(item.variant) nulls first, sku`,
  )
}

/** Lists the units on the shelf, and all other units that have one of the scanned codes. */
const listCandidates = (tx: Transaction, shop: string, codes: string[], since: Date) =>
  listViaJson<Unit>(
    tx,
    sql`
    select device.id, ${joinedUnitLabelSql} as label, ${displayStatusSql} as status, imei1, imei2, serial_key, barcode, manufacturer_code, (
      select moment(max(at)) from device_event event
      where event.shop_id = device.shop_id and event.device_id = device.id and not reversed
        and (from_status = any(${shelfStatuses})) <> (to_status = any(${shelfStatuses}))
        and device.last_event_at > ${since}
    ) as moved_at
    from device ${withNames}
    where device.shop_id = ${shop} and ${isNotRemovedSql} and device.id in (
      select id from device where shop_id = ${shop} and ${isOnShelfSql}
      union select id from device where shop_id = ${shop} and barcode = any(${codes}::text[])
      union select id from device where shop_id = ${shop} and ${matchesNumbersSql(shop, codes.map(serialKey))}
    )
    order by ${holdsNumberSql} desc, case when ${holdsNumberSql} then ${joinedUnitLabelSql} end, came_in_at desc`,
  )

const listItems = (tx: Transaction, shop: string, codes: string[]) =>
  listViaJson<Item & { code: string }>(
    tx,
    sql`
    select code, item.id, ${itemLabelSql} as name, sku, qty
    from (
      select id, barcode as code, 1 as rank from item where shop_id = ${shop} and barcode = any(${codes}::text[])
      union all select id, sku, 2 from item where shop_id = ${shop} and sku = any(${codes}::text[])
      union all select item_id, upper(sku), 3 from item_supplier_code where shop_id = ${shop} and upper(sku) = any(${codes}::text[])
    ) hit
    join item on item.shop_id = ${shop} and item.id = hit.id
    where ${isItemListedSql} order by rank, qty desc`,
  )

function indexBy<Row>(rows: Row[], codesOf: (row: Row) => (string | null)[]) {
  const index = new Map<string, Row[]>()
  for (const row of rows)
    for (const code of codesOf(row)) if (code) index.set(code, [...(index.get(code) ?? []), row])
  return index
}
