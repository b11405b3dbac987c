import { luhnValid } from '../../../contract/stock/values.ts'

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

/** The first number, in whole rupees: Rs. 45,000/-, 1.5 lakh, 25k. */
export function parseAmount(text: string): number | undefined {
  const [, digits, unit] =
    text
      .toLowerCase()
      .replace(/rs\.?|pkr|\/-|rupees?|rupay/g, ' ')
      .match(/(\d[\d,]*(?:\.\d+)?)\s*(lakh|lac|l\b|k\b|hazaa?r|thousand)?/) ?? []
  const zeros = !unit ? 0 : unit.startsWith('l') ? 5 : 3
  // Shifted, not multiplied: 1.0005 × 1000 is a hair below its half.
  const amount = Math.round(Number(`${digits?.replaceAll(',', '')}e${zeros}`))
  return Number.isFinite(amount) ? amount : undefined
}

const joinDigits = (text: string) => text.replace(/(\d)[\s-]+(?=\d)/g, '$1')

/** Also those written in groups. Some boxes print one or two digits more. */
export const findImeisInText = (text: string) =>
  (joinDigits(text).match(/\d{15,17}/g) ?? []).map((digits) => digits.slice(0, 15)).filter(luhnValid)

/** As 03001234567, however it was written. */
export function findMobileNumber(text: string): string | undefined {
  // The end of an IMEI looks like a number once in ten times, and so does that of a mistyped one.
  const withoutImeis = findImeisInText(text).reduce((rest, imei) => rest.replace(imei, ','), joinDigits(text))
  const run = withoutImeis.match(/\d+/g)?.find((digits) => digits.length < 15 && /3\d{9}$/.test(digits))
  return run && `0${run.slice(-10)}`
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
