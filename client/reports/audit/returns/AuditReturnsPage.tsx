/*
 * Shows the returns report inside the audit layout, fetched for the period that is chosen in the
 * audit.
 */
import { ReturnsReportView } from '../../../trade/returns/report/ReturnsReportView.tsx'
import { AuditLayout, useAuditPeriodState } from '../frame/index.ts'

export function AuditReturnsPage() {
  const { query } = useAuditPeriodState()
  return (
    <AuditLayout>
      <ReturnsReportView path={`/api/v1/shop-audit/returns?${query}`} />
    </AuditLayout>
  )
}
