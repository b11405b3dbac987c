import { foldDigits } from '../../../contract/search.ts'
import { findAmount } from '../../../contract/typed/amounts.ts'
import { findImeis } from '../../../contract/typed/imeis.ts'

/* What single words and numbers of a message mean, in English, Roman Urdu and Urdu. */

/** The first test that fits decides, so their order matters: "non PTA" holds "PTA". */
const firstOf =
  <Word extends string>(tests: Record<Word, RegExp>) =>
  (text: string) =>
    (Object.keys(tests) as Word[]).find((word) => tests[word].test(text.toLowerCase()))

const findKind = firstOf({
  lending: /len\s*-?\s*den|lending|qarz|قرض|لین\s*دین/,
  purchase: /purchase|bought|\bbuy\b|khare?ed|kharida|خرید/,
  sale: /\b(sale|sold|sell)\b|becha|bechi|farokht|فروخت/,
  received: /received|recieved|wusool|wasool|mile\b|aaye|وصول/,
  paid: /\bpaid\b|payment\s*paid|adaigi|ada\s*kiy|\bgave\b|ادا/,
})
export const detectEntryKind = (text: string) => findKind(text) ?? null

export const detectPaymentWord = firstOf({
  udhaar: /udh?aa?r|credit|ادھار/,
  cheque: /cheque|check|چیک/,
  online: /online|bank|jazz|easy\s*paisa|ibft|transfer|raast|sadapay|nayapay|آن\s*لائن|بینک/,
  cash: /cash|naqa?d|نقد/,
})

export const detectCondition = firstOf({
  open_box: /open\s*box/,
  box_pack: /box\s*pack|sealed|new\b|naya/,
  patched: /patch/,
  used: /used|use\b|purana|second/,
})

export const detectPtaStatus = firstOf({
  non_pta: /non\s*-?\s*pta|not\s*pta/,
  jv: /\bjv\b/,
  cpid: /cp\s*-?\s*id/,
  pta_approved: /pta/,
})

const fits = (test: RegExp) => (text: string) => test.test(text.toLowerCase())

/** In whole rupees, and whether something beside it could not be understood: "45 hzr" is no 45, and "50,000 Meezan" may be one. */
export function readMoney(text: string): { amount?: number; isUnclear: boolean } {
  const { amount, rest = text } = findAmount(text) ?? {}
  const isUnclear = rest.split(/[^\p{L}\p{N}%$]+/u).some((word) => word && !isSaidOfMoney(word))
  return amount === undefined || (isUnclear && amount < 1_000)
    ? { isUnclear: true }
    : { amount: Math.round(amount), isUnclear }
}

/** What stands where nothing is to be written: "nil", "-", "kuch nahi". */
export const saysNothing = fits(
  /^[\s.–—_/-]*(nil|none|no|((kuch|koi) )?nahi?n?|na|n\/a|zero|0|x|nothing|((کچھ|کوئی) )?نہیں)?[\s.–—_/-]*$/,
)
export const saysAll = fits(/\b(full|all|sab|saa?r[aie]|p(oo|u)r[aie]|yes|haa?n)\b|پور[اےی]|سار[اےی]|ہاں/)
export const saysDone = fits(/\b(done|clear|complete|mukamm?al)\b|مکمل/)
export const saysNo = fits(/\b(no|not|na|nahi?n?)\b|نہیں/)

/** Somewhere in the words: not all of it was paid. */
export const saysUdhaar = fits(
  /udh?aa?r|credit|ادھار|\b(ba[qk]i|baqaya|remaining|balance|advance|de(ga|gi|nge)|day?ga)\b|\b(pa[iy]s[ae]|payment)\b.*\b(baad|kal|later)\b|باقی|بقایا|دے گا/,
)
const besideMoney = new Set(
  `only sirf bas total final fixed abhi ab aaj kal baad agle hafte mein me ne se ka ki ke hai hain ho gaya gaye diya diye di liya
  liye li aaye mile rest and aur or paid received advance easy paisa paise baqi wala میں نے سے ہے ہیں دیا دیے لیا لیے اور کل صرف`.split(
    /\s+/,
  ),
)
const isSaidOfMoney = (word: string) =>
  besideMoney.has(word) ||
  [detectPaymentWord, saysAll, saysDone, saysNo, saysUdhaar].some((says) => says(word))

/** A sum of money, not the digits of a model, a date or a phone number. */
export const saysAmount = (text: string) =>
  fits(/\d[\d,]{3}|\d\s*(k\b|haz|lakh|lac|cr|kar|ہزار|لاکھ|کروڑ)/)(
    withoutImeis(foldDigits(text))
      .replace(mobileNumber, ',')
      .replace(/\d+[/.-]\d+[/.-]\d+/g, ','),
  )

/** In a len-den. "Ali ke liye" is for Ali. */
export const saysTook = (text: string) =>
  fits(/liya|liye|\blia\b|took|taken|لیا|لیے/)(text.replace(/\b(ke|kay)\s+liye|کے لیے/gi, ''))

const withoutImeis = (text: string) =>
  findImeis(text).reduce((rest, imei) => rest.replace(new RegExp([...imei].join('[\\s-]*')), ','), text)

const mobileNumber = /(?:^|\D)(?:(?:00)?92[\s-]*)?0?[\s-]*(3\d\d(?:[\s-]*\d){7})(?!\d)/

/** As 03001234567, however it was written. Of several the first. */
export function findMobileNumber(text: string): string | undefined {
  // The end of an IMEI looks like a number once in ten times, and so does that of a mistyped one.
  const number = withoutImeis(text).match(mobileNumber)?.[1]
  return number && `0${number.replace(/\D/g, '')}`
}

/** From "8/128" both, from "128 GB" the storage. */
export function readRamStorage(text: string): { ram?: number; storage?: string } {
  const both = text.match(/\b(\d{1,2})\s*\/\s*(\d{2,4})\b/)
  if (both) return { ram: Number(both[1]), storage: `${both[2]}GB` }
  const [, size, unit] = text.toUpperCase().match(/(\d{2,4})\s*(GB|TB)\b/) ?? []
  return size ? { storage: size + unit } : {}
}

/** Only letters and digits count: "Phone No." is "phoneno". */
export const normaliseKey = (text: string) => text.toLowerCase().replace(/[^a-z0-9\u0600-\u06ff]/g, '')
