import { expect, test } from 'vitest'
import { sumOf, sumRupees, toPaisa } from '../money.ts'
import { calculatePurchaseTotals } from './purchase-totals.ts'
import {
  calculateSaleTotals,
  type EditedSale,
  type SaleTotalsInput,
  type TaxSettings,
} from './sale-totals.ts'
import { dueDayAfter, equalInstallment, installmentSchedule, isValidPlan } from './schedule.ts'

const singlePiece = (unit_price: number, more = {}) => ({ qty: 1, unit_price, ...more })
const atImport = { phones_tax_at_import: true }
const taxIncluded = { tax_enabled: true, tax_inclusive: true }

test.each<
  [rule: string, sale: Partial<SaleTotalsInput>, shop: Partial<TaxSettings>, tax: number, total: number]
>([
  [
    'tax is calculated on the whole bill after the discount',
    { units: [{ price: 30_000 }], misc: [{ qty: 2, unit_price: 500 }], discount: 1000 },
    {},
    5400,
    35_400,
  ],
  [
    'if all lines have the same tax rate, the tax is rounded once for the bill, not per line',
    { misc: [singlePiece(0.03), singlePiece(0.03), singlePiece(0.03)] },
    {},
    0.02,
    0.11,
  ],
  [
    'a phone that was taxed at import is not taxed again, but gets its share of the discount',
    { units: [{ price: 50_000 }], misc: [singlePiece(1000)], discount: 500 },
    atImport,
    178.24,
    50_678.24,
  ],
  [
    'a tablet is taxed on the bill even if phones are taxed at import',
    { units: [{ price: 1000, category: 'tablet' }] },
    atImport,
    180,
    1180,
  ],
  [
    'an item’s own tax rate takes precedence over the rate of the bill',
    { units: [{ price: 1000 }, { price: 1000 }], misc: [singlePiece(1000, { tax_rate: 5 })], discount: 100 },
    {},
    396.33,
    3296.33,
  ],
  [
    'a bill without tax has no tax on any item, even if the item has its own tax rate',
    { misc: [singlePiece(1000, { tax_rate: 18 })], tax_rate: 0 },
    {},
    0,
    1000,
  ],
  [
    'no tax is added to prices that already include tax',
    { units: [{ price: 11_800 }] },
    taxIncluded,
    1800,
    11_800,
  ],
  [
    'prices don’t include tax while tax is turned off in the shop’s settings',
    { units: [{ price: 1000 }] },
    { tax_inclusive: true },
    180,
    1180,
  ],
  [
    'for an item with its own tax rate, the item decides whether its price includes tax',
    { misc: [singlePiece(1050, { tax_rate: 5, tax_inclusive: true }), singlePiece(100, { tax_rate: 10 })] },
    taxIncluded,
    60,
    1160,
  ],
  [
    'if the discount is higher than the subtotal, tax and total are 0, not negative',
    { units: [{ price: 100 }], misc: [singlePiece(100)], discount: 900 },
    atImport,
    0,
    0,
  ],
])('%s', (_, sale, shop, tax, total) => {
  const sums = calculateSaleTotals({ units: [], misc: [], discount: 0, tax_rate: 18, ...sale }, shop)
  expect(sums).toMatchObject({ tax, total })
  expect(sumOf(sums.lines, (line) => toPaisa(line.net_total))).toBe(toPaisa(total))
  expect(sumOf(sums.lines, (line) => toPaisa(line.discount))).toBe(toPaisa(sums.discount))
})

test('without tax, a discount is divided among the lines in whole rupees, so that refunds have no paisa', () => {
  const sale = {
    units: [{ price: 1_100 }, { price: 2_350 }],
    misc: [singlePiece(700)],
    discount: 100,
    tax_rate: 0,
  }
  expect(calculateSaleTotals(sale).lines.map((line) => line.net_total)).toEqual([1_074, 2_293, 683])
})

const soldAt = (tax_rate: number, tax_inclusive: boolean, goods = {}) => ({
  ...{ tax_rate, tax_inclusive, line_total: 0, discount: 0, net_total: 0 },
  ...goods,
})
const wasTaxed = (...lines: EditedSale['lines']) => ({ edited: { tax_rate: 18, lines } })
const phone = { device_id: 'a15' }
const cable = { accessory_id: 'cable' }
/** A line of the saved bill with an item or typed goods. In the edit, the line that replaces it has the fields of `continues`. */
const soldLine = (id: string, goods = {}) => ({ ...goods, id })
const continues = (sold_line_id: string) => ({ sold_line_id })

test.each<
  [rule: string, sale: Partial<SaleTotalsInput>, shop: Partial<TaxSettings>, tax: number, total: number]
>([
  [
    'a phone’s new price still includes tax, and an added item follows the shop’s current setting',
    {
      units: [{ ...phone, price: 23_600 }],
      misc: [singlePiece(1000, cable)],
      ...wasTaxed(soldAt(18, true, phone)),
    },
    {},
    3780,
    24_780,
  ],
  [
    'added pieces are taxed at the rate at which their line was sold',
    {
      misc: [{ ...cable, qty: 3, unit_price: 100, tax_rate: 12, ...continues('a') }],
      ...wasTaxed(soldAt(5, false, soldLine('a', cable))),
    },
    taxIncluded,
    15,
    315,
  ],
  [
    'two lines with the same item each keep their own tax rate',
    {
      misc: [
        singlePiece(1000, { ...cable, ...continues('a') }),
        singlePiece(2000, { ...cable, ...continues('b') }),
      ],
      ...wasTaxed(soldAt(18, false, soldLine('a', cable)), soldAt(0, false, soldLine('b', cable))),
    },
    {},
    180,
    3180,
  ],
  [
    'an item that replaces a typed line doesn’t take over the tax rate of that line',
    {
      misc: [singlePiece(1000, { ...cable, ...continues('a') })],
      ...wasTaxed(soldAt(0, false, soldLine('a'))),
    },
    {},
    180,
    1180,
  ],
  [
    'taxed phones stay taxed and untaxed phones untaxed, whatever the shop’s current setting',
    {
      units: [
        { ...phone, price: 1000 },
        { device_id: 'note', price: 1000 },
        { device_id: 'new', price: 1000 },
      ],
      ...wasTaxed(soldAt(18, false, phone), soldAt(0, false, { device_id: 'note' })),
    },
    atImport,
    180,
    3180,
  ],
  [
    'a new tax rate of the bill applies only to lines that had the old rate',
    {
      units: [{ ...phone, price: 1000 }],
      misc: [singlePiece(1000, continues('a'))],
      tax_rate: 10,
      ...wasTaxed(soldAt(18, false, phone), soldAt(5, false, soldLine('a'))),
    },
    taxIncluded,
    150,
    2150,
  ],
  [
    'an added typed line doesn’t take over the tax setting of a saved typed line',
    {
      misc: [singlePiece(118), singlePiece(118, continues('a'))],
      ...wasTaxed(soldAt(18, true, soldLine('a'))),
    },
    {},
    39.24,
    257.24,
  ],
  [
    'tax that is added to a bill without tax follows the shop’s current settings',
    { units: [{ ...phone, price: 1180 }], edited: { tax_rate: 0, lines: [soldAt(0, false, phone)] } },
    taxIncluded,
    180,
    1180,
  ],
  [
    'a tax rate of 0 removes the tax from a phone that was sold with tax',
    { units: [{ ...phone, price: 1180 }], tax_rate: 0, ...wasTaxed(soldAt(18, true, phone)) },
    taxIncluded,
    0,
    1180,
  ],
  [
    'a taxed line stays taxed if the tax rate of the bill was already 0',
    {
      misc: [singlePiece(1000, continues('a')), singlePiece(2000, continues('b'))],
      tax_rate: 0,
      edited: { tax_rate: 0, lines: [soldAt(10, false, soldLine('a')), soldAt(0, false, soldLine('b'))] },
    },
    taxIncluded,
    100,
    3100,
  ],
])('in an edited bill, %s', (_, sale, shop, tax, total) => {
  expect(
    calculateSaleTotals({ units: [], misc: [], discount: 0, tax_rate: 18, ...sale }, shop),
  ).toMatchObject({
    tax,
    total,
  })
})

test('after a partial return, editing a bill without new amounts keeps every line to the paisa', () => {
  const units = Array.from({ length: 19 }, (_, at) => ({ device_id: `phone ${at}`, price: 33_000 }))
  const sold = calculateSaleTotals({ units, misc: [], discount: 1000, tax_rate: 18 }).lines.slice(0, -1)
  const lines = sold.map(({ amount, rate, inclusive, ...line }, at) => ({
    ...{ ...line, device_id: units[at]!.device_id, line_total: amount },
    ...{ tax_rate: rate, tax_inclusive: inclusive },
  }))
  const discount = sumRupees(sold.map((line) => line.discount))
  const edit = {
    units: units.slice(0, -1),
    misc: [],
    discount,
    tax_rate: 18,
    edited: { tax_rate: 18, lines },
  }
  expect(calculateSaleTotals(edit).lines).toEqual(sold)
})

test.each([
  [0.29, 29],
  [1.15, 115],
  [1_234_567.85, 123_456_785],
])('Rs. %d are %d paisa', (rupees, paisa) => expect(toPaisa(rupees)).toBe(paisa))

test.each([
  {
    rule: 'in proportion to the line values',
    values: [6000, 4000],
    discount: 1000,
    freight: 500,
    net: [5400, 3600],
    landed: [5700, 3800],
  },
  {
    rule: 'with the rounding on the last line',
    values: [101, 101, 101],
    discount: 203,
    freight: 1,
    net: [33, 33, 34],
    landed: [33, 33, 35],
  },
  {
    rule: 'in whole rupees, but not to free goods',
    values: [3_000_000, 900_000, 26_000, 0],
    discount: 33_300,
    freight: 10_000,
    net: [2_974_500, 892_400, 25_800, 0],
    landed: [2_982_100, 894_700, 25_900, 0],
  },
  {
    rule: 'without making a net amount negative',
    values: [300, 100],
    discount: 900,
    freight: 40,
    net: [0, 0],
    landed: [30, 10],
  },
  {
    rule: 'evenly if all goods are free',
    values: [0, 0],
    discount: 0,
    freight: 100,
    net: [0, 0],
    landed: [50, 50],
  },
])('a purchase shares discount and freight $rule', ({ values, discount, freight, net, landed }) => {
  const { lines, total } = calculatePurchaseTotals(values, discount, freight)
  expect(lines).toEqual(net.map((part, index) => ({ net: part, landed: landed[index] })))
  expect(total).toBe(sumOf(landed, (part) => part))
})

test('the last installment is the remaining amount, and a due day of 31 becomes the last day of short months', () => {
  const financed_paisa = 5_000_000
  const plan = {
    financed_paisa,
    months: 6,
    monthly_paisa: equalInstallment(financed_paisa, 6),
    due_day: 31,
    first_due: '2027-12-05',
  }
  expect(installmentSchedule(plan).map((due) => [due.due_date, due.amount_paisa / 100])).toEqual([
    ['2027-12-05', 8334],
    ['2028-01-31', 8334],
    ['2028-02-29', 8334],
    ['2028-03-31', 8334],
    ['2028-04-30', 8334],
    ['2028-05-31', 8330],
  ])
  expect(dueDayAfter('2027-01-31', 1, 10)).toBe('2027-02-10')
  expect([900_000, 1_000_000].map((monthly_paisa) => isValidPlan({ ...plan, monthly_paisa }))).toEqual([
    true,
    false,
  ])
})
