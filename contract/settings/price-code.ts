import type { PriceCodePattern, ShopSettings } from './settings.ts'

/* Prices on a sticker that only the shop can read. No schemas here: screens load this file. */

/** Of a shop that has chosen none. Screens and server are built with the same one: ten different capitals. */
export const defaultCodeWord = 'BLACKHORSE'

/** Whole rupees in the shop's own pattern, else in its code word. */
export function encodePrice(
  rupees: number,
  { price_code, label_code_word }: Pick<ShopSettings, 'price_code' | 'label_code_word'>,
): string {
  return price_code
    ? encodeWithPattern(rupees, price_code)
    : encodeWithWord(rupees, label_code_word || defaultCodeWord)
}

/** 0 is the word's first letter, 9 its tenth. */
export const encodeWithWord = (rupees: number, word: string) => inSigns(Math.round(rupees), [...word])

export function encodeWithPattern(rupees: number, pattern: PriceCodePattern): string {
  const { digits, lakh, thousand, hundred, prefix, postfix, style } = pattern
  const amount = Math.round(rupees)
  const sizes = [
    { worth: 100_000, sign: lakh },
    { worth: 1000, sign: thousand },
    { worth: 100, sign: hundred },
  ].filter(({ worth, sign }) => sign && amount >= worth)
  const [largest] = sizes

  if (style === 'digits' || !largest) return prefix + inSigns(amount, digits) + postfix
  // 2,500 and 25,000 come out alike: who knows the phone knows which is meant.
  if (style === 'short')
    return prefix + inSigns(Number(String(amount).replace(/0+$/, '')), digits) + largest.sign + postfix

  let [code, rest] = ['', amount]
  for (const { worth, sign } of sizes) {
    if (rest >= worth) code += inSigns(Math.floor(rest / worth), digits) + sign
    rest %= worth
  }
  return prefix + code + (rest ? inSigns(rest, digits) : '') + postfix
}

const inSigns = (amount: number, signs: string[]) =>
  Array.from(String(amount), (digit) => signs[Number(digit)]).join('')
