/** A day of the shop as text, `YYYY-MM-DD`, so that days can be sorted and compared as text. */
export type Day = string

// Pakistan has one time zone and no daylight saving time.
export const shopOffsetMinutes = 5 * 60

/** The day in the shop, not on the server: at 1 a.m. in Lahore it is still yesterday in UTC. */
export const shopDay = (instant: Date): Day =>
  utcDay(new Date(instant.getTime() + shopOffsetMinutes * 60_000))

/**
 * Use this only for dates that were calculated in UTC, such as `Date.UTC(2027, 0, 31)`. For the day of a timestamp, use
 * `shopDay`.
 */
export const utcDay = (date: Date): Day => date.toISOString().slice(0, 10)

/** The time in the shop, `HH:MM`. */
export const shopTimeOfDay = (instant: Date): string =>
  new Date(instant.getTime() + shopOffsetMinutes * 60_000).toISOString().slice(11, 16)

/** Shops often close after midnight, so the business day ends at this time of the next morning. */
export const businessDayEndTime = '06:00'
export const businessDayOf = (instant: Date): Day =>
  shopTimeOfDay(instant) < businessDayEndTime ? addDays(shopDay(instant), -1) : shopDay(instant)

export const startOfDay = (day: Day): Date =>
  new Date(Date.parse(`${day}T00:00:00Z`) - shopOffsetMinutes * 60_000)

/** The timestamp of a day and time (`HH:MM`) in the shop. */
export const shopTimestamp = (day: Day, time: string): Date =>
  new Date(Date.parse(`${day}T${time}:00Z`) - shopOffsetMinutes * 60_000)

/** The timestamp for a record that has only a day. Noon UTC is on the same date everywhere from London to Karachi. */
export const middayOf = (day: Day): Date => new Date(`${day}T12:00:00Z`)

export function addDays(day: Day, days: number): Day {
  const date = new Date(`${day}T00:00:00Z`)
  date.setUTCDate(date.getUTCDate() + days)
  return utcDay(date)
}

export const daysBetween = (from: Day, to: Day): number => (Date.parse(to) - Date.parse(from)) / 86_400_000
