import { foldDigits } from '../search.ts'

/*
 * Parses amounts as people write them: 25k, Rs. 1,50,000/-, 1 lakh 50 hazar. Ambiguous amounts are refused: "25.000" can mean 25
 * or 25,000.
 */

/** The words after a number, with the number of zeros that they stand for. */
const multipliers: [zeros: number, words: string][] = [
  [3, 'k|haz+a+r|hajar|thousand|[ہه]زار'],
  [5, 'l|la+kh?s?|lacs?|لا[کك]ھ'],
  [7, 'cr|crores?|karore?|[کك]روڑ'],
]
const multiplierPattern = multipliers.map(([, words]) => words).join('|')
const currencyPattern = 'rs|pkr|rupees?|rupa[yi]|rupiya|₨|روپ[ےہ]|روپیہ'
const numberPattern = String.raw`(?:\d[\d.,]*(?: \d{3}(?!\d))*|\.\d+)`
const wordEndPattern = String.raw`(?![\p{L}\d])`
// The currency can follow without a blank: "25000rs".
const partPattern = String.raw`${numberPattern}(?: ?(?:${multiplierPattern})\.?)?(?:${wordEndPattern}|(?=(?:${currencyPattern})${wordEndPattern}))`
const amountPattern = String.raw`(?:(?:${currencyPattern})\.? ?)?(${partPattern}(?: (?:and |aur |اور )?${partPattern})*)(?: ?(?:${currencyPattern})${wordEndPattern}\.?)?(?: ?/[-=])?`
const amountInTextPattern = new RegExp(String.raw`(^|[^\p{L}\d.,])${amountPattern}`, 'gu')
/** Urdu words for a half more, a quarter more and a quarter less: "sarhe 5 hazar" is 5,500. */
const fractionWords = 'sa+[rd]h[aeiy]+|sawa|pa?[ou]n[ae]y?|ساڑھے|سوا|پون[ےا]'
/** Finds a number that `amountPattern` has missed. In "do lakh 50 hazar" (250,000), that pattern matches only "50 hazar". */
const missedNumberPattern = new RegExp(
  String.raw`\d|(^|\P{L})(${multiplierPattern}|${fractionWords})${wordEndPattern}`,
  'u',
)
const amountPartPattern = new RegExp(`(${numberPattern})(?: ?(${multiplierPattern})${wordEndPattern})?`, 'gu')

/**
 * Finds the only amount in a text. `remainingText`: the other words. Returns undefined if the text has several amounts, or an
 * ambiguous one.
 */
export function findAmount(
  text: string,
  decimals = 2,
): { amount: number; remainingText: string } | undefined {
  const normalizedText = foldDigits(text.toLowerCase())
    .replace(/\p{Cf}/gu, '')
    .replace(/\s+/g, ' ')
    .replaceAll('٫', '.')
    .replace(/[٬،]/g, ',')
  const [match, secondMatch] = normalizedText.matchAll(amountInTextPattern)
  if (!match || secondMatch) return
  const [matchedText, textBefore, amountText] = match
  const remainingText = normalizedText.replace(matchedText, `${textBefore} `).trim()
  const amount = missedNumberPattern.test(remainingText) ? undefined : sumAmountParts(amountText!, decimals)
  return amount === undefined ? undefined : { amount, remainingText }
}

/** Parses a text that contains nothing but an amount. With `decimals` 0, "1.5" is refused. */
export function parseAmount(text: string, decimals = 2): number | undefined {
  const match = findAmount(text, decimals)
  return match?.remainingText === '' ? match.amount : undefined
}

/** Adds the parts of amounts such as "1 lakh 50 hazar". */
function sumAmountParts(text: string, decimals: number): number | undefined {
  let sum = 0
  let upperLimit = Number.POSITIVE_INFINITY
  for (const [, numberText, multiplierWord = ''] of text.matchAll(amountPartPattern)) {
    const zeros = multipliers.find(([, words]) => new RegExp(`^(?:${words})$`).test(multiplierWord))?.[0] ?? 0
    const digits = normalizeNumber(numberText!)
    const [, fraction = ''] = digits?.split('.') ?? []
    // Shift the decimal point instead of multiplying: 1.0005 × 1000 would be slightly too small.
    const value = Number(`${digits}e${zeros}`)
    // Refuse "1 lakh 50": some people mean 150,000, others 100,050.
    const isUnclear = !zeros && (fraction.length > decimals || (sum > 0 && value < 100))
    // After a word such as "hazar" (thousand), only a smaller amount can follow: "50 hazar 1 lakh" is refused.
    if (Number.isNaN(value) || value >= upperLimit || isUnclear) return
    sum += value
    upperLimit = zeros && 10 ** zeros
  }
  return Number(sum.toFixed(decimals)) === sum ? sum : undefined
}

/** Removes the commas between thousands or lakhs. Before two final digits, a comma is a decimal point: 149,50. */
function normalizeNumber(numberText: string): string | undefined {
  const text = numberText.replaceAll(' ', ',').replace(/[.,]$/, '')
  const isGrouped = /^(\d{1,3}(,\d{3})+|\d\d?(,\d\d)+,\d{3})(\.\d+)?$/.test(text)
  const normalizedNumber = isGrouped ? text.replaceAll(',', '') : text.replace(/^(\d+),(\d\d)$/, '$1.$2')
  return /^\d*(\.\d+)?$/.test(normalizedNumber) ? normalizedNumber : undefined
}
