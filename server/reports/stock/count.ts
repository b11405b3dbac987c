import { sumOf } from '../../../contract/money.ts'
import type { StockCountResult } from '../../../contract/stock/shelf.ts'
import { type DeviceStatus, isOnShelf, normalizeSerial } from '../../../contract/stock/values.ts'
import { listScannedForms } from '../../../contract/typed/imeis.ts'
import { isItemListedSql, itemLabelSql, piecesInRepairsSql } from '../../accessories/item-sql.ts'
import { listViaJson, sql, type Transaction } from '../../core/database/database.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import {
  blocksNumberReuseSql,
  displayStatusSql,
  isNotRemovedSql,
  isOnShelfSql,
  joinedUnitLabelSql,
  withNames,
} from '../../stock/unit-sql.ts'
import { matchesNumbersSql } from '../../stock/units.ts'

export const stockCount = defineRoutes((on) => {
  on.post('/barcodes/count', { who: shopStaff, unlogged: true }, compareWithShelf)
})

interface Unit {
  id: string
  status: DeviceStatus | 'written_off'
  imei1: string
  imei2: string | null
  serial_key: string | null
  barcode: string
  manufacturer_code: string | null
}

type Item = StockCountResult['found_items'][number]

/** Compares the scanned codes with what should be on the shelf. A unit counts once, even if several of its codes were scanned. */
async function compareWithShelf(
  tx: Transaction,
  { shop }: Asker,
  request: RequestTo<'POST /barcodes/count'>,
): Promise<StockCountResult> {
  const codes = request.codes.map((code) => code.trim()).filter(Boolean)
  const searchedCodes = [...new Set(codes.flatMap((code) => listScannedForms(code.toUpperCase())))]
  const units = await listCandidates(tx, shop, searchedCodes)
  const shelfUnits = units.filter(({ status }) => isOnShelf(status))
  const unitsByNumber = indexBy(units, (unit) => [unit.imei1, unit.imei2, unit.serial_key])
  const unitsByBarcode = indexBy(units, (unit) => [unit.barcode])
  const shelfUnitsByBoxCode = indexBy(shelfUnits, (unit) => [unit.manufacturer_code])
  const itemsByCode = indexBy(await listScannedItems(tx, shop, searchedCodes), ({ code }) => [code])
  // The row that counts an item. Items with the same dealer's code, such as the colours of a cover, have one row together: the code
  // doesn't say which of them was scanned.
  const rowsByItem = new Map<string, Item>()
  for (const matches of itemsByCode.values()) {
    const { id, sku, rank } = matches[0]!
    const items = matches.filter((item) => item.rank === rank)
    const name = items.map((item) => item.name).join(' + ')
    const [qty, fitted] = [sumOf(items, (item) => item.qty), sumOf(items, (item) => item.fitted)]
    const row = { id, sku, name, qty, fitted, scanned: 0 }
    for (const item of items) if (items.length > 1 || !rowsByItem.has(item.id)) rowsByItem.set(item.id, row)
  }

  const foundUnits = new Set<Unit>()
  const unexpectedScans = new Map<string, StockCountResult['unexpected'][number]>()
  const foundItems = new Set<Item>()
  for (const code of codes) {
    const findByCode = <Row>(rows: Map<string, Row[]>) =>
      listScannedForms(code.toUpperCase()).flatMap((form) => rows.get(form) ?? [])[0]
    const unitWithNumber = unitsByNumber.get(normalizeSerial(code))?.[0] ?? findByCode(unitsByBarcode)
    const item = rowsByItem.get(findByCode(itemsByCode)?.id ?? '')
    // The manufacturer's barcode is the same on every box of a model. It identifies a unit only if no other unit on the shelf has
    // it.
    const unitsWithBoxCode = listScannedForms(code).flatMap((form) => shelfUnitsByBoxCode.get(form) ?? [])
    const unit = unitWithNumber ?? (!item && unitsWithBoxCode.length === 1 ? unitsWithBoxCode[0] : undefined)
    if (unit && isOnShelf(unit.status)) foundUnits.add(unit)
    else if (unit)
      unexpectedScans.set(unit.id, { code, reason: unit.status, imei1: unit.imei1, device_id: unit.id })
    else if (!item) unexpectedScans.set(code, { code, reason: 'not_found', imei1: null, device_id: null })
    else {
      item.scanned++
      foundItems.add(item)
    }
  }
  const toUnitSummary = ({ id, imei1, barcode }: Unit) => ({ id, imei1, barcode })
  return {
    found_devices: [...foundUnits].map(toUnitSummary),
    missing: shelfUnits.filter((unit) => !foundUnits.has(unit)).map(toUnitSummary),
    unexpected: [...unexpectedScans.values()],
    found_items: [...foundItems],
    in_stock: shelfUnits.length,
  }
}

/** Lists the units on the shelf, and all other units that have one of the scanned codes. */
const listCandidates = (tx: Transaction, shop: string, codes: string[]) =>
  listViaJson<Unit>(
    tx,
    sql`
    select device.id, ${displayStatusSql} as status, imei1, imei2, serial_key, barcode, manufacturer_code
    from device ${withNames}
    where device.shop_id = ${shop} and ${isNotRemovedSql} and device.id in (
      select id from device where shop_id = ${shop} and ${isOnShelfSql}
      union select id from device where shop_id = ${shop} and barcode = any(${codes}::text[])
      union select id from device where shop_id = ${shop} and ${matchesNumbersSql(shop, codes.map(normalizeSerial))}
    )
    order by ${blocksNumberReuseSql} desc, case when ${blocksNumberReuseSql} then ${joinedUnitLabelSql} end, came_in_at desc`,
  )

const listScannedItems = (tx: Transaction, shop: string, codes: string[]) =>
  listViaJson<Omit<Item, 'scanned'> & { code: string; rank: number }>(
    tx,
    sql`
    select code, rank, item.id, ${itemLabelSql} as name, sku, qty, ${piecesInRepairsSql} as fitted
    from (
      select id, barcode as code, 1 as rank from item where shop_id = ${shop} and barcode = any(${codes}::text[])
      union all select id, sku, 2 from item where shop_id = ${shop} and sku = any(${codes}::text[])
      union all select item_id, upper(sku), 3 from item_supplier_code where shop_id = ${shop} and upper(sku) = any(${codes}::text[])
    ) hit
    join item on item.shop_id = ${shop} and item.id = hit.id
    where ${isItemListedSql} order by rank, qty desc`,
  )

function indexBy<Row>(rows: Row[], codesOf: (row: Row) => (string | null)[]) {
  const rowsByCode = new Map<string, Row[]>()
  for (const row of rows)
    for (const code of codesOf(row)) if (code) rowsByCode.set(code, [...(rowsByCode.get(code) ?? []), row])
  return rowsByCode
}
