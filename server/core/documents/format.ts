import { type Day, shopClock, shopDay } from '../../../contract/days.ts'
import { type Paisa, toRupees, withSign } from '../../../contract/money.ts'
import type { CurrencySettings } from '../../../contract/users/users.ts'

const exact = new Intl.NumberFormat('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 2 })
const short = new Intl.NumberFormat('en-US', { maximumFractionDigits: 2 })
const fine = new Intl.NumberFormat('en-US', { maximumFractionDigits: 6 })

/** 45,000, as the shop writes amounts: two decimals always, or only where there are paisa. */
export const amountText = (paisa: Paisa, { decimals }: Pick<CurrencySettings, 'decimals'>): string =>
  withSign(paisa < 0, (decimals === 2 || paisa % 100 ? exact : short).format(toRupees(Math.abs(paisa))))

/** Rs. 45,000. */
export function moneyText(paisa: Paisa, currency: CurrencySettings): string {
  const number = amountText(Math.abs(paisa), currency)
  const text = currency.position === 'after' ? `${number} ${currency.symbol}` : `${currency.symbol} ${number}`
  return withSign(paisa < 0, text)
}

/** Counts, rates and foreign money: a dinar has three decimals. */
export const numberText = (value: number) => withSign(value < 0, fine.format(Math.abs(value)))

/** 31-01-2026, as days are written in Pakistan. */
export const dayText = (day: Day) => day.split('-').reverse().join('-')

/** 31-01-2026 14:05, by the shop's clock. */
export const momentText = (at: Date | string) =>
  `${dayText(shopDay(new Date(at)))} ${shopClock(new Date(at))}`
