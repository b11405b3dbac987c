import { useSearchParams } from 'react-router'
import type { Day } from '../../../../contract/days.ts'
import { type AuditPreset, auditPresets } from '../../../../contract/reports/values.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { withPeriod } from '../../../foundation/periodFromUrl.ts'
import { rangeOfPreset } from '../../../foundation/periods.tsx'

/** `from` and `to` are only used with the preset `custom`. For all other presets, the server decides which days they include. */
export interface AuditPeriod {
  preset: AuditPreset
  from: Day
  to: Day
  asOf: Day | null
}

/**
 * Returns the period of the audit, which is stored only in the URL. `query` is appended to the path of every request of the
 * audit.
 */
export function useAuditPeriodState() {
  const [params, changeParams] = useAuditSearchParams()
  const [from, to] = [params.get('from'), params.get('to')]
  const currentMonth = rangeOfPreset('month')
  const period: AuditPeriod = {
    preset: findChoice(auditPresets, params.get('preset')) ?? (from || to ? 'custom' : 'this_month'),
    from: from || currentMonth.from,
    to: to || currentMonth.to,
    asOf: params.get('as_of') || null,
  }
  const query = new URLSearchParams({
    preset: period.preset,
    ...(period.preset === 'custom' && { date_from: period.from, date_to: period.to }),
    ...(period.asOf && { as_of: period.asOf }),
  }).toString() as `preset=${string}`

  const changePeriod = (changes: Partial<AuditPeriod>) => {
    const { preset, from, to, asOf } = { ...period, ...changes }
    const isCustom = preset === 'custom'
    changeParams({ preset, from: isCustom ? from : null, to: isCustom ? to : null, as_of: asOf })
  }
  return { period, query, changePeriod }
}

/** Returns the first and last day of the period, as the server has determined them. */
export function useAuditDaysQuery() {
  const { query } = useAuditPeriodState()
  return useShopQuery(`/api/v1/shop-audit/period?${query}`)
}

/** Returns a function that adds the first and last day of the audit's period to a link. */
export function useAddAuditDaysToPath() {
  const { period } = useAuditPeriodState()
  const { data } = useAuditDaysQuery()
  const dateRange = period.preset === 'custom' ? period : data && { from: data.date_from, to: data.date_to }
  return (path: string) => (dateRange ? withPeriod(path, dateRange) : path)
}

/**
 * Returns the URL's parameters, and a function that changes some of them. An empty value removes its parameter. Changes don't add
 * to the browser's history, so "back" leaves the audit.
 */
export function useAuditSearchParams() {
  const [params, setParams] = useSearchParams()
  const changeParams = (changes: Record<string, string | null | undefined>) => {
    const nextParams = new URLSearchParams(params)
    for (const [name, value] of Object.entries(changes)) {
      if (value) nextParams.set(name, value)
      else nextParams.delete(name)
    }
    setParams(nextParams, { replace: true })
  }
  return [params, changeParams] as const
}

/** Returns the chosen tab or metric from the URL. Default: the first of `choices`. */
export function useChoiceFromUrl<const Choice extends string>(
  name: string,
  choices: readonly [Choice, ...Choice[]],
) {
  const [params, changeParams] = useAuditSearchParams()
  const choose = (choice: Choice) => changeParams({ [name]: choice })
  return [findChoice(choices, params.get(name)) ?? choices[0], choose] as const
}

export const findChoice = <Choice extends string>(choices: readonly Choice[], value: string | null) =>
  choices.find((choice) => choice === value)
