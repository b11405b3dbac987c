import type { Device } from '../../../contract/stock/devices.ts'
import { defaultStockFields, sortRowsBy, stockColumnKeys } from '../../../contract/stock/lists.ts'
import { shelfStatuses } from '../../../contract/stock/values.ts'
import { searchWithSpellingCorrection } from '../../catalogue/goods-search.ts'
import { emptySql, sql, type Transaction } from '../../core/database/database.ts'
import { type Column, column, isEmpty, table } from '../../core/documents/content.ts'
import { formatNumber } from '../../core/documents/format.ts'
import { createPaper, type Paper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { groupIntoLots } from '../../core/lots.ts'
import { isLockedSql, unitFilterSql } from '../unit-sql.ts'
import { modelText } from '../unit-words.ts'
import { askingPriceOf, type ColumnKey, createUnitColumns, listUnitsForPaper } from './columns.ts'

/** Exports the stock page's list, and two price lists made from it. */
export const stockExports = defineRoutes((on) => {
  on.get('/exports/stock', { who: shopStaff, toleratesChanges: true }, exportStock)
})

type StockExportRequest = RequestTo<'GET /exports/stock'>

/** The units that any customer can buy. Units with a pending ID check are included. */
const forSaleClause = sql`and device.status = 'in_stock' and device.reserved_party_id is null
  and device.verification_status <> 'flagged' and not ${isLockedSql}`

async function exportStock(tx: Transaction, asker: Asker, request: StockExportRequest) {
  const { copy: priceListFor, status } = request
  const statuses = status || request.statuses.length ? request.statuses : [...shelfStatuses]
  const requestedPaper = await createPaper(tx, asker, request)
  // A price list is given to other people, so it never shows secrets, whoever prints it.
  const paper = priceListFor ? { ...requestedPaper, showsSecrets: false } : requestedPaper
  const createFilter = (q = request.q) =>
    sql`${unitFilterSql(asker, { ...request, statuses, q })} ${priceListFor === 'customer' ? forSaleClause : emptySql}`
  // Tolerate typing errors as on the screen: "samsng" finds Samsung.
  const [filter = createFilter()] = await searchWithSpellingCorrection(
    tx,
    asker.shop,
    request.q,
    async (q) => {
      const filterWithMatches = createFilter(q)
      return (await tx.find(sql`select from device where ${filterWithMatches} limit 1`))
        ? [filterWithMatches]
        : []
    },
  )
  const units = sortUnits(paper, await listUnitsForPaper(tx, asker, filter), request)
  const createReport = {
    list: createStockList,
    staff: createStaffPriceList,
    customer: createCustomerPriceList,
  }[priceListFor ?? 'list']
  const count = formatNumber(units.length)
  return exportReport(paper, {
    period: { as_of: asker.day },
    about: [request.q && { en: `Search: ${request.q}`, ur: `تلاش: ${request.q}` }],
    result: { en: `Devices on this list: ${count}.`, ur: `اس فہرست میں ${count} ڈیوائس ہیں۔` },
    ...createReport(paper, units, request),
  })
}

function sortUnits(
  paper: Paper,
  units: Device[],
  { sort, desc }: Pick<StockExportRequest, 'sort' | 'desc'>,
): Device[] {
  if (sort === 'oldest') return sortRowsBy(units, (unit) => Date.parse(unit.first_seen_at), true)
  const sortColumn = sort && createUnitColumns(paper)[sort]
  // Ignore a sort by a secret column, because the order alone would show which of two phones cost more.
  if (!sortColumn || (sortColumn.secret && !paper.showsSecrets)) return units
  const sortValueOf = (unit: Device) => {
    const cell = sortColumn.getCell(unit)
    return typeof cell === 'object' && cell && 'en' in cell
      ? paper.localize(cell)
      : (cell as string | number | null)
  }
  return sortRowsBy(units, sortValueOf, !desc)
}

/** Leaves out empty columns in a PDF. A workbook keeps them, because formulas may refer to them. */
function selectColumns(paper: Paper, units: Device[], keys: ColumnKey[]): Column<Device>[] {
  const allColumns = createUnitColumns(paper)
  return keys
    .map((key) => allColumns[key])
    .filter(({ getCell }) => paper.format !== 'pdf' || units.some((unit) => !isEmpty(getCell(unit))))
}

function createStockList(paper: Paper, units: Device[], { cols }: StockExportRequest) {
  const chosenKeys = cols.length ? stockColumnKeys.filter((key) => cols.includes(key)) : defaultStockFields
  return {
    title: { en: 'Stock', ur: 'اسٹاک' },
    content: [
      table(
        units,
        (['name', ...chosenKeys] as const).map((key) => createUnitColumns(paper)[key]),
      ),
    ],
  }
}

function createStaffPriceList(paper: Paper, units: Device[]) {
  const columnKeys: ColumnKey[] = [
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
    title: { en: 'Price list for the staff', ur: 'عملے کے لیے قیمتوں کی فہرست' },
    content: [
      table(
        sortRowsBy(units, modelText, true),
        [
          ...selectColumns(paper, units, isAllInStock ? columnKeys : [...columnKeys, 'status']),
          column('count', 'Qty', 'تعداد', () => 1, { total: 'sum' }),
          createUnitColumns(paper).asking,
        ],
        { groupBy: modelText },
      ),
    ],
  }
}

/** Builds the customers' price list. It has no totals, because they would show the value of the shop's stock. */
function createCustomerPriceList(paper: Paper, units: Device[], { sort }: StockExportRequest) {
  const columns = [
    ...selectColumns(paper, units, ['name', 'storage', 'ram', 'colour', 'condition', 'pta', 'battery']),
    column('money', 'Price', 'قیمت', askingPriceOf),
  ]
  const lots = groupIntoLots(sort ? units : sortRowsBy(units, modelText, true), (unit) =>
    columns.map(({ getCell }) => getCell(unit)),
  )
  // Each lot is one row, which shows the details of the lot's first unit.
  const lotSizes = new Map(lots.map((lot) => [lot[0]!, lot.length]))
  const qtyColumn = column('count', 'Qty', 'تعداد', (unit: Device) => lotSizes.get(unit)!)
  return {
    title: { en: 'Phones for sale', ur: 'موبائل برائے فروخت' },
    about: [],
    content: [
      table([...lotSizes.keys()], [...columns.slice(0, -1), qtyColumn, ...columns.slice(-1)], { totals: [] }),
    ],
  }
}
