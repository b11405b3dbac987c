import { foldDigits } from '../../../contract/search.ts'

export { foldDigits }

export const digitsOnly = (text: string) => foldDigits(text).replace(/[^0-9]/g, '')

/** A number, a decimal text from the server, or nothing. */
export type Amount = number | string | null | undefined

export const toNumber = (value: Amount) => {
  const number = Number(value ?? 0)
  return Number.isFinite(number) ? number : 0
}

const wholeFormat = new Intl.NumberFormat('en-US', { maximumFractionDigits: 0 })
const decimalsFormat = new Intl.NumberFormat('en-US', { maximumFractionDigits: 2 })
const oneDecimalFormat = new Intl.NumberFormat('en-US', { maximumFractionDigits: 1 })

/** Formats a whole number without its sign: 1,235. */
export const formatWhole = (value: Amount) => wholeFormat.format(Math.abs(toNumber(value)))

/** Whether an amount is negative after rounding: −0.4 becomes 0, which has no sign. */
export const isNegativeAfterRounding = (value: number) => value <= -0.5

const formatWholeWith = (minus: string) => (value: Amount) =>
  `${isNegativeAfterRounding(toNumber(value)) ? minus : ''}${formatWhole(value)}`

/** Formats a whole number with its sign: -1,235. */
export const formatSigned = formatWholeWith('-')

/** Formats a whole number, with a real minus and a space if it is negative: − 1,235. */
export const formatWithMinus = formatWholeWith('− ')

/** Formats a whole number for reports: 1,235, -1,235, or a dash if it is missing. */
export const formatReportNumber = (value: number | null | undefined) =>
  value == null ? '—' : formatSigned(value)

/** Formats a number with its sign and decimals: -1,235.5. */
export const formatNumber = (value: Amount) => decimalsFormat.format(toNumber(value))

/** Converts rupees to lakhs: 1,250,000 becomes 12.5. Rounds to a tenth of a lakh, which is 10,000 rupees. */
export const lakhs = (rupees: number) => oneDecimalFormat.format(Math.floor(rupees / 10_000 + 0.5) / 10)
