/*
 * Mounts the audit pages for bills, people, products, stock and udhaar against a mocked server,
 * and checks their text, links, requests and final address. Every test registers its answers with
 * mockServer first and then calls open, because a page asks for its data once it is mounted. From
 * there press taps buttons, and pageText reads the whole document, so a page that should no longer
 * count must be unmounted. The answers come mostly from aRecord, which takes a contract schema and
 * the few fields that matter to the case.
 */
import { screen } from '@testing-library/react'
import type { ReactNode } from 'react'
import { expect, test } from 'vitest'
import { AuditInvoices } from '../../../contract/reports/audit-bills.ts'
import {
  AuditAgeing,
  AuditInventory,
  AuditProducts,
  StockAgeBand,
} from '../../../contract/reports/audit-goods.ts'
import { AuditRankings, AuditUdhaar } from '../../../contract/reports/audit-people.ts'
import type { Role } from '../../../contract/users/users.ts'
import { aRecord } from '../../testing/blank.ts'
import { CurrentUrl, openScreen, tap } from '../../testing/screen.tsx'
import { mockServer, refusal } from '../../testing/server.ts'
import { AuditInvoicePage } from './bills/AuditInvoicePage.tsx'
import { AuditPartiesPage } from './people/AuditPartiesPage.tsx'
import { AuditProductsPage } from './products/AuditProductsPage.tsx'
import { AuditInventoryPage } from './stock/AuditInventoryPage.tsx'
import { AuditUdhaarPage } from './udhaar/AuditUdhaarPage.tsx'

/**
 * CurrentUrl stands after the page, so the text of the document ends with the current address.
 * Tests rely on this order when they check with endsWith where a tap has led. The path is the same
 * for every page, because the page is passed in directly and only the query differs.
 */
const open = (page: ReactNode, search = '', role: Role = 'owner') =>
  openScreen(
    <>
      {page}
      <CurrentUrl />
    </>,
    role,
    `/audit/any${search}`,
  )
/**
 * Takes the first button in document order that matches. A string must equal the button's whole
 * text, so 'Stock' doesn't hit a longer label, while a pattern may match a part, which suits
 * buttons that also carry a count.
 */
const press = (text: string | RegExp) =>
  tap(
    [...document.querySelectorAll('button')].find(({ textContent }) =>
      typeof text === 'string' ? textContent === text : text.test(textContent!),
    )!,
  )
/**
 * Removes the Unicode direction isolates and turns no-break spaces into plain ones. Both are
 * invisible on the screen, but would break a comparison with an expected text such as 'Rs. 2,000'.
 */
const pageText = () => document.body.textContent!.replace(/[\u2066-\u2069]/g, '').replace(/\u00a0/g, ' ')

// The second column is the metric in the address, the third the one that must be requested. They
// differ only for the salesman, who asks for profit and gets sales.
test.each([
  ['owner', 'suppliers_profit', 'suppliers_profit', '13% · 4 phones'],
  ['salesman', 'customers_profit', 'customers_sales', '13% · 4 bills'],
  ['manager', 'customers_bills', 'customers_bills', 'Ali0300123456750'],
] as const)(
  'the %s who opens the ranking by %s gets the ranking by %s',
  async (role, asked, metric, line) => {
    // One row serves all three cases. Ranked by bills, its texts join without a separator: 'Ali',
    // then the phone 03001234567, then the value 50, which gives 'Ali0300123456750'.
    const row = {
      party_id: 'ali',
      rank: 1,
      name: 'Ali',
      name_ur: null,
      phone: '03001234567',
      value: 50,
      share: 13,
      count: 4,
    }
    const requests = mockServer({
      'GET /shop-audit/rankings': aRecord(AuditRankings, { metric, rows: [row] }),
    })
    await open(<AuditPartiesPage />, `?metric=${asked}`, role)
    // The whole request log is searched as JSON, so the order of the parameters counts. The
    // address names no period, yet this_month must be sent.
    expect(JSON.stringify(requests)).toContain(`preset=this_month&metric=${metric}&limit=20`)
    expect(pageText()).toContain(line)
    expect(pageText().includes('Customers by profit')).toBe(role !== 'salesman')
  },
)

/**
 * Has neither dates nor overdue days, so that a case adds just the fields whose label it checks.
 */
const debtor = {
  party_id: 'ali',
  name: 'Ali',
  name_ur: null,
  amount: 9,
  overdue_days: 0,
  due_date: null,
  age_days: null,
  last_payment: null,
}
/**
 * The five numbers differ, so a text reveals which field it came from: 2,000 is the closing
 * balance and 3,000 the balance on the as_of day.
 */
const receivable = { opening: 1, closing: 2_000, as_of: 3_000, current: 4, parties: 5 }

// The columns are the query, the answer's fields, the texts that must appear and those that must
// not. Zero and null are kept apart: age_days 0 reads '0 days', while null reads 'No bill date'.
// With 5 overdue days the due date itself is left out.
test.each<[string, Partial<AuditUdhaar>, string[], string[]]>([
  [
    '',
    { receivable },
    ['Rs. 2,000', 'Start 1 · Now 4 · 5 people'],
    ['people · overdue', 'of which len-den', 'Open plans'],
  ],
  ['?as_of=2025-03-03', { receivable, receivable_overdue: 7 }, ['Rs. 3,000', 'people · overdue 7'], []],
  [
    '',
    { receivable_overdue_bands: [{ band: 'no_due_date', amount: 9, parties: 1 }] },
    [],
    ['past the promised date'],
  ],
  [
    '',
    { payable_overdue_bands: [{ band: 'not_due', amount: 9, parties: 1 }] },
    ['past the promised date'],
    [],
  ],
  ['', { receivable_rows: [debtor] }, ['No bill date · no payment yet'], []],
  [
    '',
    { receivable_rows: [{ ...debtor, overdue_days: 5, due_date: '2025-03-03', age_days: 0 }] },
    ['5 days overdue · 0 days'],
    ['03-03-2025'],
  ],
  [
    '',
    { payable: undefined, payable_rows: undefined, payable_bands: undefined },
    ['People who owe us'],
    ['We owe people', 'People we owe'],
  ],
])(
  'the udhaar audit%s shows only the figures and labels that apply to %j',
  async (search, answer, shownTexts, absent) => {
    mockServer({ 'GET /shop-audit/udhaar': aRecord(AuditUdhaar, answer) })
    await open(<AuditUdhaarPage />, search)
    for (const text of shownTexts) expect(pageText()).toContain(text)
    for (const text of absent) expect(pageText()).not.toContain(text)
  },
)

test('the selected age band survives an error in another tab, and a second tap on the band shows all units', async () => {
  const unit = (label: string, band: StockAgeBand) =>
    aRecord(AuditAgeing.shape.rows.element, { device_id: label, label, band })
  // The verification answer is refused on purpose, so that one tab fails while the others load.
  // There are 45 alerts, more than the list shows at once.
  const requests = mockServer({
    'GET /shop-audit/inventory/ageing': {
      band_edges: [7, 14, 30, 45],
      bands: StockAgeBand.options.map((band) => ({ band, count: 1, cost: 0, asking: 0 })),
      alerts: Array.from({ length: 45 }, (_, id) =>
        aRecord(AuditAgeing.shape.alerts.element, { device_id: `${id}` }),
      ),
      rows: [unit('Nokia', 'dead'), unit('Pixel', 'fresh')],
    },
    'GET /shop-audit/verification': refusal(403, 'forbidden'),
    'GET /shop-audit/inventory': aRecord(AuditInventory, {
      by_pta: [{ key: 'jv', count: 2, cost: null, asking: 900 }],
    }),
  })
  await open(<AuditInventoryPage />, '?tab=ageing&preset=last_week&as_of=2025-03-03')
  // The labels follow from band_edges: the first band ends at 7, the fourth runs from 30 + 1 to
  // 45, and the last holds what is above 45.
  expect(pageText()).toMatch(/Fresh ≤7.*Attention 31–45.*Needs attention \(45\)/)
  // The title counts all 45 alerts, but only 30 rows are drawn.
  expect(screen.getByTestId('stock-alerts').querySelectorAll('[data-opens]')).toHaveLength(30)
  await press(/^Dead.*>45/)
  await press('ID checks')
  // getByTestId throws if the element is absent, so this line is itself the check that the tab
  // failed.
  screen.getByTestId('load-error')
  await press('Stock')
  // The quote after the date makes sure that nothing follows it: the stock request carries as_of
  // without the preset.
  expect(JSON.stringify(requests)).toContain('/shop-audit/inventory?as_of=2025-03-03"')
  expect(pageText()).toContain('In stock on that day')
  // The null cost is left out of the row, which shows the count 2 and the asking price 900.
  expect(document.querySelector('a[href="/stock?pta_status=jv"]')?.textContent).toBe('JV2 · 900')
  await press('Age of stock')
  // Pixel is a fresh unit, so its absence proves that the band chosen before the failed tab is
  // still selected.
  expect(pageText()).not.toContain('Pixel')
  await press(/^Dead.*>45/)
  expect(pageText()).toMatch(/Nokia.*Pixel/)
})

test.each([
  ['model', { model_id: 'm1' }, '/stock?model_id=m1&model=Pixel'],
  ['model', { kind: 'item' }, '/accessories'],
  ['brand', {}, '/stock?brand_id=phone'],
  ['category', {}, '/stock?category=phone'],
] as const)('a product row grouped by %s, with %j, opens %s', async (group, more, list) => {
  // The key 'phone' is what the brand and category cases put into the address. The model case uses
  // model_id and the label instead.
  const row = aRecord(AuditProducts.shape.rows.element, {
    key: 'phone',
    label: 'Pixel',
    performance: 'top',
    ...more,
  })
  const classes = { top: 1, average: 0, low: 0 }
  const requests = mockServer({
    'GET /shop-audit/products': aRecord(AuditProducts, { classes, rows: [row] }),
  })
  // The only row has the class top, so the filter low leaves no row to open.
  await open(<AuditProductsPage />, `?group=${group}&class=low`)
  expect(document.querySelector('[data-opens]')).toBeNull()
  // Remembers the number of requests, to prove that changing the class filters rows already loaded
  // and asks the server nothing.
  const asked = requests.length
  await press('All')
  expect(requests).toHaveLength(asked)
  await press(/of units/)
  expect(pageText().endsWith(list)).toBe(true)
})

test('the bars of sold and bought goods have the colours named in the chart’s title', async () => {
  const series = [{ bucket: '2025-03-03', units: 1, bought_units: 2, revenue: 900 }]
  mockServer({ 'GET /shop-audit/products': { ...aRecord(AuditProducts, {}), series } })
  await open(<AuditProductsPage />)
  // Only bars with a fill attribute are read. The order matters: sold units come first, bought
  // units second.
  const colours = [...document.querySelectorAll('rect[fill]')].map((bar) => bar.getAttribute('fill'))
  expect(colours).toEqual(['var(--sell)', 'var(--gold)'])
})

test('the bills audit passes custom dates on to the list of bills, and opens the bill of a deleted return', async () => {
  mockServer({
    'GET /shop-audit/invoices': aRecord(AuditInvoices, {
      by_kind: (['sale', 'purchase', 'payment_in'] as const).map((kind) => ({
        kind,
        count: 1,
        amount: null,
        voided: 0,
      })),
      voided: [
        aRecord(AuditInvoices.shape.voided.element, { kind: 'sale_return', no: 'RET-1', bill_id: 's1' }),
      ],
    }),
  })
  await open(<AuditInvoicePage />, '?from=2025-02-01&to=2025-02-28', 'salesman')
  // The payments link carries no dates, unlike the one for sale bills.
  const links = ['Sale bills', 'Payments received'].map((kind) => screen.getByText(kind).closest('a'))
  expect(links.map((link) => link?.getAttribute('href'))).toEqual([
    '/invoices?kind=sale&from=2025-02-01&to=2025-02-28',
    '/payments',
  ])
  // RET-1 is the number of the return, but the tap must lead to its bill_id, s1.
  await press(/RET-1/)
  expect(pageText().endsWith('/sales/s1')).toBe(true)
})

test.each([
  ['owner', true],
  ['manager', false],
] as const)('the %s sees "Change thresholds" only if he may change them', async (role, isShown) => {
  mockServer({
    'GET /shop-audit/products': aRecord(AuditProducts),
    'GET /shop-audit/inventory/ageing': aRecord(AuditAgeing),
  })
  const products = await open(<AuditProductsPage />, '', role)
  expect(pageText().includes('Change thresholds')).toBe(isShown)
  // Without this the first page would stay in the document, and its text would count in the second
  // check.
  products.unmount()
  await open(<AuditInventoryPage />, '?tab=ageing', role)
  expect(pageText().includes('Change thresholds')).toBe(isShown)
})
