import type { Day } from '../../../contract/days.ts'

const two = (number: number) => String(number).padStart(2, '0')

/** A day of the device's calendar: today, or so many days from `base`. */
export function localDate(offset = 0, base = new Date()): Day {
  const day = new Date(base.getFullYear(), base.getMonth(), base.getDate() + offset)
  return `${String(day.getFullYear()).padStart(4, '0')}-${two(day.getMonth() + 1)}-${two(day.getDate())}`
}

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

const atNoon = (day: Day) => new Date(`${day}T12:00`)

/** Mon, or پیر */
export const weekdayName = (day: Day, ur: boolean, weekday: 'short' | 'long' = 'short') =>
  atNoon(day).toLocaleDateString(ur ? 'ur-PK' : 'en-GB', { weekday })

/** 5 Jan, in every language. */
export const dayAndMonth = (day: Day) =>
  `${Number(day.slice(8))} ${atNoon(day).toLocaleDateString('en-US', { month: 'short' })}`

/** 3:05 PM */
export function clockTime(timestamp: string | null | undefined): string {
  if (!timestamp) return ''
  const instant = readInstant(timestamp)
  const hour = instant.getHours()
  return `${hour % 12 || 12}:${two(instant.getMinutes())} ${hour < 12 ? 'AM' : 'PM'}`
}

/** 07-03-2025 3:05 PM */
export const formatDateTime = (timestamp: string | null | undefined) =>
  timestamp ? `${dayFirst(localDate(0, readInstant(timestamp)))} ${clockTime(timestamp)}` : ''

export function partOfDay(): 'morning' | 'afternoon' | 'evening' {
  const hour = new Date().getHours()
  return hour < 12 ? 'morning' : hour < 17 ? 'afternoon' : 'evening'
}
