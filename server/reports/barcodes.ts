import type { BarcodeLookup } from '../../contract/reports/barcodes.ts'
import { isOnShelf, normalizeSerial } from '../../contract/stock/values.ts'
import { extractScannedImei, listScannedForms } from '../../contract/typed/imeis.ts'
import { heldPiecesSql, isItemListedSql } from '../accessories/item-sql.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import {
  blocksNumberReuseSql,
  displayStatusSql,
  isNotRemovedSql,
  isOnShelfSql,
  isOwnedByShopSql,
} from '../stock/unit-sql.ts'
import { findBranchWithUnit } from '../stock/units.ts'
import { documentNumberFromCode, findBranchByCode, findSaleByNumber } from '../trade/paper/codes.ts'

export const barcodes = defineRoutes((on) => {
  on.get('/barcodes/lookup', { who: shopStaff }, lookUpBarcode)
})

/**
 * Finds what a scanned code belongs to: a unit, an item, a repair or a sale. If the code is unknown, the answer has the kind
 * `none`, and the screen offers to enter a phone with this code.
 */
async function lookUpBarcode(
  tx: Transaction,
  asker: Asker,
  { code: scannedCode }: RequestTo<'GET /barcodes/lookup'>,
): Promise<BarcodeLookup> {
  const { shop } = asker
  const code = extractScannedImei(scannedCode)
  const documentNumber = await documentNumberFromCode(tx, shop, code)
  const match =
    (await findUnit(tx, shop, code)) ??
    (await findItem(tx, shop, code.toUpperCase())) ??
    (await findRepair(tx, shop, documentNumber.toUpperCase())) ??
    (await findSale(tx, shop, documentNumber)) ??
    (await findUnit(tx, shop, code, 'by its box')) ??
    (await findInOtherBranch(tx, asker, code))
  return {
    kind: 'none',
    code,
    matched: '',
    device: null,
    item: null,
    repair: null,
    sale: null,
    sellable: false,
    ...match,
  }
}

type Match = Partial<BarcodeLookup> | undefined

async function findInOtherBranch(tx: Transaction, asker: Asker, code: string): Promise<Match> {
  const branch =
    (await findBranchWithUnit(
      tx,
      asker,
      [normalizeSerial(code)],
      sql`(${isOwnedByShopSql} or status = 'sold')`,
    )) ?? (await findBranchByCode(tx, asker, code))
  return branch && { in_branch: branch.name }
}

/** Finds a unit by its IMEI, serial number or barcode. With `byItsBox`, only by the manufacturer's barcode on its box. */
async function findUnit(
  tx: Transaction,
  shop: string,
  code: string,
  byItsBox?: 'by its box',
): Promise<Match> {
  const fromUnitsSql = sql`from device where shop_id = ${shop}`
  const serialKey = normalizeSerial(code)
  // The manufacturer's barcode is the same on every box of a model. It identifies a unit only if no other unit on the shelf has
  // it.
  const matchesSql = byItsBox
    ? sql`select (array_agg(id))[1] as id, 'Maker''s barcode' as matched ${fromUnitsSql} and manufacturer_code = any(${listScannedForms(code)}::text[]) and ${isOnShelfSql} having count(*) = 1`
    : sql`
      select id, 'IMEI' as matched ${fromUnitsSql} and imei1 = ${serialKey} and imei1 ~ '^[0-9]{15}$'
      union all select id, 'IMEI 2' ${fromUnitsSql} and imei2 = ${serialKey}
      union all select id, 'Serial' ${fromUnitsSql} and serial_key = ${serialKey}
      union all select id, 'Barcode' ${fromUnitsSql} and barcode = any(${listScannedForms(code.toUpperCase())}::text[])`
  // If several units match, prefer one with exactly this barcode, then one that hasn't left the shop, and then the one that came in
  // last.
  const unit = await tx.find<NonNullable<BarcodeLookup['device']> & { status: string; matched: string }>(sql`
    select device.id, imei1, ${displayStatusSql} as status, matched, (select name from brand where id = brand_id) as brand_name,
      (select name from model where id = model_id) as model_name
    from (${matchesSql}) hit, lateral (select * from device where shop_id = ${shop} and id = hit.id offset 0) device
    where ${isNotRemovedSql}
    order by matched = 'Barcode' and barcode <> ${code.toUpperCase()}, ${blocksNumberReuseSql} desc, came_in_at desc, matched desc
    limit 1`)
  if (!unit) return
  const { status, matched, ...device } = unit
  return { kind: 'device', matched, device, ...(isOnShelf(status) ? { sellable: true } : { status }) }
}

async function findItem(tx: Transaction, shop: string, code: string): Promise<Match> {
  const forms = listScannedForms(code)
  const [match, otherMatch] = await tx.list<
    NonNullable<BarcodeLookup['item']> & { matched: string; free_count: number }
  >(sql`
    select item.id, name, name_ur, variant, sku, qty, rupees(price_paisa) as price, qty - ${heldPiecesSql()} as free_count, matched
    from (
      select id, 'Barcode' as matched from item where shop_id = ${shop} and barcode = any(${forms}::text[])
      union select id, 'Code' from item where shop_id = ${shop} and sku = ${code}
      union select item_id, 'Dealer''s code' from item_supplier_code where shop_id = ${shop} and upper(sku) = any(${forms}::text[])
    ) hit, lateral (select * from item where shop_id = ${shop} and id = hit.id offset 0) item
    where ${isItemListedSql} order by matched fetch first row with ties`)
  if (!match) return
  const { matched, free_count, ...item } = match
  if (otherMatch) return { kind: 'items', matched }
  const sellable = free_count > 0 || (await readShopSettings(tx, shop)).item_prefs.allow_negative_stock
  return { kind: 'item', matched, item, sellable }
}

async function findRepair(tx: Transaction, shop: string, no: string): Promise<Match> {
  const repair = await tx.find<{ id: string }>(
    sql`select id from repair_job where shop_id = ${shop} and no = ${no}`,
  )
  return repair && { kind: 'repair', matched: 'Job number', repair }
}

async function findSale(tx: Transaction, shop: string, no: string): Promise<Match> {
  // A code with only digits is a manufacturer's code, not a bill number.
  if (!/\D/.test(no)) return
  const sale = await findSaleByNumber(tx, shop, no)
  return sale && { kind: 'sale', matched: 'Bill number', sale: { id: sale.id, no: sale.no } }
}
