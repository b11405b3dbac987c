/*
 * Derives the paths to measure from the API contract instead of a list kept by hand. `reports`
 * picks the routes that answer with data, and `listExportPaths` those that answer with a file.
 * Both look at the query schema to see which parameters a route takes, and the strings from
 * `periodQueries` supply the days.
 */
import { z } from 'zod'
import { file } from '../../contract/answers.ts'
import { api } from '../../contract/api.ts'
import { addDays, type Day, shopDay } from '../../contract/days.ts'

const today = shopDay(new Date())
/**
 * Both ends count, hence `days - 1`: 30 days that start 29 days ago end today. For the same
 * reason, all time needs `shopAgeDays + 1` days.
 */
const periodQuery = (date_from: Day, days: number) =>
  `date_from=${date_from}&date_to=${addDays(date_from, days - 1)}`

/** A month is always 30 days. */
export const periodQueries = (shopAgeDays: number) => ({
  month: periodQuery(addDays(today, -29), 30),
  year: periodQuery(addDays(today, -364), 365),
  allTime: periodQuery(addDays(today, -shopAgeDays), shopAgeDays + 1),
  firstMonth: periodQuery(addDays(today, -shopAgeDays), 30),
})

/**
 * `[^:]*` up to the end rejects routes with a path parameter, for which no id is known here.
 */
const reportRoute =
  /^GET (\/(reports|shop-audit|accessories\/reports|returns\/report|invoices|staff-activity|attendance\/summary)[^:]*)$/

/** Parameters that a report needs besides its days. */
const extraParameters: Record<string, string[]> = {
  '/reports/general-ledger': ['account=sales', 'account=receivable'],
  '/reports/trends': ['days=30'],
}

/** All reports in the contract, so that a new report is measured automatically. */
export const reports = Object.entries(api).flatMap(([route, contract]) => {
  const [, path] = reportRoute.exec(route) ?? []
  if (!path || !('answer' in contract) || contract.answer === file) return []
  const takesDays =
    'query' in contract && contract.query instanceof z.ZodObject && 'date_from' in contract.query.shape
  // A path without extra parameters still needs one entry, so the default is a list with an empty
  // text. The general ledger gets two entries, one per account.
  return (extraParameters[path] ?? ['']).map((parameter) => ({
    name: `\`${path}${parameter && `?${parameter}`}\``,
    takesDays,
    // `filter(Boolean)` drops the empty parameter and the `false` of a report without days, so no
    // stray `&` is left.
    pathFor: (daysQuery: string) =>
      `${path}?${[parameter, takesDays && daysQuery].filter(Boolean).join('&')}`,
  }))
})

/** All lists that can be exported, as PDF and as Excel file. */
export const listExportPaths = (daysQuery: string) =>
  Object.entries(api).flatMap(([route, contract]) => {
    // The kind is filled in before the check for `:`, which would otherwise drop this route.
    const path = route.replace('GET ', '').replace('/bulk/export/:kind', '/bulk/export/sales')
    if (!('answer' in contract) || contract.answer !== file || !('query' in contract) || path.includes(':'))
      return []
    if (!(contract.query instanceof z.ZodObject) || !('format' in contract.query.shape)) return []
    // The schemas serve as flags: `date_from` and `account` are sent only if the route declares
    // them, and `format` is asked whether it accepts each file type.
    const { format, date_from, account } = contract.query.shape as Record<string, z.ZodType | undefined>
    return ['pdf', 'xlsx'].flatMap((fileFormat) =>
      format?.safeParse(fileFormat).success
        ? {
            name: `\`${path}\` (${fileFormat})`,
            path: `${path}?${[`format=${fileFormat}`, date_from && daysQuery, account && 'account=receivable'].filter(Boolean).join('&')}`,
          }
        : [],
    )
  })
