import type { BarcodeChoices, BarcodeSettings } from '../../contract/settings/labels.ts'
import { encodeWithPattern } from '../../contract/settings/price-code.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { bilingualName, createPaper } from '../core/documents/paper.ts'
import { printStickers } from '../core/documents/stickers.ts'
import { type Asker, defineRoutes, owner, type RequestTo } from '../core/http/requests.ts'
import { type BarcodeNumbering, formatBarcode, readBarcodeSettings } from './own-barcodes.ts'

const typeNames = { code128: 'Code 128', ean13: 'EAN-13', qr: 'QR' }

/** The codes on the shop's stickers: its own barcodes, and prices as a code that only the shop can read. */
export const stickerCodes = defineRoutes((on) => {
  on.get('/barcodes/settings', { who: owner }, describeBarcodeSettings)
  on.patch('/barcodes/settings', { who: owner }, saveBarcodeSettings)
  on.get('/barcodes/test-label', { who: owner }, printTestLabel)

  // Every unit and item gets its barcode when it is created. So the button "Barcodes for old stock" never creates any.
  on.post('/barcodes/backfill', { who: owner, unlogged: true }, async () => ({ devices: 0, items: 0 }))

  on.post(
    '/labels/price-code/preview',
    { who: owner, unlogged: true },
    async (_tx, _asker, { pattern, amounts }) => ({
      codes: amounts.map((amount) => ({ amount, code: encodeWithPattern(amount, pattern) })),
      overlap: [pattern.lakh, pattern.thousand, pattern.hundred].filter((sign) =>
        pattern.digits.includes(sign),
      ),
    }),
  )
})

async function describeBarcodeSettings(tx: Transaction, asker: Asker): Promise<BarcodeSettings> {
  const settings = await readBarcodeSettings(tx, asker.shop)
  return {
    ...settings,
    next_value: await findNextBarcode(tx, asker, settings),
    next_type: typeNames[settings.type],
    types: Object.entries(typeNames).map(([key, label]) => ({ key: key as keyof typeof typeNames, label })),
  }
}

async function saveBarcodeSettings(tx: Transaction, asker: Asker, choices: BarcodeChoices) {
  const { type, prefix, value_mode, start_number } = choices
  await tx.run(sql`
    insert into barcode_setting (shop_id, type, prefix, value_mode, start_number)
    values (${asker.shop}, ${type}, ${prefix}, ${value_mode}, ${start_number})
    on conflict (shop_id) do update
    set type = excluded.type, prefix = excluded.prefix, value_mode = excluded.value_mode, start_number = excluded.start_number`)
  await logActivity(tx, asker, { action: 'update', entity: 'shop' })
}

/**
 * Returns the barcode that `allocateBarcodes` would reserve next, and reserves nothing. `settings.seq`: the number in the latest
 * barcode. `code` and `barcode` differ only for EAN-13, whose barcodes have no letters.
 */
async function findNextBarcode(tx: Transaction, asker: Asker, settings: BarcodeNumbering): Promise<string> {
  for (let number = Math.max(settings.seq + 1, settings.start_number); ; number++) {
    const { code, barcode } = formatBarcode(settings, number)
    const existingBarcode = await tx.find(sql`
      select code from own_barcode where business_id = ${asker.business} and code in (${code}, ${barcode}) limit 1`)
    if (!existingBarcode) return barcode
  }
}

/**
 * Prints a test label. It shows the barcode of a unit or item in stock, if there is one of this type, so that scanning it finds
 * something.
 */
async function printTestLabel(tx: Transaction, asker: Asker, query: RequestTo<'GET /barcodes/test-label'>) {
  const paper = await createPaper(tx, asker, query)
  const savedSettings = await readBarcodeSettings(tx, asker.shop)
  const type = query.type ?? savedSettings.type
  const fitsTypeSql = sql`shop_id = ${asker.shop} and barcode ~ ${type === 'ean13' ? '^[0-9]{13}$' : '^.{1,15}$'}`
  const goodsInStock = await tx.find<{ barcode: string }>(sql`
    select barcode from device where ${fitsTypeSql} and status = 'in_stock'
    union all select barcode from item where ${fitsTypeSql} and qty > 0
    limit 1`)
  const code = goodsInStock?.barcode ?? (await findNextBarcode(tx, asker, { ...savedSettings, type }))
  const { name, name_ur, label_prefs } = paper.settings
  const [, w, h] = /^([2-9]\d)x([1-9]\d)$/.exec(label_prefs?.size ?? '') ?? []
  return printStickers(
    paper,
    { ids: [code], copies: 1, size: '50x30', lang: query.lang, ...(w && { w: Number(w), h: Number(h) }) },
    [{ id: code }],
    {
      shop: { style: 'line', text: () => bilingualName(name, name_ur) },
      name: { style: 'title', text: () => ({ en: 'Test label', ur: 'ٹیسٹ لیبل' }) },
      type: { style: 'small', text: () => typeNames[type] },
      barcode: { style: 'barcode', text: () => code, isOnSmallStickers: true },
      number: { style: 'line', text: () => code, isOnSmallStickers: true },
    },
    { symbol: type },
  )
}
