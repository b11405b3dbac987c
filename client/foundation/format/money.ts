import type { CurrencySettings } from '../../../contract/users/users.ts'
import { type Amount, formatSigned } from './numbers.ts'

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

/** Formats an amount: Rs. 45,000, or -Rs. 1,200. */
export function formatMoney(amount: Amount): string {
  const number = Number(amount ?? '')
  if (amount == null || amount === '' || !Number.isFinite(number)) return withCurrency('0')
  const format = currency.decimals === 2 ? twoDecimalsFormat : upToTwoDecimalsFormat
  return `${number < 0 ? '-' : ''}${withCurrency(format.format(Math.abs(number)))}`
}

/** Formats an amount for reports, in whole rupees: Rs. 1,235, Rs. -1,235, or a dash if it is missing. */
export const formatReportMoney = (value: number | null | undefined) =>
  value == null ? '—' : withCurrency(formatSigned(value))
