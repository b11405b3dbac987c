import type { Day } from '../../../contract/days.ts'
import { type Paisa, toRupees } from '../../../contract/money.ts'
import type { CurrencySettings } from '../../../contract/users/users.ts'

const exact = new Intl.NumberFormat('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 2 })
const short = new Intl.NumberFormat('en-US', { maximumFractionDigits: 2 })

/** Rs. 45,000, as the shop writes money: two decimals always, or only where there are paisa. */
export function moneyText(paisa: Paisa, { symbol, position, decimals }: CurrencySettings): string {
  const number = (decimals === 2 ? exact : short).format(Math.abs(toRupees(paisa)))
  const text = position === 'after' ? `${number} ${symbol}` : `${symbol} ${number}`
  return paisa < 0 ? `-${text}` : text
}

/** 31-01-2026, as days are written in Pakistan. */
export const dayText = (day: Day) => day.split('-').reverse().join('-')
