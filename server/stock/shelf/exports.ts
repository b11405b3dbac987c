import type { Device } from '../../../contract/stock/devices.ts'
import {
  defaultStockFields,
  priceSortKey,
  sortRowsBy,
  stockColumnKeys,
} from '../../../contract/stock/lists.ts'
import { groupIntoLots } from '../../../contract/trade/lots.ts'
import { adaptToGoods } from '../../../contract/words/other-goods.ts'
import { findGoods } from '../../catalogue/goods-search.ts'
import { emptySql, sql, type Transaction } from '../../core/database/database.ts'
import { type Column, column, isEmpty, table } from '../../core/documents/content.ts'
import { formatNumber } from '../../core/documents/format.ts'
import { createPaper, type Paper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { lockOn, unitsWhere } from '../unit-sql.ts'
import { modelText } from '../unit-words.ts'
import { askingOf, type ColumnKey, listForPaper, unitColumnsOn } from './columns.ts'

/** Exports the stock page's list, and two price lists made from it. */
export const stockExports = defineRoutes((on) => {
  on.get('/exports/stock', { who: shopStaff, ofYears: true }, exportStock)
})

type Request = RequestTo<'GET /exports/stock'>

/** The units that any customer can buy. Units with a pending ID check are included. */
const forSale = sql`and device.status = 'in_stock' and device.reserved_party_id is null
  and device.verification_status <> 'flagged' and not ${lockOn}`

async function exportStock(tx: Transaction, asker: Asker, request: Request) {
  const { copy, statuses, status = statuses.length ? 'all' : 'in_stock' } = request
  const own = await createPaper(tx, asker, request)
  // A price list is given to other people, so it never shows secrets, whoever prints it.
  const paper = copy ? { ...own, showsSecrets: false } : own
  const whichOf = (q = request.q) =>
    sql`${unitsWhere(asker, { ...request, status, q })} ${copy === 'customer' ? forSale : emptySql}`
  // Tolerate typing errors as on the screen: "samsng" finds Samsung.
  const [which = whichOf()] = await findGoods(tx, asker.shop, request.q, async (q) => {
    const found = whichOf(q)
    return (await tx.find(sql`select from device where ${found} limit 1`)) ? [found] : []
  })
  const units = inOrder(paper, await listForPaper(tx, asker, which), request)
  const report = { list: wholeList, staff: staffCopy, customer: customerCopy }[copy ?? 'list']
  const count = formatNumber(units.length)
  return exportReport(paper, {
    period: { as_of: asker.day },
    about: [request.q && { en: `Search: ${request.q}`, ur: `تلاش: ${request.q}` }],
    result: { en: `Devices on this list: ${count}.`, ur: `اس فہرست میں ${count} ڈیوائس ہیں۔` },
    ...report(paper, units, request),
  })
}

function inOrder(paper: Paper, units: Device[], { sort, desc }: Pick<Request, 'sort' | 'desc'>): Device[] {
  if (sort === 'oldest') return sortRowsBy(units, (unit) => Date.parse(unit.first_seen_at), true)
  if (sort === 'asking') return sortRowsBy(units, priceSortKey, !desc)
  const by = sort && unitColumnsOn(paper)[sort]
  // Ignore a sort by a secret column, because the order alone would show which of two phones cost more.
  if (!by || (by.secret && !paper.showsSecrets)) return units
  const valueIn = (unit: Device) => {
    const cell = by.cell(unit)
    return typeof cell === 'object' && cell && 'en' in cell
      ? paper.say(cell)
      : (cell as string | number | null)
  }
  return sortRowsBy(units, valueIn, !desc)
}

/** Leaves out empty columns in a PDF. A workbook keeps them, because formulas may refer to them. */
function columnsOf(paper: Paper, units: Device[], keys: ColumnKey[]): Column<Device>[] {
  const all = unitColumnsOn(paper)
  return keys
    .map((key) => all[key])
    .filter(({ cell }) => paper.format !== 'pdf' || units.some((unit) => !isEmpty(cell(unit))))
}

function wholeList(paper: Paper, units: Device[], { cols }: Request) {
  const chosen = cols.length ? stockColumnKeys.filter((key) => cols.includes(key)) : defaultStockFields
  return {
    file: 'stock',
    title: { en: 'Stock', ur: 'اسٹاک' },
    content: [table(units, columnsOf(paper, units, ['name', ...chosen]))],
  }
}

function staffCopy(paper: Paper, units: Device[]) {
  const keys: ColumnKey[] = [
    'imei',
    'imei2',
    'serial',
    'barcode',
    'storage',
    'ram',
    'colour',
    'condition',
    'grade',
    'pta',
    'battery',
    'cycles',
    'days',
  ]
  const isAllInStock = units.every(({ status }) => status === 'in_stock')
  return {
    file: 'stock-prices',
    title: { en: 'Price list for the staff', ur: 'عملے کے لیے قیمتوں کی فہرست' },
    content: [
      table(
        sortRowsBy(units, modelText, true),
        [
          ...columnsOf(paper, units, isAllInStock ? keys : [...keys, 'status']),
          column('count', 'Qty', 'تعداد', () => 1, { total: 'sum' }),
          unitColumnsOn(paper).asking,
        ],
        { groupBy: modelText },
      ),
    ],
  }
}

/** Builds the customers' price list. It has no totals, because they would show the value of the shop's stock. */
function customerCopy(paper: Paper, units: Device[], { sort }: Request) {
  const columns = [
    ...columnsOf(paper, units, ['name', 'storage', 'ram', 'colour', 'condition', 'pta', 'battery']),
    column('money', 'Price', 'قیمت', askingOf),
  ]
  const lots = groupIntoLots(sort ? units : sortRowsBy(units, modelText, true), (unit) =>
    columns.map(({ cell }) => cell(unit)),
  )
  const pieces = new Map(lots.map((lot) => [lot[0]!, lot.length]))
  const qty = column('count', 'Qty', 'تعداد', (unit: Device) => pieces.get(unit)!)
  return {
    file: 'phones-for-sale',
    title: adaptToGoods({ en: 'Phones for sale', ur: 'موبائل برائے فروخت' }, paper.goods),
    about: [],
    content: [
      table([...pieces.keys()], [...columns.slice(0, -1), qty, ...columns.slice(-1)], { totals: [] }),
    ],
  }
}
