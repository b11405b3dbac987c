import { addDays, type Day, shopClock, shopDay } from '../../../contract/days.ts'

/*
 * Days and times are the shop's, also on a till whose clock keeps another zone and on an owner's phone abroad:
 * the books go by the shop's day, and a figure asked for another one would be missing what was just sold.
 */

/** A day of the shop's calendar: today, or so many days from `base`. */
export const localDate = (offset = 0, base = new Date()): Day => addDays(shopDay(base), offset)

/** Keeps a period out of the future and in order; the end that was just changed (`mode`) gives way. */
export function clampRange(from: Day, to: Day, mode: 'from' | 'to' = 'from'): { from: Day; to: Day } {
  const today = localDate()
  const start = from > today ? today : from
  const end = to > today ? today : to
  if (start <= end) return { from: start, to: end }
  return mode === 'from' ? { from: end, to: end } : { from: start, to: start }
}

/** The server's times are UTC, also where they don't say so. */
function readInstant(timestamp: string): Date {
  const hasZone = /z|[+-]\d\d:?\d\d$/i.test(timestamp)
  return new Date(hasZone ? timestamp : `${timestamp}Z`)
}

const dayFirst = (day: Day) => day.split('-').reverse().join('-')

/** 07-03-2025, of a day or of a moment. */
export function formatDate(value: string | null | undefined): string {
  if (!value) return ''
  if (/^\d{4}-\d\d-\d\d$/.test(value)) return dayFirst(value)
  const instant = readInstant(value)
  // An address can hold anything.
  return Number.isNaN(instant.getTime()) ? value : dayFirst(localDate(0, instant))
}

/** 01-03-2025 → 07-03-2025, or a single day by itself. */
export const formatPeriod = (from: Day, to: Day) =>
  from === to ? formatDate(from) : `${formatDate(from)} → ${formatDate(to)}`

/** Mon, or پیر */
export const weekdayName = (day: Day, ur: boolean, weekday: 'short' | 'long' = 'short') =>
  new Date(day).toLocaleDateString(ur ? 'ur-PK' : 'en-GB', { weekday, timeZone: 'UTC' })

/** Tuesday 5 January 2027: a field writes its day as the browser's own country does, where 05/01 may be the 1st of May. */
export const formatLongDate = (day: Day, ur: boolean) =>
  new Date(day).toLocaleDateString(ur ? 'ur-PK' : 'en-GB', {
    weekday: 'long',
    day: 'numeric',
    month: 'long',
    year: 'numeric',
    timeZone: 'UTC',
  })

/** 5 Jan, in every language. */
export const formatDayAndMonth = (day: Day) =>
  `${Number(day.slice(8))} ${new Date(day).toLocaleDateString('en-US', { month: 'short', timeZone: 'UTC' })}`

/** 3:05 PM */
export function clockTime(timestamp: string | null | undefined): string {
  if (!timestamp) return ''
  const [hour, minutes] = shopClock(readInstant(timestamp)).split(':')
  return `${Number(hour) % 12 || 12}:${minutes} ${Number(hour) < 12 ? 'AM' : 'PM'}`
}

/** 07-03-2025 3:05 PM */
export const formatDateTime = (timestamp: string | null | undefined) =>
  timestamp ? `${dayFirst(localDate(0, readInstant(timestamp)))} ${clockTime(timestamp)}` : ''

export function partOfDay(): 'morning' | 'afternoon' | 'evening' {
  const hour = Number(shopClock(new Date()).slice(0, 2))
  return hour < 12 ? 'morning' : hour < 17 ? 'afternoon' : 'evening'
}
