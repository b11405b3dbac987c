import type { StockCountResult } from '../../../contract/stock/shelf.ts'
import { type DeviceStatus, isOnShelf, serialKey } from '../../../contract/stock/values.ts'
import { isListed, itemLabel } from '../../accessories/item-sql.ts'
import { listLong, sql, type Transaction } from '../../core/database/database.ts'
import { type Asker, type RequestTo, shopStaff, subject } from '../../core/http/requests.ts'
import { holdsNumber, isKnown, joinedLabel, onShelf, withNames } from '../../stock/unit-sql.ts'
import { goesBy } from '../../stock/units.ts'

export const stockCount = subject((on) => {
  on.post('/barcodes/count', { who: shopStaff, quiet: true }, checkCount)
})

interface Unit {
  id: string
  label: string
  status: DeviceStatus
  imei1: string
  imei2: string | null
  serial_key: string | null
  barcode: string
  manufacturer_code: string | null
}

type Item = Omit<StockCountResult['found_items'][number], 'scanned'>

/**
 * What was scanned against what should lie on the shelf. A code means what it means to a single scan (barcodes.ts). A unit
 * counts once, by whichever of its codes; an item counts at every scan.
 */
async function checkCount(
  tx: Transaction,
  { shop }: Asker,
  request: RequestTo<'POST /barcodes/count'>,
): Promise<StockCountResult> {
  const codes = request.codes.map((code) => code.trim()).filter(Boolean)
  const capitals = [...new Set(codes.map((code) => code.toUpperCase()))]
  const units = await listCandidates(tx, shop, capitals)
  const shelf = units.filter(({ status }) => isOnShelf(status))
  const byNumber = indexBy(units, (unit) => [unit.imei1, unit.imei2, unit.serial_key])
  const byBarcode = indexBy(units, (unit) => [unit.barcode])
  const byBox = indexBy(shelf, (unit) => [unit.manufacturer_code])
  const itemsByCode = indexBy(await listItems(tx, shop, capitals), ({ code }) => [code])

  const seen = new Set<Unit>()
  const unexpected = new Map<string, StockCountResult['unexpected'][number]>()
  const items = new Map<string, StockCountResult['found_items'][number]>()
  for (const code of codes) {
    const [named] = byNumber.get(serialKey(code)) ?? byBarcode.get(code.toUpperCase()) ?? []
    const [item] = itemsByCode.get(code.toUpperCase()) ?? []
    // The maker's code stands on every box of a model: it names a unit only while one alone has it.
    const boxed = byBox.get(code) ?? []
    const unit = named ?? (!item && boxed.length === 1 ? boxed[0] : undefined)
    if (unit && isOnShelf(unit.status)) seen.add(unit)
    else if (unit)
      unexpected.set(unit.id, { code, reason: unit.status, imei1: unit.imei1, device_id: unit.id })
    else if (!item) unexpected.set(code, { code, reason: 'not_found', imei1: null, device_id: null })
    else {
      const { id, name, sku, qty } = item
      items.set(id, { id, name, sku, qty, scanned: (items.get(id)?.scanned ?? 0) + 1 })
    }
  }

  const brief = ({ id, label, imei1, barcode }: Unit) => ({ id, label, imei1, barcode })
  return {
    found_devices: [...seen].map(brief),
    missing: shelf.filter((unit) => !seen.has(unit)).map(brief),
    unexpected: [...unexpected.values()],
    found_items: [...items.values()],
    in_stock: shelf.length,
  }
}

/** The shelf, and whatever else goes by one of the codes. Of two with one number, the one that holds it comes first. */
const listCandidates = (tx: Transaction, shop: string, codes: string[]) =>
  listLong<Unit>(
    tx,
    sql`
    select device.id, ${joinedLabel} as label, status, imei1, imei2, serial_key, barcode, manufacturer_code
    from device ${withNames}
    where device.shop_id = ${shop} and ${isKnown} and device.id in (
      select id from device where shop_id = ${shop} and ${onShelf}
      union select id from device where shop_id = ${shop} and barcode = any(${codes}::text[])
      union select id from device where shop_id = ${shop} and ${goesBy(shop, codes.map(serialKey))}
    )
    order by ${holdsNumber} desc, case when ${holdsNumber} then ${joinedLabel} end, came_in_at desc`,
  )

const listItems = (tx: Transaction, shop: string, codes: string[]) =>
  listLong<Item & { code: string }>(
    tx,
    sql`
    select code, item.id, ${itemLabel} as name, sku, qty
    from (
      select id, barcode as code, 1 as rank from item where shop_id = ${shop} and barcode = any(${codes}::text[])
      union all select id, sku, 2 from item where shop_id = ${shop} and sku = any(${codes}::text[])
      union all select item_id, upper(sku), 3 from item_supplier_code where shop_id = ${shop} and upper(sku) = any(${codes}::text[])
    ) hit
    join item on item.shop_id = ${shop} and item.id = hit.id
    where ${isListed} order by rank, qty desc`,
  )

function indexBy<Row>(rows: Row[], codesOf: (row: Row) => (string | null)[]) {
  const index = new Map<string, Row[]>()
  for (const row of rows)
    for (const code of codesOf(row)) if (code) index.set(code, [...(index.get(code) ?? []), row])
  return index
}
