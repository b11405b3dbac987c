import { addDays, type Day } from '../../contract/days.ts'
import type { Staff } from './staff.ts'

/**
 * A part of the shop's life, such as its expenses. It gets ready before the doors open for the first time, then plans
 * what each day brings.
 */
export type Subject = (staff: Staff) => Promise<(day: ShopDay) => void>

export interface ShopDay {
  /** 0 on the first day. Those on which the shop is closed don't count, or what a Sunday should bring would never come. */
  number: number
  date: Day
  weekday: (typeof weekdays)[number]
  /** 1 to 12 */
  month: number
  /** It is not over yet. */
  isToday: boolean
  /** Whether what is done once a month is done now: on that date, or on the next day that the shop is open. */
  isDue(dayOfMonth: number): boolean
  /** The same for what comes round every so many days, beginning with the day of number `first`. */
  isRound(first: number, every: number): boolean
  /** Plans something for an hour of this day: 14.5 is half past two. */
  at(hour: number, what: () => Promise<unknown>): void
}

const weekdays = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'] as const
const weekdayOf = (date: Day) => weekdays[new Date(date).getUTCDay()]!

/** An hour by the shop's clock. */
export const momentOf = (date: Day, hour: number) =>
  new Date(Date.parse(`${date}T00:00:00+05:00`) + hour * 3_600_000)

/** The days from then until now. Hall Road is closed on Sundays; only today the demo shop is always open. */
export function* openDays(first: Day, now: Date, today: Day) {
  let number = 0
  for (let date = first; date <= today; date = addDays(date, 1)) {
    const weekday = weekdayOf(date)
    const isToday = date === today
    if (weekday === 'Sun' && !isToday) continue
    const numbersSinceLast = weekday === 'Mon' && number > 0 ? [number - 1, number] : [number]
    const datesSinceLast = numbersSinceLast.map((one) => addDays(first, one))
    const plans: { moment: Date; what: () => Promise<unknown> }[] = []
    const begin = momentOf(date, 0).getTime()
    // However early it is, today has already brought what it brings.
    const hours = isToday ? (now.getTime() - begin) / 24 : 3_600_000
    const day: ShopDay = {
      number,
      date,
      weekday,
      month: Number(date.slice(5, 7)),
      isToday,
      isDue: (dayOfMonth) => datesSinceLast.some((passed) => Number(passed.slice(8)) === dayOfMonth),
      isRound: (start, every) => numbersSinceLast.some((one) => one % every === start),
      at: (hour, what) => void plans.push({ moment: new Date(begin + hour * hours), what }),
    }
    yield { day, plans }
    number++
  }
}
