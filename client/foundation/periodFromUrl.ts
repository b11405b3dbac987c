import { useMemo } from 'react'
import { useLocation } from 'react-router'
import { type DateRange, presetOfRange, useCurrentPeriod } from './periods.tsx'

/** Returns the period in the URL, so that a list opened from a report shows the same days as the report. */
export function usePeriodFromUrl(): DateRange | undefined {
  const { key, search } = useLocation()
  // biome-ignore lint/correctness/useExhaustiveDependencies: a later tap may mean the same days by another name
  const requestedPeriod = useMemo(() => {
    const params = new URLSearchParams(search)
    const [from, to] = [params.get('from'), params.get('to')]
    if (!from || !to) return
    const name = presetOfRange({ from, to })
    return name === 'custom' ? { from, to } : { from, to, name }
  }, [key, search])
  return useCurrentPeriod(requestedPeriod)
}

export const withPeriod = (path: string, { from, to }: DateRange) =>
  `${path}${path.includes('?') ? '&' : '?'}${new URLSearchParams({ from, to })}`
