import { withSign } from '../../../contract/money.ts'
import type { CurrencySettings } from '../../../contract/users/users.ts'
import { type Amount, formatWhole } from './numbers.ts'

let currency: CurrencySettings = { symbol: 'Rs.', position: 'before', decimals: 0 }

/** From now on, all screens show amounts with these settings. */
export function setCurrencySettings(settings?: Partial<CurrencySettings> | null) {
  currency = {
    symbol: settings?.symbol || 'Rs.',
    position: settings?.position === 'after' ? 'after' : 'before',
    decimals: settings?.decimals === 2 ? 2 : 0,
  }
}

export const currencySymbol = () => currency.symbol

/** Adds the currency symbol to a formatted number. */
export const withCurrency = (text: string) =>
  currency.position === 'after' ? `${text} ${currency.symbol}` : `${currency.symbol} ${text}`

const twoDecimalsFormat = new Intl.NumberFormat('en-US', {
  minimumFractionDigits: 2,
  maximumFractionDigits: 2,
})
const upToTwoDecimalsFormat = new Intl.NumberFormat('en-US', { maximumFractionDigits: 2 })

/** Formats an amount: Rs. 45,000, or − Rs. 1,200. */
export function formatMoney(amount: Amount): string {
  const number = Number(amount ?? '')
  if (amount == null || amount === '' || !Number.isFinite(number)) return withCurrency('0')
  const text = withCurrency(
    (currency.decimals === 2 ? twoDecimalsFormat : upToTwoDecimalsFormat).format(Math.abs(number)),
  )
  return withSign(number < 0, text)
}

/** Whether an amount is negative after rounding: −0.4 becomes 0, which has no sign. */
export const isNegativeAfterRounding = (value: number) => value <= -0.5

/** Formats a whole number for reports: 1,235, − 1,235, or a dash if it is missing. */
export const formatReportNumber = (value: number | null | undefined) =>
  value == null ? '—' : withSign(isNegativeAfterRounding(value), formatWhole(value))

/** Formats an amount for a report, in whole rupees with the currency: Rs. 1,235, − Rs. 1,235. */
export const formatReportMoney = (value: number | null | undefined) =>
  value == null ? '—' : withSign(isNegativeAfterRounding(value), withCurrency(formatWhole(value)))
