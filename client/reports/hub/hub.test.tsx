/*
 * Tests the reports page from the catalogue up to the opened tabs, against a mock server and a
 * signed-in role. The first tests call `visibleReports` directly, while the later ones render the
 * page, operate it as a user would, and check the texts, the address or the last request sent.
 * Query helpers such as `getByText` throw when nothing matches, so a bare call to one is a check
 * too.
 */
import { fireEvent, screen, within } from '@testing-library/react'
import { expect, test } from 'vitest'
import { Forecast, ProfitLoss } from '../../../contract/reports/tabs.ts'
import type { Role } from '../../../contract/users/users.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { localDate } from '../../foundation/format/index.ts'
import { translator } from '../../foundation/text/translator.ts'
import { aRecord } from '../../testing/blank.ts'
import { CurrentUrl, openScreen, tap, typeText } from '../../testing/screen.tsx'
import { mockServer, refusal, signIn } from '../../testing/server.ts'
import { ReportsHome } from './ReportsHub.tsx'
import { reportCatalogue, visibleReports } from './reportCatalogue.ts'

/**
 * `ReportsHome` is rendered instead of `ReportsHub`, so that `?tab=` addresses work too.
 * `CurrentUrl` provides the `address` element that the search test reads after a report is opened.
 */
const page = (
  <>
    <ReportsHome />
    <CurrentUrl />
  </>
)
/**
 * A string must equal the whole accessible name, while a regular expression may match a part of
 * it. It throws unless exactly one button fits.
 */
const button = (name: string | RegExp) => screen.getByRole('button', { name })

/**
 * Signs in and then filters with a copy of the session user whose plan has the given modules. The
 * user in the session store keeps its own plan.
 */
function reportsOf(role: Role, shops = ['shop'], modules: string[] | null = null) {
  signIn({ role }, shops)
  return visibleReports({ ...useSession.getState().me!, plan: { modules } })
}

// The numbers follow from the catalogue's 45 rows. One shop drops `transfers` (44), and a manager
// also loses `security` and `logins` (42). Fifteen rows have no `roles` and remain for a salesman;
// `no_mobiles` takes away the four of them that need devices (11). An empty module list drops only
// `items`, which needs accessories (14). Adding a row to the catalogue changes these numbers.
test.each([
  { role: 'owner', shops: ['shop', 'saddar'], modules: null, offered: 45 },
  { role: 'owner', shops: ['shop'], modules: null, offered: 44 },
  { role: 'manager', shops: ['shop'], modules: null, offered: 42 },
  { role: 'salesman', shops: ['shop', 'saddar'], modules: null, offered: 15 },
  { role: 'salesman', shops: ['shop'], modules: ['no_mobiles', 'accessories'], offered: 11 },
  { role: 'technician', shops: ['shop'], modules: [], offered: 14 },
] as const)(
  'the $role with access to $shops is offered the $offered reports for his role and the shop’s trade lines',
  ({ role, shops, modules, offered }) => {
    // The cases are readonly because of `as const`, so the lists are copied to fit the parameters;
    // `null` is passed on unchanged.
    expect(reportsOf(role, [...shops], modules && [...modules])).toHaveLength(offered)
  },
)

test('every report has a title and a description, and a salesman is offered only downloads that he may open', () => {
  // Comparing the filtered entries with an empty list makes a failure print the reports whose
  // texts are missing.
  expect(
    reportCatalogue.filter(({ id }) => !translator.has(`hub.r.${id}.t`) || !translator.has(`hub.r.${id}.d`)),
  ).toEqual([])
  // The empty array makes `flatMap` leave out reports without a download, such as `returns`. The
  // names keep the order of the catalogue.
  const files = reportsOf('salesman').flatMap(({ download }) => download?.name ?? [])
  expect(files).toEqual([
    'hisaab',
    'udhaar-khata',
    'sales',
    'purchases',
    'stock',
    'stock-worth',
    'stock-item-wise',
  ])
})

test('the report search matches all words in any order, and a report opens with the period of the hub', async () => {
  mockServer({})
  await openScreen(page, 'owner', '/reports')
  const search = screen.getByLabelText('Find a report')
  typeText(search, 'nothing like this')
  expect(screen.getByText('No report with these words.')).toBeTruthy()
  expect(screen.queryAllByRole('heading', { level: 2 })).toEqual([])
  typeText(search, 'BILL sales')
  screen.getByText('Sales bills')
  typeText(search, '  OLD  udhaar ')
  // Extra spaces and capitals don't matter. One section is left, and its badge says 1: the
  // `ageing` report, whose address is checked below.
  expect(screen.getAllByRole('heading', { level: 2 })).toHaveLength(1)
  expect(within(screen.getByTestId('hub-people')).getByText('1')).toBeTruthy()
  await tap(button('Yesterday'))
  await tap(button(/Udhaar by age/))
  // "Yesterday" is a single day, so both ends of the range are the same date.
  expect(screen.getByTestId('address').textContent).toBe(
    `/audit/udhaar?preset=custom&from=${localDate(-1)}&to=${localDate(-1)}`,
  )
})

test('own dates stay as they are while another period or another report is chosen', async () => {
  const requests = mockServer({})
  await openScreen(page, 'owner', '/reports?tab=top')
  await tap(button('From – to'))
  fireEvent.change(screen.getByLabelText('from'), { target: { value: '2025-03-03' } })
  await tap(button('7 days'))
  // Seven days include today, so the range starts six days back.
  expect(requests.at(-1)!.query.date_from).toBe(localDate(-6))
  await tap(button('Prices'))
  await tap(button('From – to'))
  // The own start date has survived both the preset and the change of tab. The end was never
  // edited and is still today.
  expect(requests.at(-1)!.query).toEqual({ date_from: '2025-03-03', date_to: localDate() })
})

// The figures add up: −48,000 net sales plus 40,000 for goods that came back is −8,000; less 150
// of expenses is −8,150; less 600 of repair income is −8,750. The last line has no minus because
// its label already says loss. Discounts are 0, so they have no line.
test('each line of the profit report has the sign of its effect on the profit, even if returns exceed sales', async () => {
  mockServer({
    'GET /reports/profit-loss': aRecord(ProfitLoss, {
      sales_returns: 48_000,
      net_sales: -48_000,
      cogs: -40_000,
      gross_profit: -8_000,
      expenses: { generator: 150 },
      total_expenses: 150,
      operating_profit: -8_150,
      repair_income: -600,
      net_profit: -8_750,
    }),
  })
  // For an owner, an unknown tab name ends up on the profit report.
  await openScreen(page, 'owner', '/reports?tab=unknown')
  const lines = [...screen.getByText('Net sales').closest('.card')!.children].map((line) => line.textContent)
  expect(lines).toEqual([
    'Sales before discounts0',
    'Returned by customers− 48,000',
    'Net sales− 48,000',
    'Buying price of what was sold+ 40,000',
    'Profit on sales− 8,000',
    'generator− 150',
    'Profit after expenses− 8,150',
    'Repair & other income− 600',
    'Loss (after expenses)8,750',
  ])
})

test('the estimate doesn’t say "No sales in these days" if the shop sold goods but no phones', async () => {
  mockServer({ 'GET /reports/forecast': aRecord(Forecast, { last_7_days: 9_000 }) })
  await openScreen(page, 'owner', '/reports?tab=estimate')
  screen.getByText(/9,000/)
  expect(screen.queryByText('No sales in these days')).toBeNull()
})

test('a report tab that fails to load shows an error with a retry button', async () => {
  mockServer({ 'GET /reports/forecast': refusal(403, 'forbidden') })
  await openScreen(page, 'owner', '/reports?tab=estimate')
  expect(within(screen.getByTestId('load-error')).getByRole('button')).toBeTruthy()
})

// The address asks for a tab that a salesman may not open, so another one is selected instead. The
// loop then makes sure that the forbidden tabs, the choice of days and the downloads are absent
// altogether.
test('a salesman sees only the report tabs that he may open, without other days or downloads', async () => {
  mockServer({})
  await openScreen(page, 'salesman', '/reports?tab=profit')
  expect(button('Best sellers').getAttribute('aria-pressed')).toBe('true')
  for (const name of ['Profit', 'Balance', 'Yesterday', /Download/])
    expect(screen.queryByRole('button', { name })).toBeNull()
})
