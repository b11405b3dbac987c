/*
 * Tests the day report as a user meets it: which period each role gets, how figures are grouped,
 * and how the page follows the URL and the clock. Each test sets up the mock server before it
 * opens the screen, because the page asks for its report when it renders. Some tests then read the
 * recorded requests, others the text on the screen or the current address.
 */
import { act, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { DayItem, DayReport } from '../../../contract/reports/day.ts'
import { localDate } from '../../foundation/format/index.ts'
import { aRecord } from '../../testing/blank.ts'
import { CurrentUrl, openScreen, tap } from '../../testing/screen.tsx'
import { mockServer } from '../../testing/server.ts'
import { DayReportPage } from './DayReportPage.tsx'

/**
 * `CurrentUrl` puts the address on the screen, where the tests read it by the test id `address`.
 */
const page = (
  <>
    <DayReportPage />
    <CurrentUrl />
  </>
)
const today = localDate()
/**
 * Supplies the other payment methods when a case below overrides some of `received`, which is a
 * nested object and would otherwise be replaced incompletely.
 */
const blank = aRecord(DayReport)

// The columns are the role, the query in the URL, the expected first and last day, and the title.
// In the manager's row `date` stands in for the missing `from`; in the salesman's row both dates
// are ignored in favour of today.
test.each([
  ['owner', '?date=2025-03-03', '2025-03-03', '2025-03-03', "Day's hisaab"],
  ['manager', '?date=2025-03-03&to=2025-03-05', '2025-03-03', '2025-03-05', 'Hisaab'],
  ['salesman', '?from=2025-03-03&to=2025-03-05', today, today, "Day's hisaab"],
] as const)(
  'the %s who opens the hisaab with %s gets the days that he may see',
  async (role, search, from, to, title) => {
    const requests = mockServer({ 'GET /reports/day': aRecord(DayReport) })
    await openScreen(page, role, `/hisaab${search}`)
    expect(JSON.stringify(requests)).toContain(`date_from=${from}&date_to=${to}`)
    screen.getByRole('heading', { name: title })
    screen.getByText('Left in hand today')
    screen.getByText('Nothing sold on this day')
    // The "Yesterday" button stands for the whole period picker, which a salesman doesn't get.
    expect(Boolean(screen.queryByRole('button', { name: 'Yesterday' }))).toBe(role !== 'salesman')
  },
)

// Each case gives the figures that differ from a blank report, the texts that must appear, and
// those that must not. A label and its figure are joined without a space, as in `Easypaisa700`,
// because `textContent` puts neighbouring elements directly together.
test.each<[Partial<DayReport>, string[], string[]]>([
  [
    { received: { ...blank.received, easypaisa: 500, jazzcash: 200 }, profit: null },
    ['Easypaisa700'],
    ['Profit', 'returns'],
  ],
  [
    { received: { ...blank.received, bank: 100, jazzcash: 200, cheque: 900 }, profit: -300 },
    ['Bank1,200', 'Profit− 300'],
    [],
  ],
  [
    { returns_kept: 300, cash_net: -2_000 },
    ['Given back on returns0', 'Cut on returns300', '− Rs. 2,000'],
    [],
  ],
])(
  'the hisaab groups the figures of %j, and hides lines that don’t apply',
  async (figures, shown, hidden) => {
    mockServer({ 'GET /reports/day': aRecord(DayReport, figures) })
    // Non-breaking spaces become ordinary ones, so that the expected texts can be typed normally.
    const text = (await openScreen(page)).container.textContent?.replaceAll('\u00a0', ' ')
    for (const words of shown) expect(text).toContain(words)
    for (const words of hidden) expect(text).not.toContain(words)
  },
)

test('a new period replaces the old one in the URL, and a sold item opens its bill', async () => {
  const items = [aRecord(DayItem, { invoice_id: 'bill', name: 'Cable', qty: 3 })]
  mockServer({ 'GET /reports/day': aRecord(DayReport, { items }) })
  await openScreen(page, 'owner', '/hisaab?date=2025-03-03')
  await tap(screen.getByRole('button', { name: 'Today' }))
  // The old `date` must be gone, since the new period replaces the complete query.
  expect(screen.getByTestId('address').textContent).toBe(`/hisaab?from=${today}&to=${today}`)
  await tap(await screen.findByRole('button', { name: /3 × Cable/ }))
  expect(screen.getByTestId('address').textContent).toBe('/sales/bill')
})

test('today’s hisaab, left open overnight, shows the new day when the screen is visible again', async () => {
  const requests = mockServer({ 'GET /reports/day': aRecord(DayReport) })
  await openScreen(page, 'owner', '/hisaab')
  try {
    // Moves the clock 24 hours ahead. Only `Date` is faked: the real timers have to keep running
    // for `findByText` to wait.
    vi.useFakeTimers({ now: Date.now() + 86_400_000, toFake: ['Date'] })
    await act(async () => void document.dispatchEvent(new Event('visibilitychange')))
    // `localDate()` reads the moved clock here, so this expects tomorrow's date, unlike the
    // constant `today` from when the module was loaded.
    expect(requests.at(-1)!.query.date_from).toBe(localDate())
    await screen.findByText('Left in hand today')
  } finally {
    // Runs even when an expectation fails, so the moved clock can't leak into other tests.
    vi.useRealTimers()
  }
})
