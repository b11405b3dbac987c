import type { PriceCodePattern, ShopSettings } from './settings.ts'

/*
 * Encodes prices on stickers so that only the shop can read them. Don't import schemas here, so that screens don't have to load
 * the schema library.
 */

/** The code word of a shop that hasn't chosen one: ten different capital letters. */
export const defaultCodeWord = 'BLACKHORSE'

/** Encodes whole rupees with the shop's own symbols, or else with its code word. */
export function encodePrice(
  rupees: number,
  { price_code, label_code_word }: Pick<ShopSettings, 'price_code' | 'label_code_word'>,
): string {
  return price_code
    ? encodeWithPattern(rupees, price_code)
    : encodeWithWord(rupees, label_code_word || defaultCodeWord)
}

/** Encodes a price with the letters of a word. The first letter stands for 0, the tenth for 9. */
export const encodeWithWord = (rupees: number, word: string) => encodeDigits(Math.round(rupees), [...word])

export function encodeWithPattern(rupees: number, pattern: PriceCodePattern): string {
  const { digits, lakh, thousand, hundred, prefix, postfix, style } = pattern
  const amount = Math.round(rupees)
  const magnitudes = [
    { value: 100_000, symbol: lakh },
    { value: 1000, symbol: thousand },
    { value: 100, symbol: hundred },
  ].filter(({ value, symbol }) => symbol && amount >= value)
  const [largest] = magnitudes

  if (style === 'digits' || !largest) return prefix + encodeDigits(amount, digits) + postfix
  // Drop the zeros at the end. 2,500 and 25,000 then look the same, but the salesman knows which one the phone costs.
  if (style === 'short')
    return prefix + encodeDigits(Number(String(amount).replace(/0+$/, '')), digits) + largest.symbol + postfix

  let [code, remainingAmount] = ['', amount]
  for (const { value, symbol } of magnitudes) {
    if (remainingAmount >= value) code += encodeDigits(Math.floor(remainingAmount / value), digits) + symbol
    remainingAmount %= value
  }
  return prefix + code + (remainingAmount ? encodeDigits(remainingAmount, digits) : '') + postfix
}

const encodeDigits = (amount: number, symbols: string[]) =>
  Array.from(String(amount), (digit) => symbols[Number(digit)]).join('')
