/*
 * Opens the security and staff pages against a mocked server and checks what each role sees, which
 * requests are sent and where the links lead. Each test fills in only the fields it depends on and
 * leaves the rest of the record to `aRecord`. Where no role is passed to `openScreen`, the test
 * relies on the page being opened as the owner.
 */
import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { AuditSecurity, AuditStaff, SecurityEvent } from '../../../../contract/reports/audit-staff.ts'
import { aRecord } from '../../../testing/blank.ts'
import { openScreen, tap } from '../../../testing/screen.tsx'
import { mockServer, refusal } from '../../../testing/server.ts'
import { AuditSecurityPage } from './AuditSecurityPage.tsx'
import { AuditStaffPage } from './AuditStaffPage.tsx'

test('a manager reads that the security audit is for the owner only, and no request is sent', async () => {
  // The handler raises this with each request, so 0 at the end shows that it was never called.
  let asked = 0
  mockServer({ 'GET /shop-audit/security': () => aRecord(AuditSecurity, { total: ++asked }) })
  await openScreen(<AuditSecurityPage />, 'manager')
  expect(screen.getByText('The security audit is for the owner only.')).toBeTruthy()
  expect(asked).toBe(0)
})

test('if the security audit fails to load, the owner sees an error and not "for the owner only"', async () => {
  // A refused request leaves the page without data, just as loading does. The error appears later,
  // hence `findByTestId`, which waits for it.
  mockServer({ 'GET /shop-audit/security': refusal(422, 'invalid_period') })
  await openScreen(<AuditSecurityPage />)
  expect(await screen.findByTestId('load-error')).toBeTruthy()
  expect(screen.queryByText('The security audit is for the owner only.')).toBeNull()
})

test('a filter chip limits the security events to one kind, and a second tap on it shows all events', async () => {
  // Collects the kind of each request in order. The first is `undefined`, because the page opens
  // without a filter.
  const kinds: unknown[] = []
  // The label equals the reference, so the number must appear once, and the missing old value must
  // appear as a dash.
  const row = aRecord(SecurityEvent, {
    kind: 'void',
    label: 'INV-7',
    ref: 'INV-7',
    before: null,
    after: 45_000,
  })
  mockServer({
    'GET /shop-audit/security': ({ query }) => {
      kinds.push(query.kind)
      return aRecord(AuditSecurity, {
        total: 1,
        kinds: ['discount', 'void'],
        counts: { void: 1 },
        rows: [row],
      })
    },
  })
  await openScreen(<AuditSecurityPage />)
  expect(screen.getAllByText('INV-7')).toHaveLength(1)
  expect(screen.getByText('— → 45,000')).toBeTruthy()
  // Searches again on each call, so that the checks see the chips as they are after a tap.
  const chips = () => [...screen.getByTestId('sec-kinds').querySelectorAll<HTMLElement>('[aria-pressed]')]
  expect(chips().map((chip) => chip.textContent)).toEqual(['All · 1', 'Voided · 1'])
  await tap(chips()[1]!)
  expect(kinds).toEqual([undefined, 'void'])
  await tap(chips()[1]!)
  // Checks only that the chip for all events is selected again, not whether a third request was
  // sent.
  expect(chips()[0]!.ariaPressed).toBe('true')
})

test.each([
  ['owner', true],
  ['manager', false],
] as const)(
  'the %s’s staff report links to a user’s bills, and only the owner’s also to the activity log',
  async (role, isOwner) => {
    // Without sales the card would have no link to the bills.
    const sales = { billed: 5, bills: 1, discount: 0, profit: 1, on_credit: 0, returns: 0 }
    const rows = [{ user_id: 'u1', user_name: 'Ali', sales }]
    mockServer({ 'GET /shop-audit/staff': aRecord(AuditStaff, { security_shown: isOwner, rows }) })
    await openScreen(
      <AuditStaffPage />,
      role,
      '/audit/staff?preset=last_month&user=u2&tab=purchases&status=paid&q=x',
    )
    const links = [...screen.getByTestId('staff-rows').querySelectorAll('a')].map((link) =>
      link.getAttribute('href'),
    )
    // Compares the complete list in page order, so an additional link fails the test too. The row
    // has no `security`, so no link to the security page is expected.
    expect(links).toEqual([
      '/audit/sales?preset=last_month&user=u1',
      ...(isOwner ? ['/more/staff?tab=activity&who=u1&from=2026-01-01&to=2026-01-01'] : []),
    ])
  },
)
