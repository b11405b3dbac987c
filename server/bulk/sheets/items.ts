import { ItemRequest } from '../../../contract/accessories/items.ts'
import { maxPieces } from '../../../contract/fields.ts'
import { toPaisa } from '../../../contract/money.ts'
import { isItemListedSql, itemLabelSql } from '../../accessories/item-sql.ts'
import { addItem, listItemKinds } from '../../accessories/items.ts'
import { kindNames } from '../../accessories/kinds.ts'
import { listViaJson, sql } from '../../core/database/database.ts'
import type { BilingualText } from '../../core/documents/paper.ts'
import { mapInTimeSlices } from '../../core/time-slices.ts'
import { singleRowStep } from '../chunks.ts'
import {
  bilingual,
  notesColumn,
  optionalColumn,
  optionalHelp,
  requiredColumn,
  sampleRowText,
} from '../columns.ts'
import type { SheetDefinition } from '../sheet.ts'

type IdentityFields = Record<'name' | 'brand' | 'compatible', string | null>

/** The key for finding an item that already exists. Two covers with the same name, but for different phones, are two items. */
const itemIdentityKey = ({ name, brand, compatible }: IdentityFields) =>
  JSON.stringify([name, brand, compatible]).toLowerCase().replace(/\s/g, '')

export const items: SheetDefinition = {
  title: bilingual('Accessories', 'ایکسیسریز'),
  columns: [
    requiredColumn(
      'name',
      'text',
      bilingual('Name', 'نام'),
      bilingual(
        'An item that the shop has already is not entered again.',
        'جو آئٹم دکان میں پہلے سے ہے وہ دوبارہ درج نہیں ہوتا۔',
      ),
    ),
    requiredColumn(
      'category',
      'text',
      bilingual('Category', 'کیٹیگری'),
      bilingual('From the list, or a word of your own.', 'فہرست میں سے، یا آپ کا اپنا لفظ۔'),
    ),
    optionalColumn(
      'qty',
      'number',
      bilingual('Quantity', 'تعداد'),
      bilingual(
        'The pieces in hand. They come in as old stock: no cash moves.',
        'جتنے موجود ہیں۔ یہ پرانے اسٹاک کے طور پر آتے ہیں: نقدی پر اثر نہیں پڑتا۔',
      ),
    ),
    optionalColumn(
      'cost',
      'number',
      bilingual('Unit cost', 'ایک کی لاگت'),
      bilingual('What one piece cost you.', 'ایک عدد آپ کو کتنے کا پڑا۔'),
    ),
    requiredColumn(
      'price',
      'number',
      bilingual('Sale price', 'قیمتِ فروخت'),
      bilingual('What one piece sells for.', 'ایک عدد کتنے کا بکتا ہے۔'),
    ),
    optionalColumn('brand', 'text', bilingual('Brand', 'برانڈ'), optionalHelp),
    optionalColumn('compatible', 'text', bilingual('Fits', 'کس موبائل کے لیے'), optionalHelp),
    optionalColumn(
      'reorder_level',
      'number',
      bilingual('Low stock at', 'کم اسٹاک کی حد'),
      bilingual('Empty means 3.', 'خالی ہو تو 3۔'),
    ),
    optionalColumn('location', 'text', bilingual('Shelf', 'جگہ'), optionalHelp),
    notesColumn,
  ],
  samples: [
    ['Type-C cable', kindNames.cable, 36, 150, 350, null, null, 10, null, sampleRowText],
    ['25W charger', kindNames.charger, 12, 900, 1500, 'Samsung', null, null, null, sampleRowText],
    ['Silicone cover', kindNames.cover, 20, 120, 400, null, 'iPhone 13', null, null, sampleRowText],
  ],
  async listChoices(tx, shop) {
    const names = new Map<string, BilingualText>(Object.entries(kindNames))
    return {
      category: (await listItemKinds(tx, shop)).map((value) => ({
        value,
        name: names.get(value) ?? bilingual(value, value),
      })),
    }
  },

  async planSteps({ database, asker }, rows) {
    const existingItems = await database.transaction((tx) =>
      tx.list<IdentityFields>(sql`
        select ${itemLabelSql} as name, brand, compatible from item where shop_id = ${asker.shop} and ${isItemListedSql}
        union all
        -- Items of earlier uploads as their sheets had them, because they may have been renamed since.
        select sheet_values ->> 'name', sheet_values ->> 'brand', sheet_values ->> 'compatible'
        from bulk_import_record record join item on item.shop_id = record.shop_id and item.id = record_id
        where record.shop_id = ${asker.shop} and record.kind = 'item' and sheet_values is not null and ${isItemListedSql}`),
    )
    const existingIdentities = new Set(existingItems.map(itemIdentityKey))
    return mapInTimeSlices(rows, (row) => {
      const item = {
        name: row.readText('name', 150),
        category: row.readChoice('category', { allowOther: true }),
        price: row.readMoney('price'),
        brand: row.readText('brand', 80),
        compatible: row.readText('compatible', 200),
        reorder_level: row.readCount('reorder_level', 0, maxPieces) ?? undefined,
        location: row.readText('location', 60),
        description: row.readText('notes'),
      }
      const qty = row.readCount('qty', 0, maxPieces) ?? 0
      const cost = row.readMoney('cost') ?? 0
      const identity = itemIdentityKey(item)
      const failAsDuplicate = () =>
        row.fail(
          'name',
          'this item is in the shop already, or further up in the sheet.',
          'یہ آئٹم دکان میں یا شیٹ میں اوپر پہلے سے ہے۔',
        )
      if (existingIdentities.has(identity)) failAsDuplicate()
      return singleRowStep(row, async ({ tx, asker, createdCounts, seenInSheet, createdRecords }) => {
        if (seenInSheet.has(identity)) return failAsDuplicate()
        const opening = { qty, cost_paisa: toPaisa(cost) }
        createdRecords.add({
          kind: 'item',
          id: await addItem(tx, asker, ItemRequest.parse(item), { opening }),
          sheet_values: item,
        })
        seenInSheet.set(identity, item)
        createdCounts.items++
        if (qty && !cost)
          row.note(
            'Without a cost, all of the price will count as profit.',
            'لاگت کے بغیر پوری قیمت منافع گنی جائے گی۔',
          )
        if (item.price! < cost) row.note('The sale price is under the cost.', 'قیمتِ فروخت لاگت سے کم ہے۔')
      })
    })
  },

  listExportRecords: (tx, shop) =>
    listViaJson(
      tx,
      sql`
    select ${itemLabelSql} as name, category, qty, rupees(avg_cost_paisa) as cost, rupees(price_paisa) as price, brand, compatible,
      reorder_level, location, description as notes
    from item where shop_id = ${shop} and ${isItemListedSql} order by lower(item.name), variant, sku`,
    ),
}
