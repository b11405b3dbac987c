import { useState } from 'react'
import { useAskedPeriod } from '../../../foundation/askedPeriod.ts'
import { queryString } from '../../../foundation/connection/queries.ts'
import { PageHeader } from '../../../foundation/kit/index.ts'
import { PeriodPicker, rangeOfPreset } from '../../../foundation/periods.tsx'
import { ReturnsReportView } from './ReturnsReportView.tsx'

export function ReturnsPage() {
  const [period, setPeriod] = useState(useAskedPeriod() ?? rangeOfPreset('month'))
  return (
    <div className="mx-auto w-full max-w-5xl space-y-4">
      <PageHeader title="more.returns" help="ret.page" />
      <PeriodPicker size="sm" value={period} onChange={setPeriod} />
      <ReturnsReportView
        path={`/api/v1/returns/report${queryString({ date_from: period.from, date_to: period.to })}`}
      />
    </div>
  )
}
