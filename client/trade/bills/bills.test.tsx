import { screen, within } from '@testing-library/react'
import { Route, Routes } from 'react-router'
import { expect, test } from 'vitest'
import { InvoiceRow } from '../../../contract/reports/invoices.ts'
import { PublicBill } from '../../../contract/trade/bills.ts'
import { Purchase } from '../../../contract/trade/purchases.ts'
import { Sale, SaleLine } from '../../../contract/trade/sales.ts'
import { FbrSubmission } from '../../../contract/trade/tax-authority.ts'
import type { Role } from '../../../contract/users/users.ts'
import { aRecord } from '../../testing/blank.ts'
import { aParty } from '../../testing/records.ts'
import { CurrentUrl, openScreen, tap, typeText } from '../../testing/screen.tsx'
import { dropConnection, mockServer } from '../../testing/server.ts'
import { PurchaseDetailPage } from '../purchase/bills/PurchaseDetailPage.tsx'
import { BillCheckPage } from './BillCheckPage.tsx'
import { InvoicesPage } from './InvoicesPage.tsx'
import { SaleDetailPage } from './SaleDetailPage.tsx'

const ids = [crypto.randomUUID(), crypto.randomUUID(), crypto.randomUUID()] as const
const lines = [
  aRecord(SaleLine, { id: ids[1], description: 'Cable', net_total: 39_000 }),
  aRecord(SaleLine, { id: ids[2], returned_at: '2026-01-01T00:00:00.000Z' }),
]
const aBill = (more: Partial<Sale> = {}) =>
  aRecord(Sale, { id: ids[0], status: 'paid', party_id: 'ali', party_name: 'Ali', lines, ...more })
const button = (label: string | RegExp) => screen.getByRole('button', { name: label })
const open = (address: string, role: Role = 'owner') =>
  openScreen(
    <Routes>
      <Route path="/sales/:id" element={<SaleDetailPage />} />
      <Route path="/purchases/:id" element={<PurchaseDetailPage />} />
      <Route path="/b/:token" element={<BillCheckPage />} />
    </Routes>,
    role,
    address,
  )

const [changeCustomer, assignCustomer, returnItems, edit, deleteBill, deleteExchange] = [
  'Change customer',
  'Put on a customer',
  'Return items',
  'Edit this bill',
  'Delete this bill',
  'Delete this exchange',
]
test.each<[string, Role, Partial<Sale>, unknown[]]>([
  ['a live bill', 'owner', {}, [changeCustomer, returnItems, edit, deleteBill]],
  ['a live bill', 'salesman', {}, [returnItems]],
  ['a walk-in’s bill', 'manager', { party_id: null }, [assignCustomer, edit, deleteBill]],
  ['a returned bill', 'owner', { status: 'returned' }, [changeCustomer]],
  ['a voided bill', 'owner', { status: 'void' }, []],
  ['an exchange’s bill', 'owner', { exchange_id: 'x' }, [returnItems, deleteExchange]],
])('%s shows the %s only the allowed actions', async (_, role, more, offered) => {
  mockServer({ 'GET /sales/:id': aBill(more) })
  await open('/sales/1', role)
  const shown = screen.getAllByRole('button').map((one) => one.textContent)
  expect(
    [changeCustomer, assignCustomer, returnItems, edit, deleteBill, deleteExchange].filter((text) =>
      shown.some((one) => one.startsWith(text)),
    ),
  ).toEqual(offered)
})

test.each([
  ['owner', 1],
  ['salesman', 0],
] as const)('if the %s opens a sale with ?delete=1 in the URL, %i dialogs open', async (role, sheets) => {
  mockServer({ 'GET /sales/:id': aBill() })
  await open('/sales/1?delete=1', role)
  expect(screen.queryAllByRole('dialog')).toHaveLength(sheets)
})

test.each([
  ['added to the prices', 10_000, 'TotalRs. 10,000Sales taxRs. 1,800TotalRs. 11,800Paid'],
  ['included in the prices', 11_800, 'TotalRs. 11,800TotalRs. 11,800includes taxRs. 1,800Paid'],
])('the sums on a sale’s page add up if the tax is %s', async (_, subtotal, sums) => {
  mockServer({ 'GET /sales/:id': aBill({ subtotal, tax_amount: 1_800, total: 11_800 }) })
  await open('/sales/1')
  expect(screen.getByTestId('sale-sums').textContent).toContain(sums)
})

test.each([
  ['/sales/1', /hold Rs. 10,000 of his money.*Only Rs. 30,000 is left to get/],
  ['/purchases/1', /owes you Rs. 10,000.*Only Rs. 30,000 is left to pay/],
])('%s shows the amount left to pay after the free money on the khata', async (page, words) => {
  const money = { balance_due: 40_000, held: 10_000 }
  mockServer({
    'GET /sales/:id': aBill(money),
    'GET /purchases/:id': aRecord(Purchase, { id: ids[0], ...money }),
  })
  await open(page)
  screen.getByText(words)
})

test('a sale shows each phone with its IMEI and profit, also after it was returned', async () => {
  const phone = { device_label: 'Galaxy A15', line_total: 40_000, profit: 2_000 }
  const lines = [
    aRecord(SaleLine, { ...phone, imei1: '1049' }),
    aRecord(SaleLine, { ...phone, imei1: '1050', profit: -500, returned_at: '2026-01-01T00:00:00.000Z' }),
  ]
  mockServer({ 'GET /sales/:id': aBill({ lines }) })
  await open('/sales/1')
  expect(document.body.textContent).toContain(
    'Galaxy A151049Rs. 40,000+Rs. 2,000Galaxy A151050Rs. 40,000-Rs. 500',
  )
})

test('a sale can be moved to another customer', async () => {
  const requests = mockServer({
    'GET /sales/:id': aBill(),
    'GET /parties': [aParty({ name: 'Ali' }), aParty({ id: 'sana', name: 'Sana' })],
  })
  await open('/sales/1?change=1')
  await tap(button(/^Sana/))
  typeText(screen.getByLabelText('Reason'), 'Her phone')
  await tap(button('Save'))
  expect(requests.filter(({ method }) => method === 'POST')).toMatchObject([{ body: { party_id: 'sana' } }])
})

test('a quick return takes only lines that aren’t returned yet, and a retry reuses its idempotency key', async () => {
  const answers = [dropConnection, () => ({ id: 'made', no: 'SR-1', refund_amount: 9000, kept_amount: 0 })]
  const requests = mockServer({
    'GET /sales/:id': aBill({ balance_due: 30_000 }),
    'POST /returns/sale': () => answers.shift()!(),
  })
  await open('/sales/1')
  await tap(button(returnItems))
  const sheet = within(screen.getByRole('dialog'))
  sheet.getByText('Rs. 9,000')
  await tap(button('Confirm'))
  await tap(button('Keep as income'))
  await tap(button('Confirm'))
  expect(sheet.getByText('Give back to customer (Rs):').textContent).toBe('Give back to customer (Rs): 9,000')
  const [first, second] = requests.filter(({ method }) => method === 'POST')
  expect(first!.body).toMatchObject({ invoice_id: ids[0], line_ids: [ids[1]], settlement: 'refund' })
  expect(second!.headers).toEqual(first!.headers)
})

test('a bill that FBR rejected shows the reason, and its FBR number after it is sent again', async () => {
  let submission = aRecord(FbrSubmission, { id: 's', status: 'rejected', last_error: 'Bad HS code' })
  mockServer({
    'GET /sales/:id': aBill(),
    'GET /fbr/invoice/:id': () => submission,
    'POST /fbr/submissions/:id/send': () => {
      submission = { ...submission, status: 'sent', fbr_invoice_no: '70DI1' }
      return submission
    },
  })
  await open('/sales/1')
  expect(screen.getByTestId('fbr-strip').textContent).toContain('FBR turned this bill down: Bad HS code')
  await tap(button('Send again'))
  expect(screen.getByTestId('fbr-strip').textContent).toContain('70DI1')
})

test('a bill that FBR may already have isn’t shown as rejected, and its button says to check IRIS before resending', async () => {
  const submission = aRecord(FbrSubmission, {
    status: 'rejected',
    last_error: 'No clear answer',
    may_be_filed: true,
  })
  mockServer({ 'GET /sales/:id': aBill(), 'GET /fbr/invoice/:id': submission })
  await open('/sales/1')
  expect(screen.getByTestId('fbr-strip').textContent).toBe(
    'No clear answerI checked, it isn’t in IRIS: send again',
  )
})

test('the list of bills with ?kind=return requests only returns, and a tap on a return opens its sale', async () => {
  const rows = [aRecord(InvoiceRow, { id: '2', kind: 'sale_return', ref_id: '1' })]
  const requests = mockServer({ 'GET /invoices': { rows, to_get: 0, to_give: 0 } })
  await openScreen(
    <>
      <InvoicesPage />
      <CurrentUrl />
    </>,
    'salesman',
    '/invoices?kind=return&from=2025-01-01&to=2025-01-31',
  )
  expect(requests.at(-1)!.path).toBe(
    '/api/v1/invoices?date_from=2025-01-01&date_to=2025-01-31&kind=return&limit=200',
  )
  expect(screen.queryByText('Purchases')).toBeNull()
  await tap(screen.getByText('Walk-in customer'))
  expect(screen.getByTestId('address').textContent).toBe('/sales/1')
})

const currency = { symbol: 'Rs.', position: 'before', decimals: 0 } as const

test('the public bill page shows the last digits of each IMEI, and amounts with decimals in the bill’s currency', async () => {
  localStorage.setItem('locale', 'en')
  const line = { label: 'A15', qty: 1, unit_price: 1200.5, line_total: 1200.5, imei_last4: '0019' }
  const aLine = (more: object) => aRecord(PublicBill.shape.lines.element, { ...line, ...more })
  const bill = {
    lines: [aLine({ warranty_days: 30 })],
    ...{ total: 1200.5, paid: 100, held: 500.25, due: 600.25 },
  }
  mockServer({
    'GET /public/bill/:token': aRecord(PublicBill, { ...bill, currency: { ...currency, symbol: 'AED' } }),
  })
  await open('/b/token')
  expect((await screen.findByTestId('bill-sums')).textContent).toContain(
    'TotalAED 1,200.50PaidAED 100Your money with the shopAED 500.25Left to payAED 600.25',
  )
  screen.getByText('1 × AED 1,200.50 · ••••0019')
  screen.getByText('Warranty 30 days')
})

test('the public bill page shows no paid amount for a voided bill', async () => {
  mockServer({
    'GET /public/bill/:token': aRecord(PublicBill, { currency, state: 'void', total: 900, paid: 900 }),
  })
  await open('/b/token')
  expect((await screen.findByTestId('bill-sums')).textContent).toBe('SubtotalRs. 0TotalRs. 900')
})

test('the public bill page sends no sign-in headers, and keeps the language that the visitor chose', async () => {
  localStorage.setItem('locale', 'en')
  const shop = { name: 'Hall Road', name_ur: null, city: null, phone: null, locale: 'ur' }
  const requests = mockServer({
    'GET /public/bill/:token': aRecord(PublicBill, { shop, currency, subtotal: 900, total: 900, paid: 900 }),
  })
  await open('/b/token')
  expect((await screen.findByTestId('bill-sums')).textContent).toBe('SubtotalRs. 900TotalRs. 900PaidRs. 900')
  expect(JSON.stringify(requests[0]!.headers)).not.toMatch(/authorization|shop/i)
})
