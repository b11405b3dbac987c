/** A day of the shop as text, `YYYY-MM-DD`: such texts sort and compare as the days do. */
export type Day = string

// Pakistan has one time zone and no summer time.
export const shopOffsetMinutes = 5 * 60

/** The shop's day, not the server's: at 1 a.m. in Lahore it is still yesterday in UTC. */
export const shopDay = (instant: Date): Day =>
  utcDay(new Date(instant.getTime() + shopOffsetMinutes * 60_000))

/** Only for a date that was reckoned in UTC, such as `Date.UTC(2027, 0, 31)`. The day of an instant is `shopDay`. */
export const utcDay = (date: Date): Day => date.toISOString().slice(0, 10)

/** The time on the shop's clock, `HH:MM`. */
export const shopClock = (instant: Date): string =>
  new Date(instant.getTime() + shopOffsetMinutes * 60_000).toISOString().slice(11, 16)

/** Shops close after midnight: until this time on their clock, the night belongs to the evening before. */
export const businessDayEnds = '06:00'
export const businessDayOf = (instant: Date): Day =>
  shopClock(instant) < businessDayEnds ? addDays(shopDay(instant), -1) : shopDay(instant)

/** The instant at which a day begins in the shop. */
export const startOfDay = (day: Day): Date =>
  new Date(Date.parse(`${day}T00:00:00Z`) - shopOffsetMinutes * 60_000)

/** The instant at which the shop's clock shows `HH:MM` on a day. */
export const shopMoment = (day: Day, time: string): Date =>
  new Date(Date.parse(`${day}T${time}:00Z`) - shopOffsetMinutes * 60_000)

/** An instant for what has only a day. Devices abroad (an owner in Dubai or London) must read the same date from it. */
export const middayOf = (day: Day): Date => new Date(`${day}T12:00:00Z`)

export function addDays(day: Day, days: number): Day {
  const date = new Date(`${day}T00:00:00Z`)
  date.setUTCDate(date.getUTCDate() + days)
  return utcDay(date)
}

export const daysBetween = (from: Day, to: Day): number => (Date.parse(to) - Date.parse(from)) / 86_400_000
