import { type Day, utcDay } from '../days.ts'
import { foldDigits } from '../search.ts'

/*
 * Parses days as people write them: 15/2/2027, 15th Feb 2027, Feb 15 2027, 15 فروری 2027. The day comes before the month, so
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

/** Parses a text that contains nothing but a day with its year. */
export function parseDay(text: string): Day | undefined {
  const cleanedText = foldDigits(text.toLowerCase())
    .replace(/\p{Cf}/gu, '')
    .replace(weekdayPattern, ' ')
    .replace(/(\d)(?:st|nd|rd|th)\b/g, '$1 ')
  if (!/^[\s\d\p{L}/.,،-]+$/u.test(cleanedText)) return
  const parts = cleanedText.match(/\d+|\p{L}+/gu) ?? []
  // The month can come first: "Feb 15 2027".
  if (parts[0] && parseMonth(parts[0])) parts.splice(0, 2, parts[1] ?? '', parts[0])
  const [dayOfMonth = '', month = '', year = ''] = parts[0]?.length === 4 ? [...parts].reverse() : parts
  if (parts.length !== 3 || !/^\d\d?$/.test(dayOfMonth) || !/^(19|20)?\d\d$/.test(year)) return
  return toValidDay(
    Number(year.length === 2 ? `20${year}` : year),
    parseMonth(month) ?? Number(month),
    Number(dayOfMonth),
  )
}

/** Returns undefined for days that don't exist, such as 30 February. */
function toValidDay(year: number, month: number, dayOfMonth: number): Day | undefined {
  const day = new Date(Date.UTC(year, month - 1, dayOfMonth))
  return day.getUTCMonth() === month - 1 && day.getUTCDate() === dayOfMonth ? utcDay(day) : undefined
}
