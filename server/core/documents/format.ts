import { type Day, shopDay, shopTimeOfDay } from '../../../contract/days.ts'
import { withSign } from '../../../contract/money.ts'

const numberFormat = new Intl.NumberFormat('en-US', { maximumFractionDigits: 6 })

/** Formats counts, exchange rates and foreign currencies, with up to six decimals. */
export const formatNumber = (value: number) => withSign(value < 0, numberFormat.format(Math.abs(value)))

/** Formats a day as in Pakistan: 31-01-2026. */
export const formatDay = (day: Day) => day.split('-').reverse().join('-')

/** Formats a timestamp in the shop's time: 31-01-2026 14:05. */
export const formatTimestamp = (at: Date | string) =>
  `${formatDay(shopDay(new Date(at)))} ${shopTimeOfDay(new Date(at))}`
