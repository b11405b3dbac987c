import type { DeviceCondition, PtaStatus } from '../../../contract/stock/values.ts'
import type { EntryKind, EntryMethod } from './message.ts'

/* Finds known words in a message, whatever else stands beside them. */

/** Creates the function that returns the first value whose pattern matches. */
const createDetector =
  <Value extends string>(patterns: Record<Value, RegExp>) =>
  (text: string) =>
    (Object.keys(patterns) as Value[]).find((value) => patterns[value].test(text))

const kindPatterns: Record<EntryKind, RegExp> = {
  lending: /len\s*-?\s*den|lending|qarz|قرض|لین\s*دین/i,
  // "Kharidar" (buyer) is a word of sales.
  purchase: /purchased?|bought|\bbuy\b|khare?ed(?!ar)[ae]?|kharida(?!r)|خرید(?!ار)ا?/i,
  sale: /\b(sale|sold|sell)\b|bech[ai]|farokht|فروخت/i,
  received: /(payment\s*)?(received|recieved|w[au]sool|mile\b|aaye|وصول)/i,
  // These words must come first: "Ali paid 5,000" and "Paid by Ali" mean that the shop has received the money.
  paid: /payment\s*paid(?! by\b)|^\P{L}*(paid\b(?! by\b)|adaigi|ada\s*kiy[ae]|gave\b|ادا)/iu,
}
export const detectEntryKind = createDetector(kindPatterns)

/** Whether a text says nothing but the kind of an entry. "Sold, paise kal" (money tomorrow) says more. */
export function isHeading(text: string): boolean {
  const kind = detectEntryKind(text)
  return kind !== undefined && !/[\p{L}\d]/u.test(text.replace(kindPatterns[kind], ''))
}

const paymentPatterns: Record<EntryMethod | 'udhaar', RegExp> = {
  udhaar: /\budh?aa?r|credit|\bba[kq]i\b|ادھار|باقی/i,
  cheque: /cheque|check\b|چیک/i,
  online: /online|bank|jazz|easy\s*paisa|ibft|transfer|raast|sadapay|nayapay|آن\s*لائن|بینک/i,
  cash: /cash|naqa?d|نقد/i,
}
export const detectPaymentWord = createDetector(paymentPatterns)

const { udhaar: udhaarPattern, ...methodPatterns } = paymentPatterns
const harmlessPatterns = [
  ...Object.values(methodPatterns),
  /\b(only|sirf|total|full|final|by|in|hand|se|abhi|diye|advance|received|wasool)\b/,
]
const harmlessWords = new RegExp(harmlessPatterns.map(({ source }) => source).join('|'), 'gi')

/** Whether words beside an amount may change its meaning: "agle hafte" (next week), "baqi" (still to be paid), "cash + online". */
export const hasUnclearWords = (words: string) => /[\p{L}\d+/&]/u.test(words.replace(harmlessWords, ''))
export const removeUdhaarWords = (text: string) => text.replace(udhaarPattern, '')

/** Whether a text may speak of a debt or a further payment: "Ali udhaar", "qist pe" (by installments), "kal dega" (pays tomorrow). */
export const mentionsDebt = (text: string) =>
  udhaarPattern.test(text) ||
  /\b(paise|diye|later|tomorrow|[qk]ist|instal|agl[ei]|de(ga|gi|nge))|قسط/i.test(text)

/** Matches words about money or a later time: "pending", "kal de jaye ga" (will pay tomorrow). */
const paymentOrTimePattern =
  /\b(pay(ment)?|paid|pending|pa?[ie]s[ae]y?|raqam|kal|parso|baad|tak|shaam|subah|hafte|mahine|month(ly)?|\w+day)\b|پیس|رقم|کل|بعد|شام/i

/**
 * Whether a note may change what was paid: "kal de jaye ga" (will pay tomorrow) or "500 maaf" (waived), but not "charger bhi diya"
 * (gave the charger, too).
 */
export const mayChangePayment = (note: string) =>
  /\d|discount|riayat|maaf|\bchh?or|رعایت|معاف/i.test(note) ||
  paymentOrTimePattern.test(note) ||
  Boolean(detectPaymentWord(note)) ||
  mentionsDebt(note)

export const detectCondition = createDetector<DeviceCondition>({
  open_box: /open\s*box/i,
  patched: /patch/i,
  // "Like new", "new jaisa" (like new), "new battery" and "box pack nahi" (no box) mean a used phone.
  used: /\b(used?|purana|second|like|as|almost|jaisa|condition|batt\w*|panel|lcd|pack na?hi)\b/i,
  box_pack: /box\s*pack|sealed|new\b|naya/i,
})

export const detectPtaStatus = createDetector<Exclude<PtaStatus, 'unknown'>>({
  // "PTA no open no repair" means an approved phone that nobody has opened or repaired, "PTA non-active" one that is new.
  non_pta:
    /\b(n[./-]?pta|(no[nt]?|un|without|bina|b[ae]gh?air)\s*-?\s*(pta|approved))|(^|pta( tax)?)[\s:(-]*((no[nt]?(?![ -][a-z])|not (done|paid)|pending|block(ed)?)\b|(approved?\s*)?(na?h?in?\b|نہیں|❌))/i,
  jv: /\bjv\b/i,
  cpid: /cp\s*-?\s*id/i,
  pta_approved: /pta|approved/i,
})

/** "8/128" gives RAM and storage, "128 GB" only the storage. "10/10" is a grade for the phone's looks. */
export function readRamStorage(text: string): { ram?: number; storage?: string } {
  const [, ram, storage] = /\b(\d{1,2})\s*\/\s*(16|32|64|128|256|512|1024)\b/.exec(text) ?? []
  if (ram) return { ram: Number(ram), storage: `${storage}GB` }
  const [, size, unit] = /(\d{2,4})\s*([GT]B)\b/i.exec(text) ?? []
  return size ? { storage: size + unit!.toUpperCase() } : {}
}

/** Finds the first Pakistani mobile number. */
export function findMobileNumber(text: string): string | undefined {
  const [, digits] = /(?:^|\D)(?:0092|92|0)?(3\d{9})(?!\d)/.exec(text.replace(/[\s-]/g, '')) ?? []
  return digits && `0${digits}`
}
