import { shopDay } from '../../../contract/days.ts'
import { type Paisa, toRupees } from '../../../contract/money.ts'
import { encodePrice } from '../../../contract/settings/price-code.ts'
import { isImei, takesImei } from '../../../contract/stock/values.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { formatDay } from '../../core/documents/format.ts'
import { bilingualName, createPaper, type Paper } from '../../core/documents/paper.ts'
import { logStickers, printStickers, type StickerField } from '../../core/documents/stickers.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { readBarcodeSettings } from '../../settings/own-barcodes.ts'
import { isNotRemovedSql } from '../unit-sql.ts'
import { conditionWords, lockWords, memoryText, modelText, ptaText } from '../unit-words.ts'
import { formatUnitName } from '../units.ts'
import { askingPriceOf, costOf, listUnitsForPaper } from './columns.ts'

/**
 * Prints stickers, and logs it. A unit's own history doesn't record it, because old stock with a recorded event could no longer be
 * removed.
 */
export const stickers = defineRoutes((on) => {
  on.get('/labels/devices', { who: shopStaff }, printUnitStickers)
  on.get('/labels/items', { who: shopStaff }, printItemStickers)
})

async function printUnitStickers(tx: Transaction, asker: Asker, query: RequestTo<'GET /labels/devices'>) {
  const paper = await createPaper(tx, asker, query)
  const units = await listUnitsForPaper(tx, asker, sql`id = any(${query.ids}::uuid[]) and ${isNotRemovedSql}`)
  refuseMissingRows(query.ids, units)
  const { type: barcodeType } = await readBarcodeSettings(tx, asker.shop)
  await logStickers(
    tx,
    asker,
    query,
    units.map(({ brand_name, model_name, imei1 }) =>
      formatUnitName({ label: `${brand_name} ${model_name}`, imei1 }),
    ),
  )
  const showsImei = query.fields?.includes('imei') ?? true
  return printStickers(
    paper,
    query,
    units,
    {
      shop: shopField(paper),
      name: { style: 'title', text: modelText, isOnSmallStickers: true },
      locked: {
        style: 'title',
        text: ({ lock_type }) => lock_type && lockWords[lock_type],
        isMandatory: true,
      },
      specs: {
        style: 'small',
        text: (unit) => [unit.specs?.cpu, memoryText(unit), unit.colour_name].filter(Boolean).join('\n'),
      },
      ram: { style: 'small', text: ({ ram_gb }) => Boolean(ram_gb) && `${ram_gb}GB RAM` },
      battery: {
        style: 'small',
        text: ({ battery_health: n }) => n !== null && { en: `Battery ${n}%`, ur: `بیٹری \u200e${n}%` },
      },
      cycles: {
        style: 'small',
        text: ({ battery_cycles: n }) => n !== null && { en: `${n} cycles`, ur: `${n} سائیکل` },
      },
      condition: { style: 'small', text: (unit) => conditionWords[unit.condition] },
      pta: {
        style: 'small',
        text: (unit) => takesImei(unit) && unit.pta_status !== 'unknown' && ptaText(paper, unit.pta_status),
      },
      price: priceField(paper, askingPriceOf),
      barcode: {
        style: 'barcode',
        text: (unit) => (query.bar === 'imei' && isImei(unit.imei1) ? unit.imei1 : unit.barcode),
        isOnSmallStickers: true,
      },
      imei: { style: 'line', text: (unit) => unit.imei1, isOnSmallStickers: true },
      // If a unit has no IMEI, the line for the IMEI already shows its serial number.
      serial: {
        style: 'small',
        text: ({ serial, imei1 }) => serial && !(showsImei && serial === imei1) && `S/N ${serial}`,
      },
      last4: { style: 'small', text: (unit) => `#${unit.imei1.slice(-4)}` },
      date: { style: 'small', text: (unit) => formatDay(shopDay(new Date(unit.first_seen_at))) },
      code: codedPriceField(paper, costOf),
      pcode: codedPriceField(paper, askingPriceOf),
    },
    { symbol: barcodeType },
  )
}

interface Item {
  id: string
  name: string
  name_ur: string | null
  variant: string | null
  barcode: string
  price_paisa: Paisa
  avg_cost_paisa: Paisa
}

async function printItemStickers(tx: Transaction, asker: Asker, query: RequestTo<'GET /labels/items'>) {
  const paper = await createPaper(tx, asker, query)
  const items = await tx.list<Item>(sql`
    select id, name, name_ur, variant, barcode, price_paisa, avg_cost_paisa
    from item where shop_id = ${asker.shop} and id = any(${query.ids}::uuid[])`)
  refuseMissingRows(query.ids, items)
  const { type: barcodeType } = await readBarcodeSettings(tx, asker.shop)
  await logStickers(
    tx,
    asker,
    query,
    items.map(({ name, variant }) => [name, variant].filter(Boolean).join(' · ')),
  )
  const formatItemName = ({ name, name_ur, variant }: Item) =>
    [paper.localize(bilingualName(name, name_ur)), variant].filter(Boolean).join('\n')
  return printStickers(
    paper,
    query,
    items,
    {
      shop: shopField(paper),
      name: { style: 'title', text: formatItemName, isOnSmallStickers: true },
      price: priceField(paper, (item: Item) => item.price_paisa),
      barcode: { style: 'barcode', text: (item) => item.barcode, isOnSmallStickers: true },
      // An item has no IMEI. This field prints the number under its barcode.
      imei: { style: 'line', text: (item) => item.barcode, isOnSmallStickers: true },
      date: { style: 'small', text: () => formatDay(asker.day) },
      code: codedPriceField(paper, (item: Item) => item.avg_cost_paisa),
      pcode: codedPriceField(paper, (item: Item) => item.price_paisa),
    },
    { symbol: barcodeType },
  )
}

/** Refuses the print if something wasn't found: with one sticker missing, all later ones would go onto the wrong boxes. */
function refuseMissingRows(ids: string[], rows: unknown[]) {
  if (rows.length < new Set(ids).size) throw new Refusal('not_found')
}

const shopField = ({ settings }: Paper): StickerField<unknown> => ({
  style: 'line',
  text: () => bilingualName(settings.name, settings.name_ur),
})

const priceField = <Row>(paper: Paper, priceOf: (row: Row) => Paisa | null): StickerField<Row> => ({
  style: 'large',
  isOnSmallStickers: true,
  text: (row) => Boolean(priceOf(row)) && paper.formatPaisa(priceOf(row)!),
})

/**
 * Prints a price in the shop's letter code. Only owners and managers may print it, even for the asking price: next to the same
 * price in digits, the code would reveal its letters.
 */
const codedPriceField = <Row>(paper: Paper, priceOf: (row: Row) => Paisa | null): StickerField<Row> => ({
  style: 'small',
  secret: true,
  text: (row) => Boolean(priceOf(row)) && encodePrice(toRupees(priceOf(row)!), paper.settings),
})
