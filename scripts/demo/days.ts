import { addDays, type Day } from '../../contract/days.ts'
import type { Staff } from './staff.ts'

/**
 * A part of the shop's life, such as its expenses. It is prepared before the first day, and returns a function that plans each
 * day.
 */
export type DemoPart = (staff: Staff) => Promise<(day: ShopDay) => void>

export interface ShopDay {
  /** The number of this day, from 0. Sundays have none, because the shop is closed. */
  number: number
  date: Day
  weekday: (typeof weekdays)[number]
  /** From 1 to 12. */
  month: number
  /** The day isn't over yet. */
  isToday: boolean
  /** Whether a monthly event happens today: on its date, or on the next day on which the shop is open. */
  coversDayOfMonth(dayOfMonth: number): boolean
  /** True on the day with the number `first`, and again after each `interval` of open days. */
  matchesInterval(first: number, interval: number): boolean
  /** Plans something for an hour of this day. 14.5 is half past two. */
  planAt(hour: number, action: () => Promise<unknown>): void
}

const weekdays = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'] as const
const weekdayOf = (date: Day) => weekdays[new Date(date).getUTCDay()]!

/** The timestamp of an hour on the shop's clock. */
export const timestampAtHour = (date: Day, hour: number) =>
  new Date(Date.parse(`${date}T00:00:00+05:00`) + hour * 3_600_000)

/**
 * Returns the days from `first` until today, without Sundays. Today is included even if it is a Sunday, so that the demo always
 * shows today's trade.
 */
export function* listOpenDays(first: Day, now: Date, today: Day) {
  let number = 0
  for (let date = first; date <= today; date = addDays(date, 1)) {
    const weekday = weekdayOf(date)
    const isToday = date === today
    if (weekday === 'Sun' && !isToday) continue
    const datesSinceLastOpenDay = weekday === 'Mon' && number > 0 ? [addDays(date, -1), date] : [date]
    const plans: { moment: Date; action: () => Promise<unknown> }[] = []
    const dayStart = timestampAtHour(date, 0).getTime()
    // Fit all of today's events into the time that has passed already, so that today's trade is complete at any hour.
    const hourMs = isToday ? (now.getTime() - dayStart) / 24 : 3_600_000
    const day: ShopDay = {
      number,
      date,
      weekday,
      month: Number(date.slice(5, 7)),
      isToday,
      coversDayOfMonth: (dayOfMonth) =>
        datesSinceLastOpenDay.some((passedDate) => Number(passedDate.slice(8)) === dayOfMonth),
      matchesInterval: (firstNumber, interval) => number % interval === firstNumber,
      planAt: (hour, action) => void plans.push({ moment: new Date(dayStart + hour * hourMs), action }),
    }
    yield { day, plans }
    number++
  }
}
