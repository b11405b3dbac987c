import { fireEvent, screen, within } from '@testing-library/react'
import { afterEach, expect, test } from 'vitest'
import { AuditOverview } from '../../../contract/reports/audit-overview.ts'
import { BarcodeLookup } from '../../../contract/reports/barcodes.ts'
import { DashboardFigures, TrendSeries } from '../../../contract/reports/dashboard.ts'
import { DayReport } from '../../../contract/reports/day.ts'
import { aFullRecord, aRecord } from '../../testing/blank.ts'
import { testFigures } from '../../testing/figures.ts'
import { scan } from '../../testing/scan.ts'
import { CurrentUrl, openScreen, tap, typeText } from '../../testing/screen.tsx'
import { mockServer, refusal } from '../../testing/server.ts'
import { localDate } from '../format/dates.ts'
import { useAppearance } from '../look/appearance.ts'
import { GlobalScanHandler } from '../scan/GlobalScanHandler.tsx'
import { AttendanceCard } from './AttendanceCard.tsx'
import { HomePage } from './HomePage.tsx'

const home = (
  <>
    <HomePage />
    <CurrentUrl />
  </>
)
const answers = {
  'GET /reports/dashboard': aRecord(DashboardFigures, {
    stock_count: 1250,
    lending_late: 2,
    today_cash: -2_000,
    today_bank: -500,
  }),
  'GET /reports/day': aRecord(DayReport, { sales_total: 144_190, cash_net: -2_500, profit: 13_650 }),
}
const glance = (id: string) => screen.getByTestId(`glance-${id}`)
const leadsTo = (name: RegExp) => screen.getAllByRole('link', { name })[0]?.getAttribute('href')
afterEach(() => useAppearance.setState({ dashboardLayout: 'classic' }))

test.each(['classic', 'tiles', 'simple', 'bold'] as const)(
  'the %s layout shows every figure',
  async (dashboardLayout) => {
    useAppearance.setState({ dashboardLayout })
    mockServer(answers)
    await openScreen(home)
    expect(within(screen.getByTestId('glance')).getAllByTestId(/^glance-/)).toHaveLength(9)
    for (const [id, figure] of [
      ['sales', '144,190'],
      ['inHand', '−2,500'],
      ['inStock', '1250'],
    ] as const)
      expect(glance(id).textContent).toContain(figure)
  },
)

testFigures({
  'the home screen': {
    page: <HomePage />,
    answers: {
      'GET /reports/dashboard': aFullRecord(DashboardFigures),
      'GET /shop-audit/overview': aFullRecord(AuditOverview),
      'GET /reports/day': aFullRecord(DayReport),
    },
    figures: {
      'Nightly backups that could not be made: ': 'missing_backups',
      'From – toSales': 'sales_total',
      Profit: 'profit',
      'Before ': 'previous.net_profit',
      'In hand (net)': 'cash_net',
      'Money in ': 'money.inflows',
      'Money out ': 'money.outflows',
      'Cash & bank': 'cash_in_hand',
      'I will get (lene hain)': 'receivable',
      'Received in period ': 'debt.received_in_period',
      'I have to give (dene hain)': 'payable',
      'Phones in stock': 'stock_count',
      'Worth (Rs) ': 'stock_worth',
      'Phones returned (this month)': 'returns_month',
      'today ': 'returns_today',
      Expenses: 'expenses',
      'Cash & bank: 1005 · 33%, I will get (lene hain): 1008 · 33%, I have to give (dene hain): ': 'payable',
    },
  },
})

test('an unknown figure is shown as "—" instead of 0, and a failed request shows its error', async () => {
  mockServer({ ...answers, 'GET /reports/dashboard': refusal(500, 'fault') })
  await openScreen(home)
  const shown = (id: string) => glance(id).textContent
  for (const id of ['cashBank', 'toGet', 'toGive', 'inStock', 'returns']) {
    expect(shown(id)).toMatch(/^\D+—/)
  }
  expect(shown('sales')).toContain('144,190')
  expect(screen.getByTestId('load-error').textContent).toContain('English fault')
})

test('the period that the owner chooses is requested from the server and passed on to the audit', async () => {
  const requests = mockServer(answers)
  await openScreen(home)
  await tap(screen.getByRole('button', { name: /^week/i }))
  const [from, to] = [localDate(-6), localDate()]
  expect(JSON.stringify(requests)).toContain(`preset=custom&date_from=${from}&date_to=${to}`)
  expect(leadsTo(/^Profit$/)).toBe(`/audit/finance?preset=custom&from=${from}&to=${to}`)
  expect(leadsTo(/late returning/)).toBe('/audit/lending')
})

test('a salesman sees today’s figures without profit, and no data for owners is requested', async () => {
  const requests = mockServer({
    ...answers,
    'GET /reports/trends': aRecord(TrendSeries, { show_cost: false }),
  })
  await openScreen(home, 'salesman')
  for (const id of ['home-big-reports', 'glance-profit', 'trend-profit'])
    expect(screen.queryByTestId(id)).toBeNull()
  // The cash and bank amounts that add up to the −2,500 of the card before.
  expect(glance('cashBank').textContent).toMatch(/−2,000Bank \/ online today: -500$/)
  expect(leadsTo(/See all/)).toBe(`/hisaab?from=${localDate()}&to=${localDate()}`)
  expect(leadsTo(/late returning/)).toBe('/khata?f=get')
  expect(JSON.stringify(requests)).not.toMatch(/shop-audit|security|staff-access/)
})

test('the total above the profit chart shows a loss with its minus, in the colour for money to pay', async () => {
  const totals = { sales: 0, purchases: 0, profit: -1_200, to_get: 0, to_give: 0 }
  mockServer({ ...answers, 'GET /reports/trends': aRecord(TrendSeries, { show_cost: true, totals }) })
  await openScreen(home)
  expect(screen.getByText('− Rs. 1,200').className).toContain('text-payable')
})

test('the search on the home screen opens the stock with the search text', async () => {
  mockServer({})
  await openScreen(home)
  const field = screen.getByRole('textbox', { name: 'Search' })
  typeText(field, ' a15 & co ')
  fireEvent.submit(field.closest('form')!)
  expect(screen.getByTestId('address').textContent).toBe('/stock?q=a15%20%26%20co')
})

test('the attendance card offers check-in, then check-out, and shows an error if the server refuses', async () => {
  const in_at = '2025-03-03T05:00:00.000Z'
  let record: { in_at: string; out_at: string | null; hours: number | null } | null = null
  let isRefused = true
  mockServer({
    'GET /attendance/today': () => ({ record }),
    'POST /attendance/check-in': () => {
      record = { in_at, out_at: null, hours: null }
    },
    'POST /attendance/check-out': () => {
      if (isRefused) return refusal(409, 'not_checked_in')
      record = { in_at, out_at: in_at, hours: 0 }
    },
  })
  await openScreen(<AttendanceCard />)
  await tap(screen.getByRole('button', { name: 'Check in' }))
  await tap(await screen.findByRole('button', { name: 'Check out' }))
  await screen.findByRole('alert')
  isRefused = false
  await tap(screen.getByRole('button', { name: 'Check out' }))
  await screen.findByText(/ · 0 h$/)
  screen.getByText('Day done')
})

test('a code scanned into the search field opens its record', async () => {
  mockServer({
    ...answers,
    'GET /barcodes/lookup': aRecord(BarcodeLookup, { kind: 'sale', sale: { id: 's1', no: 'S-1' } }),
  })
  await openScreen(
    <>
      <GlobalScanHandler />
      {home}
    </>,
  )
  const field = screen.getByRole('textbox', { name: 'Search' })
  field.focus()
  await scan('356938035643809', field)
  await screen.findByText('/sales/s1')
})
