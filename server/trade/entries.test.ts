/*
 * Checks the journal lines of sales, purchases and returns without a database. Each case builds
 * goods lines with `goodsEntryLines`, passes them to the function for its document, and compares
 * the sums per account from `sumUp`, which also requires that the entry balances. Amounts are in
 * paisa, except the prices and discounts given to `calculateSaleTotals`.
 */
import { expect, test } from 'vitest'
import { sumOf } from '../../contract/money.ts'
import {
  calculateSaleTotals,
  type SaleTotalsInput,
  type TaxSettings,
} from '../../contract/trade/sale-totals.ts'
import type { JournalLine } from '../books/ledger.ts'
import {
  goodsEntryLines,
  purchaseEntryLines,
  purchaseReturnEntryLines,
  saleEntryLines,
  saleReturnEntryLines,
} from './entries.ts'

/** Adds up the lines per account. Debits are positive. Fails if the entry doesn't balance. */
function sumUp(lines: JournalLine[]) {
  expect(sumOf(lines, (line) => line.amount)).toBe(0)
  const sums: Record<string, number> = {}
  for (const { account, amount } of lines) {
    // An account is a plain name or an object whose first key names its kind, so `{ cash, reason
    // }` counts as `cash`. Different cash accounts or parties are therefore added together.
    const name = typeof account === 'string' ? account : Object.keys(account)[0]!
    sums[name] = (sums[name] ?? 0) + amount
  }
  // Accounts that add up to zero are dropped, so an expected entry need not list, for example, a
  // tax of 0.
  return Object.fromEntries(Object.entries(sums).filter(([, amount]) => amount !== 0))
}

/** A phone that cost 40,000 and cables that cost 300. */
const phone = { id: 'phone', cost_paisa: 40_000 }
/**
 * The sign of `value_paisa` gives the direction here. `goodsEntryLines` doesn't read `qty_delta`,
 * so it can stay at 2.
 */
const cables = (value_paisa: number) => [{ id: 'move', item: 'cable', qty_delta: 2, value_paisa }]
const soldGoods = goodsEntryLines('out', [phone], cables(-300))

const taxIncluded = { tax_enabled: true, tax_inclusive: true }
// With tax on top, (500 - 10) + 10% is 539, so 53,900 - 30,000 leaves 23,900 on the khata. With
// 25% tax included, the price of 500 holds 100 tax and sales are 40,000. After the discount of 50,
// the tax is 90, so discounts are 40,000 - (45,000 - 9,000) = 4,000.
test.each<[string, Partial<SaleTotalsInput>, Partial<TaxSettings>, { party?: string; paid: number }, object]>(
  [
    [
      'paid in cash',
      {},
      {},
      { paid: 50_000 },
      { cash: 50_000, sales: -50_000, cogs: 40_300, unit: -40_000, item: -300 },
    ],
    [
      'partly on udhaar, with a discount and tax on top',
      { discount: 10, tax_rate: 10 },
      {},
      { party: 'Ali', paid: 30_000 },
      { cash: 30_000, party: 23_900, discounts: 1000, sales: -50_000, tax_payable: -4900, cogs: 40_300 },
    ],
    [
      'at prices that include tax',
      { discount: 50, tax_rate: 25 },
      taxIncluded,
      { paid: 45_000 },
      { cash: 45_000, discounts: 4000, sales: -40_000, tax_payable: -9000 },
    ],
    ['wholly on udhaar', {}, {}, { party: 'Ali', paid: 0 }, { party: 50_000, sales: -50_000 }],
  ],
)(
  'the journal entry posts each amount to its account for a sale %s',
  (_, sums, shop, { party = null, paid }, entry) => {
    const totals = calculateSaleTotals(
      { units: [{ price: 500 }], misc: [], discount: 0, tax_rate: 0, ...sums },
      shop,
    )
    // Without a payment there is no cash account, and the entry then has no cash line.
    const cash = paid ? 'drawer' : null
    expect(
      sumUp(saleEntryLines({ party, cashAccountId: cash, goodsLines: soldGoods, totals, paid })),
    ).toMatchObject(entry)
  },
)

test('the journal entry of a purchase credits the money accounts for payments, and the seller for the unpaid part', () => {
  const purchase = {
    party: 'Hamza',
    goodsLines: goodsEntryLines('in', [phone], cables(300)),
    reason: 'stock_now',
  } as const
  const twoPayments = [
    { cash: 'drawer', paisa: 300 },
    { cash: 'bank', paisa: 1000 },
  ]
  const stock = { unit: 40_000, item: 300 }
  expect(sumUp(purchaseEntryLines({ ...purchase, accountPayments: [] }))).toEqual({
    ...stock,
    party: -40_300,
  })
  // The payments from the drawer and the bank add up to 1,300, so 40,300 - 1,300 = 39,000 is still
  // owed to the seller.
  expect(sumUp(purchaseEntryLines({ ...purchase, accountPayments: twoPayments }))).toEqual({
    ...stock,
    party: -39_000,
    cash: -1300,
  })
})

// Ali's khata is credited with 55,000 - 45,000 - 4,000 = 6,000. A walk-in has no khata, so
// `refund` and `kept` must add up to `value`: 49,000 + 1,000. Hamza takes back goods that cost
// 40,300 + 700 = 41,000 and allows 40,500 - 2,000 = 38,500, a loss of 2,500. After his refund of
// 8,000 he still owes 30,500.
test.each([
  {
    rule: 'from a customer with a khata',
    lines: saleReturnEntryLines({
      party: 'Ali',
      cashAccountId: 'drawer',
      goodsLines: goodsEntryLines('in', [phone], cables(300)),
      value: 55_000,
      tax: 5000,
      refund: 45_000,
      kept: 4000,
    }),
    entry: {
      sales: 50_000,
      tax_payable: 5000,
      cash: -45_000,
      other_income: -4000,
      party: -6000,
      unit: 40_000,
      item: 300,
      cogs: -40_300,
    },
  },
  {
    rule: 'from a walk-in',
    lines: saleReturnEntryLines({
      party: null,
      cashAccountId: 'drawer',
      goodsLines: goodsEntryLines('in', [phone], []),
      value: 50_000,
      tax: 0,
      refund: 49_000,
      kept: 1000,
    }),
    entry: { sales: 50_000, cash: -49_000, other_income: -1000, unit: 40_000, cogs: -40_000 },
  },
  {
    rule: 'to a seller, minus cut and freight',
    lines: purchaseReturnEntryLines({
      party: 'Hamza',
      cashAccountId: 'drawer',
      goodsLines: soldGoods,
      value: 40_500,
      cut: 2000,
      refund: 8000,
      typed: 700,
    }),
    entry: {
      party: 30_500,
      cash: 8000,
      'expense:stock_loss': 2500,
      purchases: -700,
      unit: -40_000,
      item: -300,
    },
  },
])('the journal entry posts each amount to its account for a return $rule', ({ lines, entry }) => {
  // `toEqual` also fails on an account that the row doesn't list, unlike the `toMatchObject` of
  // the sale cases.
  expect(sumUp(lines)).toEqual(entry)
})
