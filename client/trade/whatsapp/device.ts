import type { DeviceCondition, PtaStatus } from '../../../contract/stock/values.ts'
import { nahi, readerOf } from './words.ts'

/* What a message says of the phone itself: its condition, PTA status and memory. */

const parts = 'battery|panel|body|glass|lcd|screen|display|housing|casing|back|charger|cable|cover|adapter'
const meaningsOf = readerOf({
  nonPta: 'n(?:on?|ot)?[ .-]*pta|(?:without|bina|ba?gh?ai?r|نان|بغیر) pta|pta k[ey]* (?:bina|ba?gh?ai?r)',
  pta: 'pta',
  jv: 'jv|جے وی',
  cpid: 'cp ?-?id',
  openBox: 'open ?box|box (?:pack )?open|unbox(?:ed)?',
  // As good as new is not new.
  used: '(?:like|as|almost|nearly|jais[aei]) (?:new|naya)|used?|purana|second|refurb\\p{L}*|open(?:ed)?|activated|پران[ایے]|استعمال شدہ|یوزڈ',
  // One of these that is new was put into a phone that isn't.
  part: `(?:${parts}) (?:new|naya)|(?:new|naya) (?:${parts})`,
  unsealed: 'unsealed|unused',
  boxPack: '(?:box|seal|pin|dabba) ?pack|sealed|new|naya|سیل پیک|ڈبہ پیک|نی[او]|نئی',
  patched: 'patch(?:ed)?|پیچ',
  // "Not" is said of the word behind it, "nahi" of the one before.
  not: 'not|no|non|un|never',
  nahi: `${nahi}|na|[❌✖✗✘]|🚫`,
  pending: '(?:tax )?(?:pending|due|baqi|باقی|پینڈنگ)|block(?:ed)?',
  approved: 'approved?|tax (?:paid|done|clear)|paid|done|clear(?:ed)?|reg\\p{L}*|yes|haa?n|ok|hai|[✅✔]',
  // Not for good, or not yet.
  unsure:
    'b[au]nd|expired?|tax|unofficial|official|temporary|time|ho|kar\\p{L}*|ٹیکس|منظور|غیر|بلاک|\\d+ (?:days?|din|months?|mahin\\p{L}*)|[?؟]',
  end: '[,;،۔()]',
  word: '[\\p{L}\\p{N}]+',
})
const shapeOf = (text: string) =>
  meaningsOf(text.toLowerCase().replace(/\s+/g, ' '))
    .map(({ means }) => means)
    .join(' ')

/** The first that fits counts. */
const firstOf =
  <Value extends string>(tests: Record<Value, RegExp>) =>
  (shape: string) =>
    (Object.keys(tests) as Value[]).find((value) => tests[value].test(shape))

const conditionOf = firstOf<DeviceCondition>({
  open_box: /openBox/,
  patched: /patched/,
  used: /used/,
  box_pack: /boxPack/,
})
/** "Not used" and "patch nahi" don't say what the phone is, and a patched PTA says nothing of it. */
export const detectCondition = (text: string) =>
  conditionOf(shapeOf(text).replace(/not \w+|\w+ nahi|pta patched|patched pta/g, ''))
export const saysState = (text: string) => /openBox|patched|used|boxPack|unsealed|part/.test(shapeOf(text))

const ptaOf = firstOf<Exclude<PtaStatus, 'unknown'>>({
  non_pta: /nonPta|pta( end)?( approved)* (nahi|not|pending)( approved)*($| end)|pta not approved/,
  jv: /(^|\b(?!not )\w+ )jv/,
  cpid: /cpid/,
  // Of "PTA approved nahi khula" nobody can tell what it is said of.
  pta_approved: /(^|\b(?!patched )\w+ )pta( approved)*(?! (approved|nahi|unsure|patched|pending))/,
})
export const detectPtaStatus = (text: string) => ptaOf(shapeOf(text))

const fits = (test: RegExp) => (text: string) => test.test(text.toLowerCase().replace(/عدد|پیس/g, 'pcs'))
const makers =
  '(iphone|samsung|galaxy|redmi|xiaomi|poco|vivo|oppo|realme|infinix|tecno|itel|nokia|honor|oneplus|آئی فون|سام ?سنگ|ریڈمی|ویوو|اوپو)'
/** "A15 x 5", "A15 aur Redmi 13C": the price may be for all of them. But "iPhone 13, battery 87%" is one. */
export const saysSeveral = fits(
  new RegExp(
    [
      // Up to 49: there is an iPhone X 64.
      String.raw`\d(gb)?\s*x\s*\d+\s*$|(\d.*|\b(x[rs]?|se|max)\s+)\bx\s*([2-9]|[1-4]\d)\s*$|^\d+\s*x\s|^(?!1\d\s+iphone(?!\s+(1\d|x[rs]?|se)\b))([2-9]|\d\d)\s+([a-z]+\d|${makers})|\(([2-9]|\d\d)\)\s*$|\bqty\W*([2-9]|\d\d)|\bexchange`,
      String.raw`([2-9]|\d\d|\b(do|teen|cha+r|pa+nch)|دو|تین|چار|پانچ)\s*(pcs?|pieces?|sets|adad)\b`,
      String.raw`\d.*(\b(aur|and) |اور |[,،&+]\s*)([a-z]\d{1,3}[a-z]?\b|${makers})`,
    ].join('|'),
  ),
)

/** From "8/128" both, from "128 GB" the storage. "10/10" is how good it looks. */
export function readRamStorage(text: string): { ram?: number; storage?: string } {
  const both = text.match(/\b(\d{1,2})\s*\/\s*(8|16|32|64|128|256|512|1024)\b/)
  if (both) return { ram: Number(both[1]), storage: `${both[2]}GB` }
  // Of "12GB 256GB" the first is its RAM.
  const sizes = [...text.toUpperCase().matchAll(/(\d{2,4})\s*(GB|TB)\b/g)]
  const [, size, unit] = sizes.sort((one, other) => Number(other[1]) - Number(one[1]))[0] ?? []
  return size ? { storage: size + unit } : {}
}
