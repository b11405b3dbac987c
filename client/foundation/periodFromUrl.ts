import { useMemo } from 'react'
import { useLocation } from 'react-router'
import { type DateRange, presetOfRange, useCurrentPeriod } from './periods.tsx'

/**
 * The days that a link brought along: a figure of a report opens the list behind it on the same ones. What they are called on the
 * day of the tap, they stay while the page is open: today's figures don't become yesterday's.
 */
export function usePeriodFromUrl(): DateRange | undefined {
  const { key, search } = useLocation()
  // biome-ignore lint/correctness/useExhaustiveDependencies: a later tap may mean the same days by another name
  const asked = useMemo(() => {
    const fields = new URLSearchParams(search)
    const [from, to] = [fields.get('from'), fields.get('to')]
    if (!from || !to) return
    const name = presetOfRange({ from, to })
    return name === 'custom' ? { from, to } : { from, to, name }
  }, [key, search])
  return useCurrentPeriod(asked)
}

/** The address of a list on these days. */
export const withPeriod = (path: string, { from, to }: DateRange) =>
  `${path}${path.includes('?') ? '&' : '?'}${new URLSearchParams({ from, to })}`
