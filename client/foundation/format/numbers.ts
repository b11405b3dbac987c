import { withSign } from '../../../contract/money.ts'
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

/** Formats a number with its sign and decimals: − 1,235.5. */
export const formatNumber = (value: Amount) =>
  withSign(toNumber(value) < 0, decimalsFormat.format(Math.abs(toNumber(value))))

/** Converts rupees to lakhs: 1,250,000 becomes 12.5. Rounds to a tenth of a lakh, which is 10,000 rupees. */
export const lakhs = (rupees: number) => oneDecimalFormat.format(Math.floor(rupees / 10_000 + 0.5) / 10)
