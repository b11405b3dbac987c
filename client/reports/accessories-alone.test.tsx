import { act } from '@testing-library/react'
import { expect, test } from 'vitest'
import { AuditOverview } from '../../contract/reports/audit-overview.ts'
import { DayReport } from '../../contract/reports/day.ts'
import { BusinessOverview } from '../../contract/reports/overview.ts'
import { useSession } from '../foundation/connection/session.ts'
import { aRecord } from '../testing/blank.ts'
import { openScreen } from '../testing/screen.tsx'
import { mockServer } from '../testing/server.ts'
import { PurchaseWizard } from '../trade/purchase/PurchaseWizard.tsx'
import { SaleWizard } from '../trade/sale/SaleWizard.tsx'
import { AuditReportCenterPage } from './audit/centre/AuditReportCenterPage.tsx'
import { AuditOverviewPage } from './audit/overview/AuditOverviewPage.tsx'
import { DayReportPage } from './day/DayReportPage.tsx'
import { ReportTabs } from './hub/ReportTabs.tsx'
import { OverviewPage } from './overview/OverviewPage.tsx'

const tradeAccessoriesAlone = () =>
  act(() =>
    useSession.setState(({ me }) => ({ me: { ...me!, plan: { modules: ['no_mobiles', 'accessories'] } } })),
  )

test.each([
  ['day report', <DayReportPage key="" />, /0 phones/],
  ['business overview', <OverviewPage key="" />, /phones/i],
  ['audit overview', <AuditOverviewPage key="" />, /0 ?phones/],
  ['report centre', <AuditReportCenterPage key="" />, /ID checks/],
  ['sale form', <SaleWizard key="" />, /phone/i],
  ['purchase form', <PurchaseWizard key="" />, /phone/i],
  ['choice of reports (tab "Old stock")', <ReportTabs key="" initialTab="top" />, /Old stock/],
  ['choice of reports (tab "Estimate")', <ReportTabs key="" initialTab="top" />, /Estimate/],
])('the %s hides phone-related texts in a shop that sells only accessories', async (_, page, words) => {
  mockServer({
    'GET /reports/day': aRecord(DayReport, {}),
    'GET /reports/overview': aRecord(BusinessOverview, { show_cost: false }),
    'GET /shop-audit/overview': aRecord(AuditOverview, {}),
  })
  const { container } = await openScreen(page)
  expect(container.textContent).toMatch(words)
  tradeAccessoriesAlone()
  expect(container.textContent).not.toMatch(words)
})

test('the day report still counts phones sold before the shop stopped trading them', async () => {
  mockServer({ 'GET /reports/day': aRecord(DayReport, { phones_sold: 2 }) })
  const { container } = await openScreen(<DayReportPage />)
  tradeAccessoriesAlone()
  expect(container.textContent).toContain('2 phones')
})
