import { useSearchParams } from 'react-router'
import type { DateRange } from './periods.tsx'

/** The days that a link brought along: a figure of a report opens the list behind it on the same ones. */
export function useAskedPeriod(): DateRange | undefined {
  const [asked] = useSearchParams()
  const [from, to] = [asked.get('from'), asked.get('to')]
  return from && to ? { from, to } : undefined
}

/** The address of a list on these days. */
export const onDays = (path: string, { from, to }: DateRange) =>
  `${path}${path.includes('?') ? '&' : '?'}${new URLSearchParams({ from, to })}`
