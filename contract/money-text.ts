import { type Paisa, toRupees, withSign } from './money.ts'
import type { CurrencySettings } from './users/users.ts'

const exactFormat = new Intl.NumberFormat('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 2 })
const shortFormat = new Intl.NumberFormat('en-US', { maximumFractionDigits: 2 })

/**
 * Formats an amount as the shop's papers write it: 45,000. The shop's settings decide whether two decimals are always shown, or
 * only if there are paisa.
 */
export const formatAmount = (paisa: Paisa, { decimals }: Pick<CurrencySettings, 'decimals'>): string =>
  withSign(
    paisa < 0,
    (decimals === 2 || paisa % 100 ? exactFormat : shortFormat).format(toRupees(Math.abs(paisa))),
  )

/** Formats an amount with its currency: Rs. 45,000. */
export function formatMoney(paisa: Paisa, currency: CurrencySettings): string {
  const number = formatAmount(Math.abs(paisa), currency)
  const text = currency.position === 'after' ? `${number} ${currency.symbol}` : `${currency.symbol} ${number}`
  return withSign(paisa < 0, text)
}
