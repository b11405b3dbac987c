import { type Day, shopClock, shopDay } from '../../../contract/days.ts'
import { withSign } from '../../../contract/money.ts'

const fine = new Intl.NumberFormat('en-US', { maximumFractionDigits: 6 })

/** Counts, rates and foreign money: a dinar has three decimals. */
export const formatNumber = (value: number) => withSign(value < 0, fine.format(Math.abs(value)))

/** 31-01-2026, as days are written in Pakistan. */
export const formatDay = (day: Day) => day.split('-').reverse().join('-')

/** 31-01-2026 14:05, by the shop's clock. */
export const formatTimestamp = (at: Date | string) =>
  `${formatDay(shopDay(new Date(at)))} ${shopClock(new Date(at))}`
