import { ReturnsReportView } from '../../../trade/returns/report/ReturnsReportView.tsx'
import { AuditLayout, useAuditPeriodState } from '../frame/index.ts'

/** The returns report, on the audit's period. */
export function AuditReturnsPage() {
  const { query } = useAuditPeriodState()
  return (
    <AuditLayout>
      <ReturnsReportView path={`/api/v1/shop-audit/returns?${query}`} />
    </AuditLayout>
  )
}
