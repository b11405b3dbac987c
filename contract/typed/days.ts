import { type Day, utcDay } from '../days.ts'
import { foldDigits } from '../search.ts'

/*
 * Parses days as people write them: 15/2/2027, 15th Feb, Feb 15 2027, 15 فروری, 15 tareekh. The day comes before the month, so
 * 12/31/2026 is refused.
 */

const monthPatterns = [
  'jan|janu?a?ry|janwari|جنوری',
  'feb|feb[rua]+y|farwari|فروری',
  'mar|march|مارچ',
  'apr|april|aprail|اپریل',
  'may|mai|مئی',
  'jun|june|joon|جون',
  'jul|july|julai|جولائی',
  'aug|august|agast|اگست',
  'sept?|september|sitambar|ستمبر',
  'oct|october|[ao]ktoo?bar|اکتوبر',
  'nov|november|nawambar|نومبر',
  'dec|december|disambar|دسمبر',
].map((words) => new RegExp(`^(?:${words})$`))

/** The number of a month, 1 to 12, from its name. */
const parseMonth = (word: string): number | undefined =>
  monthPatterns.findIndex((words) => words.test(word)) + 1 || undefined

const weekdayPattern =
  /\b(mon|tues?|wed(nes)?|thu(rs)?|fri|sat(ur)?|sun)(day)?\b|(پیر|منگل|بدھ|جمعرات|جمعہ|ہفتہ|اتوار)(?!\p{L})/gu
/** Words that mark a number as a day of the month. */
const dayMarker = /(\d)(?:st|nd|rd|th)\b|\b(?:ko|tak|tari[kq]h|tareekh|date)\b|(?:کو|تک|تاریخ)(?!\p{L})/gu

/** Parses a text that contains nothing but a day. If the text has no year or month, returns the last such day until `until`. */
export function parseDay(text: string, { until }: { until?: Day } = {}): Day | undefined {
  const line = foldDigits(text.toLowerCase()).replace(/\p{Cf}/gu, '')
  const withoutMarkers = line.replace(weekdayPattern, ' ').replace(dayMarker, '$1 ')
  if (!/^[\s\d\p{L}/.,،-]+$/u.test(withoutMarkers)) return
  const parts = withoutMarkers.match(/\d+|\p{L}+/gu) ?? []
  const monthNameIndex = parts.findIndex((part) => parseMonth(part))
  // The month can come first: "Feb 15".
  if (monthNameIndex === 0) parts.splice(0, 2, parts[1] ?? '', parts[0]!)
  const [date = '', month, year] = parts[0]?.length === 4 ? [...parts].reverse() : parts
  if (parts.length > 3 || !/^\d\d?$/.test(date) || !/^((19|20)?\d\d)?$/.test(year ?? '')) return
  // Refuse a plain "15", which could also mean 15 days.
  if (month === undefined && line.replace(weekdayPattern, ' ') === withoutMarkers) return
  const monthNumber = month === undefined ? undefined : (parseMonth(month) ?? Number(month))
  if (year) return toValidDay(Number(year.length === 2 ? `20${year}` : year), monthNumber!, Number(date))
  return until && findLastDay(Number(date), monthNumber, until)
}

/** Finds the day when the text has no year. Without `month`, it can be in any month. */
function findLastDay(date: number, month: number | undefined, until: Day): Day | undefined {
  const lastYear = Number(until.slice(0, 4))
  const months = month === undefined ? [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12] : [month]
  const days = [lastYear - 1, lastYear].flatMap((year) =>
    months.flatMap((candidateMonth) => toValidDay(year, candidateMonth, date) ?? []),
  )
  return days.findLast((day) => day <= until)
}

/** Returns undefined for days that don't exist, such as 30 February. */
function toValidDay(year: number, month: number, date: number): Day | undefined {
  const day = new Date(Date.UTC(year, month - 1, date))
  return day.getUTCMonth() === month - 1 && day.getUTCDate() === date ? utcDay(day) : undefined
}
