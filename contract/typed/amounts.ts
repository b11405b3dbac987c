import { foldDigits } from '../search.ts'

/*
 * Amounts as people write them, in fields, messages and sheets: 25k, Rs. 1,50,000/-, 1 lakh 50 hazar. What may mean either of
 * two is not read: "25.000" is no 25.
 */

/** The words after a number, by the zeros that they stand for. */
const units: [zeros: number, words: string][] = [
  [3, 'k|haz+a+r|hajar|thousand|[ہه]زار'],
  [5, 'l|la+kh?s?|lacs?|لا[کك]ھ'],
  [7, 'cr|crores?|karore?|[کك]روڑ'],
]
const unit = units.map(([, words]) => words).join('|')
const currency = 'rs|pkr|rupees?|rupa[yi]|rupiya|₨|روپ[ےہ]|روپیہ'
const number = String.raw`(?:\d[\d.,]*(?: \d{3}(?!\d))*|\.\d+)`
const ends = String.raw`(?![\p{L}\d])`
// "25000rs" in one word.
const part = String.raw`${number}(?: ?(?:${unit})\.?)?(?:${ends}|(?=(?:${currency})${ends}))`
/** For a pattern that looks for amounts among other things, in small letters. */
export const amountPattern = String.raw`(?:(?:${currency})\.? ?)?(${part}(?: (?:and |aur |اور )?${part})*)(?: ?(?:${currency})${ends}\.?)?(?: ?/[-=])?`
const whole = new RegExp(String.raw`(^|[^\p{L}\d.,])${amountPattern}`, 'gu')
/** A half more, a quarter more, a quarter less: "sarhe 5 hazar" is 5,500. */
const parted = 'sa+[rd]h[aeiy]+|sawa|pa?[ou]n[ae]y?|ساڑھے|سوا|پون[ےا]'
/** "Do lakh 50 hazar" is more than 50,000. */
const holdsMore = new RegExp(String.raw`\d|(^|\P{L})(${unit}|${parted})${ends}`, 'u')
const parts = new RegExp(`(${number})(?: ?(${unit})${ends})?`, 'gu')

/** The one amount that a text holds, and the words around it. Nothing where it holds several, or none that is sure. */
export function findAmount(text: string, decimals = 2): { amount: number; rest: string } | undefined {
  const line = foldDigits(text.toLowerCase())
    .replace(/\p{Cf}/gu, '')
    .replace(/\s+/g, ' ')
    .replaceAll('٫', '.')
    .replace(/[٬،]/g, ',')
  const [found, another] = line.matchAll(whole)
  if (!found || another) return
  const [all, before, written] = found
  const rest = line.replace(all, `${before} `).trim()
  const amount = holdsMore.test(rest) ? undefined : sumOfParts(written!, decimals)
  return amount === undefined ? undefined : { amount, rest }
}

/** The amount that a text is, and nothing beside it. Without decimals it is a count: 1.5 is none, and no 15 either. */
export function parseAmount(text: string, decimals = 2): number | undefined {
  const found = findAmount(text, decimals)
  return found?.rest === '' ? found.amount : undefined
}

/** 1 lakh 50 hazar: each part is smaller than the unit before it. */
function sumOfParts(text: string, decimals: number): number | undefined {
  let sum = 0
  let room = Number.POSITIVE_INFINITY
  for (const [, written, word = ''] of text.matchAll(parts)) {
    const zeros = units.find(([, words]) => new RegExp(`^(?:${words})$`).test(word))?.[0] ?? 0
    const digits = bareNumber(written!)
    const [, fraction = ''] = digits?.split('.') ?? []
    // Shifted, not multiplied: 1.0005 × 1000 is a hair below its half.
    const value = Number(`${digits}e${zeros}`)
    // "1 lakh 50" is 150,000 to some and 100,050 to others.
    const isUnclear = !zeros && (fraction.length > decimals || (sum > 0 && value < 100))
    if (Number.isNaN(value) || value >= room || isUnclear) return
    sum += value
    room = zeros && 10 ** zeros
  }
  return Number(sum.toFixed(decimals)) === sum ? sum : undefined
}

/** Its digits and their point. A comma stands after thousands or lakhs; before two last digits, as in 149,50, it is the point. */
function bareNumber(written: string): string | undefined {
  const text = written.replaceAll(' ', ',').replace(/[.,]$/, '')
  const isGrouped = /^(\d{1,3}(,\d{3})+|\d\d?(,\d\d)+,\d{3})(\.\d+)?$/.test(text)
  const bare = isGrouped ? text.replaceAll(',', '') : text.replace(/^(\d+),(\d\d)$/, '$1.$2')
  return /^\d*(\.\d+)?$/.test(bare) ? bare : undefined
}
