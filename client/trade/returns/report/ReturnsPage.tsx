/*
 * Shows the returns report for a chosen period, or a single return when the address carries an
 * `id`. `ReturnsPage` decides from the search params on each render. Both branches end in the same
 * list component, so opening and deleting work alike in them.
 */
import { useState } from 'react'
import { useSearchParams } from 'react-router'
import { queryString, useShopQuery } from '../../../foundation/connection/queries.ts'
import { FilterChip, LoadState, PageHeader } from '../../../foundation/kit/index.ts'
import { usePeriodFromUrl } from '../../../foundation/periodFromUrl.ts'
import { PeriodPicker, rangeOfPreset, useCurrentPeriodState } from '../../../foundation/periods.tsx'
import { ReturnRows, ReturnsReportView } from './ReturnsReportView.tsx'

/** The returns of a period, or with `?id=` a single return. */
export function ReturnsPage() {
  // Clearing the params drops the whole query, and `replace` keeps the filtered address out of the
  // browser history.
  const [params, setParams] = useSearchParams()
  const id = params.get('id')
  return (
    <div className="space-y-4">
      <PageHeader title="more.returns" help="ret.page" />
      {id ? <SingleReturn id={id} onShowAll={() => setParams({}, { replace: true })} /> : <ReturnsOfPeriod />}
    </div>
  )
}

/**
 * A voided return becomes an empty list with its own text. Costs are shown if the record has
 * `profit_undone`.
 */
function SingleReturn({ id, onShowAll }: { id: string; onShowAll: () => void }) {
  const { data: record, error, refetch } = useShopQuery(`/api/v1/returns/${id}`)
  if (!record) return <LoadState error={error} retry={refetch} />
  return (
    <>
      <FilterChip text={{ en: record.no }} onRemove={onShowAll} />
      <ReturnRows
        rows={record.status === 'voided' ? [] : [record]}
        empty="ret.deleted"
        showsCost={record.profit_undone !== undefined}
      />
    </>
  )
}

/**
 * The address sets the period on the first render; without one, it is the month.
 */
function ReturnsOfPeriod() {
  const [period, setPeriod] = useCurrentPeriodState(useState(usePeriodFromUrl() ?? rangeOfPreset('month')))
  return (
    <>
      <PeriodPicker size="sm" value={period} onChange={setPeriod} />
      <ReturnsReportView
        path={`/api/v1/returns/report${queryString({ date_from: period.from, date_to: period.to })}`}
      />
    </>
  )
}
