/*
 * Checks the money side of the audit: how the address turns into a period, and what the overview,
 * finance, lending, repairs and trade pages show to each role. A test mocks the server, mounts a
 * page at a full address and then reads the text, the links or the log of requests. Blank records
 * from the contract are spread first and the fields under test after them, so that the latter win.
 */
import { screen } from '@testing-library/react'
import type { ReactNode } from 'react'
import { expect, test } from 'vitest'
import { AuditCash, AuditInternational, AuditPnl } from '../../../contract/reports/audit-finance.ts'
import { AuditLending } from '../../../contract/reports/audit-lending.ts'
import { AuditOverview } from '../../../contract/reports/audit-overview.ts'
import { AuditRepairs } from '../../../contract/reports/audit-repairs.ts'
import { localDate } from '../../foundation/format/index.ts'
import { aRecord } from '../../testing/blank.ts'
import { CurrentUrl, openScreen, tap, typeText } from '../../testing/screen.tsx'
import { mockServer, refusal } from '../../testing/server.ts'
import { AuditFinancePage } from './finance/AuditFinancePage.tsx'
import { AuditLayout, useAuditPeriodState } from './frame/index.ts'
import { AuditLendingPage } from './lending/AuditLendingPage.tsx'
import { AuditOverviewPage } from './overview/AuditOverviewPage.tsx'
import { AuditRepairsPage } from './repairs/AuditRepairsPage.tsx'
import { AuditTradePage } from './trade/AuditTradePage.tsx'

/**
 * Unlike a fixed path, the address is given in full, because several tests check how its path and
 * query carry over into links.
 */
const open = (page: ReactNode, role: Parameters<typeof openScreen>[1], address: string) =>
  openScreen(
    <>
      {page}
      <CurrentUrl />
    </>,
    role,
    address,
  )
const pageText = () => document.body.textContent
/**
 * Looks at the first element with this text and the link around it. The result is undefined if no
 * link encloses it, but the lookup throws if the text is missing altogether.
 */
const linkOf = (text: string) => screen.getAllByText(text)[0]?.closest('a')?.getAttribute('href')
/**
 * Prints the query between brackets, so a test can compare it from start to end and notice a
 * surplus parameter.
 */
const Query = () => <AuditLayout>[{useAuditPeriodState().query}]</AuditLayout>
const today = localDate()

// An unknown preset falls back to this_month. A start date alone means a custom period up to
// today, and custom without dates starts on the first of the month: the slice of 2024-05-17 is
// 2024-05-, to which 01 is added. A valid preset beats from and to, while as_of is kept beside it.
test.each([
  ['', 'preset=this_month'],
  ['?preset=soon', 'preset=this_month'],
  ['?from=2024-05-01', `preset=custom&date_from=2024-05-01&date_to=${today}`],
  ['?preset=custom', `preset=custom&date_from=${today.slice(0, 8)}01&date_to=${today}`],
  ['?preset=last_week&from=2024-05-01&to=2024-05-09&as_of=2024-05-03', 'preset=last_week&as_of=2024-05-03'],
])('the URL query "%s" loads the audit with %s', async (search, query) => {
  mockServer({})
  await open(<Query />, 'owner', `/audit${search}`)
  expect(pageText()).toContain(`[${query}]`)
})

test('choosing another period replaces the old one in the URL, and keeps the other parameters in all sections', async () => {
  mockServer({})
  await open(<Query />, 'manager', '/audit/finance?tab=cash&from=2024-05-01&to=2024-05-09&as_of=2024-05-03')
  // The manager is not offered the Security section.
  expect(screen.queryByText('Security')).toBeNull()
  await tap(screen.getByText('Last month'))
  // The two dates are gone, while tab and as_of survive and travel along to another section.
  expect(linkOf('Stock')).toBe('/audit/stock?tab=cash&as_of=2024-05-03&preset=last_month')
  // Tapping the chosen as_of day clears it, and the preset stays.
  await tap(screen.getByText(/^As of/))
  expect(linkOf('Stock')).toBe('/audit/stock?tab=cash&preset=last_month')
})

test('outgoing len-den has a minus sign, and incoming len-den a plus sign', async () => {
  const blank = aRecord(AuditLending, {})
  const entry = {
    id: 'a',
    party_id: 'ali',
    party_name: 'Ali',
    no: 'PAY-1',
    date: '2024-05-01',
    amount: 5_000,
  }
  // The two entries differ only in direction, so any difference in sign must come from that field.
  const entries = (['out', 'in'] as const).map((direction) => ({
    ...entry,
    id: direction,
    direction,
    by: null,
    notes: null,
  }))
  mockServer({ 'GET /shop-audit/lending': { ...blank, entries } })
  await open(<AuditLendingPage />, 'owner', '/audit/lending')
  // The pattern also fixes the order: the outgoing entry was sent first and must be shown first.
  expect(pageText()).toMatch(/-5,000.*\+5,000/)
})

test('a failed download shows the server’s error message', async () => {
  mockServer({ 'GET /shop-audit/report': () => refusal(403, 'forbidden') })
  await open(<AuditRepairsPage />, 'owner', '/audit/repairs')
  await tap(screen.getByRole('button', { name: 'Excel' }))
  // The message arrives only after the refused request has been handled, so the test has to wait
  // for it.
  await screen.findByText('English forbidden')
})

test.each(['owner', 'salesman'] as const)(
  'the audit overview of the %s links its sales to the bills of the same period',
  async (role) => {
    const blank = aRecord(AuditOverview, {})
    const period = { date_from: '2024-05-01', date_to: '2024-05-31' }
    // Both roles get the same answer, including the profit. What the salesman doesn't see is
    // therefore hidden by the page itself.
    mockServer({
      'GET /shop-audit/period': { ...period, days: 31, as_of: period.date_to },
      'GET /shop-audit/overview': {
        ...blank,
        period,
        sales: { ...blank.sales, net_sales: 1_500 },
        previous: { ...blank.previous, net_sales: 1_000 },
        profit: { net_profit: -20_000, gross_profit: 0, cogs: 0, operating_expenses: 0 },
        coverage: { ...blank.coverage, first_day: '2024-03-30' },
      },
    })
    await open(<AuditOverviewPage />, role, '/audit?preset=last_month')
    // Net sales rose from 1,000 to 1,500, and the increase of 500 is half of the earlier figure.
    expect(screen.getByTestId('audit-sales').textContent).toContain('+50%')
    // The address holds only a preset, so the dates in this link must come from the server's
    // answer.
    expect(linkOf('Net sales')).toBe('/invoices?kind=sale&from=2024-05-01&to=2024-05-31')
    expect(/Loss.*Rs\. -20,000/.test(pageText())).toBe(role === 'owner')
    expect(pageText()).toContain('2024-03-30')
    expect(pageText().includes('Last week')).toBe(role === 'owner')
    // The blank record has no reminder above zero, so the whole attention card is absent.
    expect(screen.queryByTestId('audit-attention')).toBeNull()
  },
)

// The earlier period stands in brackets: '− 0(3,000)' is no discount now against 3,000 before, and
// '− 700(0)' is a negative repair income against nothing before.
test.each([
  ['manager', ['− 0(3,000)', 'Repair & other income', '− 700(0)'], []],
  ['salesman', ['− 0(3,000)', 'Tax collected'], ['Real profit', 'Buying price', 'Repair & other income']],
] as const)(
  'the profit statement of a %s shows only the lines that he may see',
  async (role, shownTexts, missing) => {
    const blank = aRecord(AuditPnl, {})
    const requests = mockServer({
      'GET /shop-audit/pnl': {
        ...blank,
        current: { ...blank.current, repair_income: -700 },
        previous: { ...blank.previous, discounts: 3_000, other_income: 0 },
      },
    })
    // The finance page doesn't know the tab ageing, which belongs to the stock page, and must fall
    // back to the profit statement.
    await open(<AuditFinancePage />, role, '/audit/finance?tab=ageing')
    for (const text of shownTexts) expect(pageText()).toContain(text)
    for (const text of missing) expect(pageText()).not.toContain(text)
    // Proves that the other tabs don't load their data in the background.
    expect(JSON.stringify(requests)).not.toMatch(/audit\/(cash|expenses|tax)/)
  },
)

test('the cash audit lists reasons in the server’s order, and hides those without an amount', async () => {
  // The object lists its reasons in another order than in_keys, so the result shows which of the
  // two decides. The reversal isn't among the keys and must still appear, after the known ones.
  // Repairs has the amount 0 and must vanish.
  mockServer({
    'GET /shop-audit/cash': aRecord(AuditCash, {
      in_keys: ['sales_now', 'repairs'],
      in: { reversal_of_expenses: 500, repairs: 0, sales_now: 1_500 },
      in_total: 2_000,
    }),
  })
  await open(<AuditFinancePage />, 'owner', '/audit/finance?tab=cash')
  // Drops the first question mark of each row, so that only label and amount are compared.
  const reasons = [...document.querySelectorAll('section li')].map((row) => row.textContent?.replace('?', ''))
  expect(reasons).toEqual(['Sales paid at the counter1,500', 'Reversal: Expenses500'])
})

test('a remittance is shown with the decimals of its foreign amount', async () => {
  // Rounding to whole units would turn 13.48 into 13, so this amount shows whether the decimals
  // survive.
  const money = { currency: 'SAR', foreign_amount: 13.48, pkr_amount: 1_000 }
  const blank = aRecord(AuditInternational)
  mockServer({
    'GET /shop-audit/cash': aRecord(AuditCash),
    'GET /shop-audit/international': {
      ...blank,
      rows: [{ ...aRecord(AuditInternational.shape.rows.element), ...money, rate: 74.2 }],
    },
  })
  await open(<AuditFinancePage />, 'owner', '/audit/finance?tab=cash')
  await screen.findByText('SAR 13.48 @ 74.2')
})

test('filters of the bills are combined in one request, and a salesman’s page never requests purchases', async () => {
  const user = crypto.randomUUID()
  const requests = mockServer({})
  await open(<AuditTradePage />, 'salesman', `/audit/sales?tab=purchases&status=paid&user=${user}`)
  // The ampersand must be encoded as %26, or it would end the search text and begin another
  // parameter.
  typeText(screen.getByPlaceholderText('Bill number or customer'), 'A & B')
  await tap(screen.getByText('All'))
  const asked = JSON.stringify(requests)
  expect(asked).toContain(`status=paid&user_id=${user}&q=A%20%26%20B`)
  // After the tap on All the user is gone from the request, but status and search text remain.
  expect(asked).toContain('status=paid&q=A%20%26%20B')
  expect(asked).not.toContain('audit/purchases')
})

test.each([
  ['day', true],
  ['month', false],
] as const)(
  'the repairs chart grouped by %s is titled "Taken in by day": %s',
  async (granularity, isByDay) => {
    mockServer({ 'GET /shop-audit/repairs': { ...aRecord(AuditRepairs, {}), granularity } })
    await open(<AuditRepairsPage />, 'owner', '/audit/repairs')
    expect(pageText().includes('Taken in by day')).toBe(isByDay)
  },
)

// A loss is still a known profit and must be shown; only null hides the profit together with the
// parts cost.
test.each([
  [-4_000, true],
  [null, false],
])(
  'the repairs audit with a profit of %s shows profit and parts cost only if the profit isn’t null',
  async (profit, isShown) => {
    const blank = aRecord(AuditRepairs, {})
    mockServer({ 'GET /shop-audit/repairs': { ...blank, money: { ...blank.money, profit } } })
    await open(<AuditRepairsPage />, 'owner', '/audit/repairs')
    expect([pageText().includes('− 4,000'), pageText().includes('Parts cost')]).toEqual([isShown, isShown])
  },
)
