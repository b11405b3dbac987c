import { z } from 'zod'
import { file } from '../../contract/answers.ts'
import { api } from '../../contract/api.ts'
import { addDays, type Day, shopDay } from '../../contract/days.ts'

const today = shopDay(new Date())
const daysOf = (date_from: Day, days: number) =>
  `date_from=${date_from}&date_to=${addDays(date_from, days - 1)}`

/** A month is always 30 days. */
export const periodsOf = (age: number) => ({
  month: daysOf(addDays(today, -29), 30),
  year: daysOf(addDays(today, -364), 365),
  allTime: daysOf(addDays(today, -age), age + 1),
  firstMonth: daysOf(addDays(today, -age), 30),
})

const isReport =
  /^GET (\/(reports|shop-audit|accessories\/reports|returns\/report|invoices|staff-activity|attendance\/summary)[^:]*)$/

/** Parameters that a report needs besides its days. */
const questions: Record<string, string[]> = {
  '/reports/general-ledger': ['account=sales', 'account=receivable'],
  '/reports/trends': ['days=30'],
}

/** All reports in the contract, so that a new report is measured automatically. */
export const reports = Object.entries(api).flatMap(([address, row]) => {
  const [, path] = isReport.exec(address) ?? []
  if (!path || !('answer' in row) || row.answer === file) return []
  const takesDays = 'query' in row && row.query instanceof z.ZodObject && 'date_from' in row.query.shape
  return (questions[path] ?? ['']).map((question) => ({
    name: `\`${path}${question && `?${question}`}\``,
    takesDays,
    pathFor: (days: string) => `${path}?${[question, takesDays && days].filter(Boolean).join('&')}`,
  }))
})

/** All lists that can be exported, as PDF and as Excel file. */
export const listFiles = (days: string) =>
  Object.entries(api).flatMap(([address, row]) => {
    const path = address.replace('GET ', '').replace('/bulk/export/:kind', '/bulk/export/sales')
    if (!('answer' in row) || row.answer !== file || !('query' in row) || path.includes(':')) return []
    if (!(row.query instanceof z.ZodObject) || !('format' in row.query.shape)) return []
    const { format, date_from, account } = row.query.shape as Record<string, z.ZodType | undefined>
    return ['pdf', 'xlsx'].flatMap((one) =>
      format?.safeParse(one).success
        ? {
            name: `\`${path}\` (${one})`,
            path: `${path}?${[`format=${one}`, date_from && days, account && 'account=receivable'].filter(Boolean).join('&')}`,
          }
        : [],
    )
  })
