/*
 * Renders the whole overview page against a mocked server and checks what depends on the role, the
 * language, the date and a failed request. The answers are built from BusinessOverview, and the
 * tests override the fields they are about. Cards are found by the test ids that OverviewCard
 * derives from their `id`.
 */
import { act, screen, within } from '@testing-library/react'
import { expect, test } from 'vitest'
import { BusinessOverview } from '../../../contract/reports/overview.ts'
import { localDate } from '../../foundation/format/dates.ts'
import { switchLanguage } from '../../foundation/text/translator.ts'
import { aRecord } from '../../testing/blank.ts'
import { openScreen } from '../../testing/screen.tsx'
import { mockServer, refusal } from '../../testing/server.ts'
import { OverviewPage } from './OverviewPage.tsx'

test.each([
  { role: 'owner', links: 1 },
  { role: 'manager', links: 0 },
] as const)(
  'the $role sees $links links to the activity log in the business overview',
  async ({ role, links }) => {
    // `show_cost` is true for both roles, since RecentCard would otherwise render nothing and
    // `getByTestId` would throw before any links are counted.
    mockServer({ 'GET /reports/overview': aRecord(BusinessOverview, { show_cost: true }) })
    await openScreen(<OverviewPage />, role)
    expect(within(screen.getByTestId('ov-recent')).queryAllByRole('link')).toHaveLength(links)
  },
)

test('recent activity is shown in the user’s language', async () => {
  const paid = {
    who: 'Usman',
    entity: 'payment',
    action: 'create',
    ref: 'PAY-000012',
    at: '2026-03-01T10:00:00.000Z',
  }
  mockServer({ 'GET /reports/overview': aRecord(BusinessOverview, { show_cost: true, recent: [paid] }) })
  await openScreen(<OverviewPage />)
  act(() => switchLanguage('ur'))
  // The pattern checks the order too: the entity, then the action, then the reference.
  expect(screen.getByTestId('ov-recent').textContent).toMatch(/ادائیگی.*نیا.*PAY-000012/)
  // Puts English back, because later tests look for English words such as "Phones sold".
  act(() => switchLanguage('en'))
})

test('a salesman sees the number of phones sold instead of the profit', async () => {
  mockServer({ 'GET /reports/overview': aRecord(BusinessOverview, { show_cost: false }) })
  await openScreen(<OverviewPage />, 'salesman')
  expect(within(screen.getByTestId('ov-sales')).getByText('Phones sold')).toBeTruthy()
  // `queryByText` gives null when nothing matches, whereas `getByText` would throw. The search
  // covers the whole page, not just the sales card.
  expect(screen.queryByText('Profit')).toBeNull()
})

// MonthCard compares the year and month alone, so the first case may use any day of the current
// month as its start.
test.each([
  [localDate(), true],
  ['2025-03-01', false],
])('the month that starts on %s is called "This month": %s', async (from, isThis) => {
  mockServer({
    'GET /reports/overview': aRecord(BusinessOverview, {
      month: { from, sales: 0, expenses: 0, profit: null },
    }),
  })
  await openScreen(<OverviewPage />)
  expect(within(screen.getByTestId('ov-month')).queryByText('This month') !== null).toBe(isThis)
})

test('a business overview that fails to load shows an error with a retry button', async () => {
  mockServer({ 'GET /reports/overview': refusal(422, 'invalid_period') })
  await openScreen(<OverviewPage />)
  expect(within(screen.getByTestId('load-error')).getByRole('button')).toBeTruthy()
})
