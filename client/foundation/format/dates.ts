import { addDays, type Day, shopDay, shopTimeOfDay } from '../../../contract/days.ts'

/* Days and times are always those of the shop, as in its books, even on a device with another time zone. */

/** Returns today in the shop, or the day `offset` days after `base`. */
export const localDate = (offset = 0, base = new Date()): Day => addDays(shopDay(base), offset)

/**
 * Replaces dates in the future by today. If the period would then begin after its end, both dates become equal: the last
 * parameter says which of them is changed.
 */
export function clampRange(from: Day, to: Day, changedEnd: 'from' | 'to' = 'from'): { from: Day; to: Day } {
  const today = localDate()
  const start = from > today ? today : from
  const end = to > today ? today : to
  if (start <= end) return { from: start, to: end }
  return changedEnd === 'from' ? { from: end, to: end } : { from: start, to: start }
}

/** Parses a timestamp of the server. It is in UTC, even without a time zone. */
function parseTimestamp(timestamp: string): Date {
  const hasZone = /z|[+-]\d\d:?\d\d$/i.test(timestamp)
  return new Date(hasZone ? timestamp : `${timestamp}Z`)
}

const formatDayFirst = (day: Day) => day.split('-').reverse().join('-')

/** Formats a day or timestamp: 07-03-2025. */
export function formatDate(value: string | null | undefined): string {
  if (!value) return ''
  if (/^\d{4}-\d\d-\d\d$/.test(value)) return formatDayFirst(value)
  const instant = parseTimestamp(value)
  // Return an invalid date unchanged, because it can come from a URL.
  return Number.isNaN(instant.getTime()) ? value : formatDayFirst(localDate(0, instant))
}

/** Returns the name of the day: "Mon", or in Urdu "پیر". */
export const weekdayName = (day: Day, ur: boolean, weekday: 'short' | 'long' = 'short') =>
  new Date(day).toLocaleDateString(ur ? 'ur-PK' : 'en-GB', { weekday, timeZone: 'UTC' })

/** Formats a day as "Tuesday 5 January 2027". Shown with date fields, because the browser's "05/01" can be read in two ways. */
export const formatLongDate = (day: Day, ur: boolean) =>
  new Date(day).toLocaleDateString(ur ? 'ur-PK' : 'en-GB', {
    weekday: 'long',
    day: 'numeric',
    month: 'long',
    year: 'numeric',
    timeZone: 'UTC',
  })

/** Formats a day as "5 Jan", in every language. */
export const formatDayAndMonth = (day: Day) =>
  `${Number(day.slice(8))} ${new Date(day).toLocaleDateString('en-US', { month: 'short', timeZone: 'UTC' })}`

/** Formats the time of a timestamp: 3:05 PM. */
export function clockTime(timestamp: string | null | undefined): string {
  if (!timestamp) return ''
  const [hour, minutes] = shopTimeOfDay(parseTimestamp(timestamp)).split(':')
  return `${Number(hour) % 12 || 12}:${minutes} ${Number(hour) < 12 ? 'AM' : 'PM'}`
}

/** Formats a timestamp with its date and time: 07-03-2025 3:05 PM. */
export const formatDateTime = (timestamp: string | null | undefined) =>
  timestamp ? `${formatDayFirst(localDate(0, parseTimestamp(timestamp)))} ${clockTime(timestamp)}` : ''

export function partOfDay(): 'morning' | 'afternoon' | 'evening' {
  const hour = Number(shopTimeOfDay(new Date()).slice(0, 2))
  return hour < 12 ? 'morning' : hour < 17 ? 'afternoon' : 'evening'
}
