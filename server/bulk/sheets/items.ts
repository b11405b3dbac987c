import { ItemRequest } from '../../../contract/accessories/items.ts'
import type { builtInItemKinds } from '../../../contract/accessories/values.ts'
import { maxPieces } from '../../../contract/fields.ts'
import { toPaisa } from '../../../contract/money.ts'
import { isItemListedSql, itemLabelSql } from '../../accessories/item-sql.ts'
import { addItem, listKinds } from '../../accessories/items.ts'
import { listViaJson, sql } from '../../core/database/database.ts'
import type { BilingualText } from '../../core/documents/paper.ts'
import { mapInTimeSlices } from '../../core/time-slices.ts'
import { singleRowStep } from '../chunks.ts'
import { bilingual, notesColumn, optional, optionalHelp, required, sampleRowText } from '../columns.ts'
import type { Sheet } from '../sheet.ts'

const kinds = {
  watch: bilingual('Watch', 'گھڑی'),
  charger: bilingual('Charger', 'چارجر'),
  cable: bilingual('Cable', 'تار'),
  cover: bilingual('Cover', 'کور'),
  glass: bilingual('Glass protector', 'گلاس'),
  earphones: bilingual('Earphones', 'ہینڈ فری'),
  speaker: bilingual('Speaker', 'اسپیکر'),
  power_bank: bilingual('Power bank', 'پاور بینک'),
  battery: bilingual('Battery', 'بیٹری'),
  memory: bilingual('Memory card', 'میموری کارڈ'),
  smart_band: bilingual('Smart band', 'سمارٹ بینڈ'),
  car_charger: bilingual('Car charger', 'کار چارجر'),
  holder: bilingual('Mobile holder', 'موبائل ہولڈر'),
  other: bilingual('Other', 'دیگر'),
  sim_tray: bilingual('SIM tray', 'سم ٹرے'),
  part: bilingual('Repair part', 'مرمت کا پرزہ'),
} satisfies Record<(typeof builtInItemKinds)[number], BilingualText>

type Named = Record<'name' | 'brand' | 'compatible', string | null>

/** The key for finding an item that already exists. Two covers with the same name, but for different phones, are two items. */
const identityOf = ({ name, brand, compatible }: Named) =>
  JSON.stringify([name, brand, compatible]).toLowerCase().replace(/\s/g, '')

export const items: Sheet = {
  title: bilingual('Accessories', 'ایکسیسریز'),
  columns: [
    required(
      'name',
      'text',
      bilingual('Name', 'نام'),
      bilingual(
        'An item that the shop has already is not entered again.',
        'جو آئٹم دکان میں پہلے سے ہے وہ دوبارہ درج نہیں ہوتا۔',
      ),
    ),
    required(
      'category',
      'text',
      bilingual('Category', 'کیٹیگری'),
      bilingual('From the list, or a word of your own.', 'فہرست میں سے، یا آپ کا اپنا لفظ۔'),
    ),
    optional(
      'qty',
      'number',
      bilingual('Quantity', 'تعداد'),
      bilingual(
        'The pieces in hand. They come in as old stock: no cash moves.',
        'جتنے موجود ہیں۔ یہ پرانے اسٹاک کے طور پر آتے ہیں: نقدی پر اثر نہیں پڑتا۔',
      ),
    ),
    optional(
      'cost',
      'number',
      bilingual('Unit cost', 'ایک کی لاگت'),
      bilingual('What one piece cost you.', 'ایک عدد آپ کو کتنے کا پڑا۔'),
    ),
    required(
      'price',
      'number',
      bilingual('Sale price', 'قیمتِ فروخت'),
      bilingual('What one piece sells for.', 'ایک عدد کتنے کا بکتا ہے۔'),
    ),
    optional('brand', 'text', bilingual('Brand', 'برانڈ'), optionalHelp),
    optional('compatible', 'text', bilingual('Fits', 'کس موبائل کے لیے'), optionalHelp),
    optional(
      'reorder_level',
      'number',
      bilingual('Low stock at', 'کم اسٹاک کی حد'),
      bilingual('Empty means 3.', 'خالی ہو تو 3۔'),
    ),
    optional('location', 'text', bilingual('Shelf', 'جگہ'), optionalHelp),
    notesColumn,
  ],
  samples: [
    ['Type-C cable', kinds.cable, 36, 150, 350, null, null, 10, null, sampleRowText],
    ['25W charger', kinds.charger, 12, 900, 1500, 'Samsung', null, null, null, sampleRowText],
    ['Silicone cover', kinds.cover, 20, 120, 400, null, 'iPhone 13', null, null, sampleRowText],
  ],
  async listChoices(tx, shop) {
    const names = new Map<string, BilingualText>(Object.entries(kinds))
    return {
      category: (await listKinds(tx, shop)).map((value) => ({
        value,
        name: names.get(value) ?? bilingual(value, value),
      })),
    }
  },

  async plan({ database, asker }, rows) {
    const known = await database.transaction((tx) =>
      tx.list<Named>(sql`
        select ${itemLabelSql} as name, brand, compatible from item where shop_id = ${asker.shop} and ${isItemListedSql}`),
    )
    const taken = new Set(known.map(identityOf))
    return mapInTimeSlices(rows, (row) => {
      const item = {
        name: row.text('name', 150),
        category: row.choice('category', { orOwn: true }),
        price: row.money('price'),
        brand: row.text('brand', 80),
        compatible: row.text('compatible', 200),
        reorder_level: row.count('reorder_level', 0, maxPieces) ?? undefined,
        location: row.text('location', 60),
        description: row.text('notes'),
      }
      const qty = row.count('qty', 0, maxPieces) ?? 0
      const cost = row.money('cost') ?? 0
      const identity = identityOf(item)
      const refuseDuplicate = () =>
        row.fail(
          'name',
          'this item is in the shop already, or further up in the sheet.',
          'یہ آئٹم دکان میں یا شیٹ میں اوپر پہلے سے ہے۔',
        )
      if (taken.has(identity)) refuseDuplicate()
      return singleRowStep(row, async ({ tx, asker, created, known, made }) => {
        if (known.has(identity)) return refuseDuplicate()
        const opening = { qty, cost_paisa: toPaisa(cost) }
        made.add({ kind: 'item', id: await addItem(tx, asker, ItemRequest.parse(item), { opening }) })
        known.set(identity, item)
        created.items++
        if (qty && !cost)
          row.note(
            'Without a cost, all of the price will count as profit.',
            'لاگت کے بغیر پوری قیمت منافع گنی جائے گی۔',
          )
        if (item.price! < cost) row.note('The sale price is under the cost.', 'قیمتِ فروخت لاگت سے کم ہے۔')
      })
    })
  },

  listExported: (tx, shop) =>
    listViaJson(
      tx,
      sql`
    select ${itemLabelSql} as name, category, qty, rupees(avg_cost_paisa) as cost, rupees(price_paisa) as price, brand, compatible,
      reorder_level, location, description as notes
    from item where shop_id = ${shop} and ${isItemListedSql} order by lower(item.name), variant, sku`,
    ),
}
