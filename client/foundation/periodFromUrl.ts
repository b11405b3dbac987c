import { useSearchParams } from 'react-router'
import type { DateRange } from './periods.tsx'

/** Returns the period in the URL, so that a list opened from a report shows the same days as the report. */
export function usePeriodFromUrl(): DateRange | undefined {
  const [params] = useSearchParams()
  const [from, to] = [params.get('from'), params.get('to')]
  return from && to ? { from, to } : undefined
}

export const withPeriod = (path: string, { from, to }: DateRange) =>
  `${path}${path.includes('?') ? '&' : '?'}${new URLSearchParams({ from, to })}`
