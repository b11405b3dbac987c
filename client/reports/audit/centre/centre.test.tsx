/*
 * Checks the section table against the contract, then drives the report centre page as different
 * users with a mocked server behind it.
 */
import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { AuditSectionName } from '../../../../contract/reports/audit-report.ts'
import { openScreen, tap } from '../../../testing/screen.tsx'
import { mockServer, refusal } from '../../../testing/server.ts'
import { AuditReportCenterPage } from './AuditReportCenterPage.tsx'
import { auditReportSections } from './availableReports.ts'

test('the audit report offers all sections of the API, in the same order', () => {
  // `toEqual` compares arrays by position, so a section that is present but moved fails as well.
  expect(Object.keys(auditReportSections)).toEqual(AuditSectionName.options)
})

test('a manager’s audit report has its sections in the order ticked, and a failed download shows an error', async () => {
  const asked: string[][] = []
  mockServer({
    'GET /shop-audit/report': ({ query }) => {
      asked.push(String(query.sections).split(','))
      return refusal(422, 'invalid_period')
    },
  })
  await openScreen(<AuditReportCenterPage />, 'manager')
  // The first tap on the cash section unticks it and the second ticks it again, which moves it to
  // the end. That leaves 20 of the 21 sections, since `security` is for the owner only.
  for (const text of ['Cash & bank', 'Cash & bank', 'Excel']) await tap(screen.getByText(text))
  expect(await screen.findByTestId('load-error')).toBeTruthy()
  expect([asked[0]!.length, asked[0]!.at(-1), asked[0]!.includes('security')]).toEqual([20, 'cash', false])

  for (const text of ['Only the summary', 'Executive summary']) await tap(screen.getByText(text))
  // Unticking the one remaining section leaves nothing to download.
  expect(screen.getByText('Excel').closest('button')!.disabled).toBe(true)
})

test.each([
  ['owner', 12],
  ['technician', 6],
  ['salesman', 0],
] as const)('the %s is offered %i individual reports', async (role, count) => {
  mockServer({})
  await openScreen(<AuditReportCenterPage />, role)
  // Without a list on the page the count falls back to 0, the salesman's case.
  expect(screen.queryByTestId('individual-reports')?.firstElementChild?.childElementCount ?? 0).toBe(count)
})
