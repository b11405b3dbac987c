import { type Paisa, sumOf } from '../../../contract/money.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import { sortRowsBy } from '../../../contract/stock/lists.ts'
import { isOnShelf } from '../../../contract/stock/values.ts'
import { isItemListedSql, itemLabelSql } from '../../accessories/item-sql.ts'
import { sumMoneyByAccountKind } from '../../books/cash-accounts.ts'
import { sumKhatas } from '../../books/khata.ts'
import { listViaJson, sql, type Transaction } from '../../core/database/database.ts'
import {
  type Column,
  column,
  figure,
  figures,
  isEmpty,
  section,
  table,
} from '../../core/documents/content.ts'
import { createPaper, type Paper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { cellText } from '../../core/documents/tables.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, canManage, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { costOf, createUnitColumns, listUnitsForPaper } from '../../stock/shelf/columns.ts'
import { readTallyAccess } from '../../stock/shelf/tally-access.ts'
import { isOwnedByShopSql } from '../../stock/unit-sql.ts'
import { modelText, statusWords } from '../../stock/unit-words.ts'

/** A printed sheet for counting the stock by hand. */
export const stockTally = defineRoutes((on) => {
  on.get('/exports/stock-tally', { who: shopStaff }, exportTally)
})

interface Item {
  name: string
  sku: string
  location: string | null
  qty: number
  value_paisa: Paisa
}

const secret = { secret: true }

async function exportTally(tx: Transaction, asker: Asker, query: RequestTo<'GET /exports/stock-tally'>) {
  const mayPrint = query.staff ? (await readTallyAccess(tx, asker)).allowed : canManage(asker)
  if (!mayPrint) throw new Refusal(query.staff ? 'tally_not_allowed' : 'forbidden')
  // The staff's copy hides all prices and the names of the sellers.
  const paper = { ...(await createPaper(tx, asker, query)), showsSecrets: !query.staff }
  const units = sortRowsBy(await listUnitsForPaper(tx, asker, isOwnedByShopSql), modelText, true)
  const items = await listViaJson<Item>(
    tx,
    sql`
    select ${itemLabelSql} as name, sku, location, qty, value_paisa
    from item where shop_id = ${asker.shop} and ${isItemListedSql} and qty <> 0 order by category, lower(item.name), variant`,
  )
  return exportReport(paper, {
    file: query.staff ? 'stock-tally-staff' : 'stock-tally',
    title: query.staff
      ? { en: 'Stock tally sheet: staff copy', ur: 'اسٹاک گنتی شیٹ: عملے کی کاپی' }
      : { en: 'Stock tally sheet', ur: 'اسٹاک گنتی شیٹ' },
    period: { as_of: asker.day },
    content: [
      section({ en: 'Summary', ur: 'خلاصہ' }, [
        stockCountFigures(units, items),
        !query.staff && (await readMoneyFigures(tx, asker, units, items)),
        units.length > 0 && modelTable(units),
      ]),
      section({ en: 'Phones', ur: 'موبائل' }, [unitTable(paper, units)]),
      section({ en: 'Items', ur: 'آئٹم' }, [itemTable(items)]),
    ],
    signatures: [
      { name: { en: 'Counted by', ur: 'گنتی کرنے والا' } },
      { name: { en: 'Checked by', ur: 'جانچنے والا' } },
    ],
  })
}

const countOnShelf = (units: Device[]) => units.filter(({ status }) => isOnShelf(status)).length

function stockCountFigures(units: Device[], items: Item[]) {
  const statusFigure = (status: Device['status']) => {
    const { en, ur } = statusWords[status]
    return figure('count', en, ur, units.filter((unit) => unit.status === status).length)
  }
  return figures([
    figure(
      'count',
      'Devices on hand',
      'کل ڈیوائس',
      units.filter(({ status }) => status !== 'on_loan').length,
    ),
    figure('count', 'In the shop', 'دکان میں', countOnShelf(units), { strong: true }),
    statusFigure('in_repair'),
    statusFigure('with_customer_for_approval'),
    statusFigure('on_loan'),
    statusFigure('faulty'),
    figure(
      'count',
      'Reserved',
      'ریزرو',
      units.filter((unit) => unit.reserved_party_id && isOnShelf(unit.status)).length,
    ),
    figure(
      'count',
      'Item pieces',
      'اشیاء کی تعداد',
      sumOf(items, ({ qty }) => Math.max(qty, 0)),
    ),
  ])
}

async function readMoneyFigures(tx: Transaction, { shop, day, user }: Asker, units: Device[], items: Item[]) {
  const khataSums = await sumKhatas(tx, shop)
  const [unitsCost, itemsCost] = [sumOf(units, costOf), sumOf(items, (item) => item.value_paisa)]
  return figures(
    [
      figure('money', ...labelWithAmanat(units, 'Devices at cost', 'ڈیوائس، قیمتِ خرید پر'), unitsCost),
      figure('money', 'Items at cost', 'اشیاء، قیمتِ خرید پر', itemsCost),
      figure('money', 'Stock value', 'اسٹاک کی مالیت', unitsCost + itemsCost, { strong: true }),
      figure('money', 'To get', 'لینے ہیں', khataSums.receivable_paisa),
      figure('money', 'To give', 'دینے ہیں', khataSums.payable_paisa),
      user.role === 'owner' &&
        figure(
          'money',
          'Cash + bank',
          'نقد اور بینک',
          sumOf(await sumMoneyByAccountKind(tx, shop, day), (sums) => sums.balance_paisa),
        ),
    ],
    secret,
  )
}

/** Adds "with amanat" to a label if the sheet lists phones that are out on amanat. */
const labelWithAmanat = (units: Device[], en: string, ur: string): [en: string, ur: string] =>
  units.some(({ status }) => status === 'on_loan') ? [`${en}, with amanat`, `${ur}، امانت سمیت`] : [en, ur]

function modelTable(units: Device[]) {
  const unitsByModel = new Map<string, Device[]>()
  for (const unit of units)
    unitsByModel.set(unit.model_id, [...(unitsByModel.get(unit.model_id) ?? []), unit])
  return table(
    [...unitsByModel.values()],
    [
      column('text', 'Model', 'ماڈل', (modelUnits) => modelUnits[0]!.model_name),
      column('count', ...labelWithAmanat(units, 'On hand', 'کل'), (modelUnits) => modelUnits.length, {
        total: 'sum',
      }),
      column('count', 'In the shop', 'دکان میں', countOnShelf, { total: 'sum' }),
      column('money', 'Cost', 'قیمتِ خرید', (modelUnits) => sumOf(modelUnits, costOf), {
        total: 'sum',
        ...secret,
      }),
      column('blank', 'Counted', 'گنے گئے', () => null),
    ],
    { groupBy: (modelUnits) => modelUnits[0]!.brand_name },
  )
}

function unitTable(paper: Paper, units: Device[]) {
  const unitColumns = createUnitColumns(paper)
  // Shows where a unit is if it isn't on the shelf, or that it is reserved.
  const locationColumn = column('text', 'Where', 'کہاں', (unit: Device) => {
    const statusText = unit.status !== 'in_stock' && paper.localize(statusWords[unit.status])
    const reservedText = unit.reserved_party_id && paper.localize({ en: 'Reserved', ur: 'ریزرو' })
    return [statusText, reservedText, unit.location].filter(Boolean).join(' · ')
  })

  /** In a PDF, the facts of a unit share one column, on two lines. In a workbook, each fact has its own column. */
  const createTwoLineColumns = (
    kind: 'text' | 'code',
    firstLineColumn: Column<Device>,
    ...secondLineColumns: Column<Device>[]
  ): Column<Device>[] => {
    if (paper.format !== 'pdf') return [firstLineColumn, ...secondLineColumns]
    const joinFacts = (unit: Device, factColumns: Column<Device>[]) =>
      factColumns
        .map((factColumn) => cellText(paper, factColumn.kind, factColumn.getCell(unit)))
        .filter((text) => !isEmpty(text))
        .join(' · ')
    return [
      {
        kind,
        name: firstLineColumn.name,
        getCell: (unit) =>
          `${joinFacts(unit, [firstLineColumn])}\n${joinFacts(unit, secondLineColumns)}`.trim(),
      },
    ]
  }
  return table(units, [
    ...createTwoLineColumns('text', unitColumns.name, unitColumns.storage, unitColumns.colour),
    ...createTwoLineColumns('code', unitColumns.imei, unitColumns.barcode),
    ...createTwoLineColumns('text', unitColumns.condition, unitColumns.pta),
    locationColumn,
    { ...unitColumns.source, ...secret },
    unitColumns.cost,
    { ...unitColumns.asking, ...secret },
    column('tick', 'Seen', 'ملا', () => null),
  ])
}

const itemTable = (items: Item[]) =>
  table(items, [
    column('text', 'Item', 'چیز', (item) => item.name),
    column('code', 'Code', 'کوڈ', (item) => item.sku),
    column('text', 'Shelf', 'شیلف', (item) => item.location),
    column('count', 'Qty', 'تعداد', (item) => item.qty, { total: 'sum' }),
    column('money', 'Cost', 'قیمتِ خرید', (item) => item.value_paisa, { total: 'sum', ...secret }),
    column('blank', 'Counted', 'گنے گئے', () => null),
  ])
