import type { DeviceCondition, PtaStatus } from '../../../contract/stock/values.ts'

/* Finds out what a message says about the phone: its name, condition, PTA status and memory. */

export const brandNames =
  'apple|iphone|google|samsung|galaxy|redmi|xiaomi|poco|vivo|oppo|realme|infinix|tecno|itel|nokia|oneplus|pixel|huawei|motorola|آئی ?فون|سام ?سنگ'
const memorySize = '(?:8|16|32|64|128|256|512)'
/**
 * The name of a model with its numbers, so that they aren't read as amounts: "Redmi 13". In "Redmi 13 hazar" (13 thousand) and
 * "Redmi 13,500", the number is an amount.
 */
export const modelName =
  String.raw`(?:(?!rs)[a-z]{1,2}\d+[a-z]*\+?|\d+[a-jm-z]|nokia [\d.]+|zero \d\d?|iphone se|` +
  String.raw`(?:(?:${brandNames}|pro|max|plus|ultra|mini|lite|fold|flip|tab|edge|core|prime|play|neo|fe|hd|xr|xs)(?: ?1?\d)?|` +
  String.raw`(?:note|hot|smart|spark|camon|pova|reno|narzo|honor|mate)(?: ?\d{1,3})?)` +
  String.raw`[a-jm-z]?\+?(?![.,]?\d| (?:haz|la[ck]|thou|[ہه]زار|لاکھ)))(?: ${memorySize}| 20[12]\d)?`
/** What is said of a phone besides its name: memory, looks, PTA status, colour. */
export const phoneDetail = [
  String.raw`\d\d?[ /]${memorySize}(?: ?gb)?|\d+ ?(?:gb|tb|mp|mah|%)|(?:[5-9]|10)/10|(?:battery|health|bh) \d\d`,
  'pta(?: tax)?(?: (?:pending|baqi|not paid|paid))?|non|approved|jv|used|new|box|dabb[ae]|pack|sealed|سیل پیک',
  'colou?r|black|white|blue|green|gold|silver|red|purple|pink|gr[ae]y',
].join('|')

/** Returns the first value whose pattern matches. */
const createDetector =
  <Value extends string>(patterns: Record<Value, RegExp>) =>
  (text: string) =>
    (Object.keys(patterns) as Value[]).find((value) => patterns[value].test(text))

const findCondition = createDetector<DeviceCondition>({
  open_box: /open ?box|box (pack )?open|unbox/i,
  patched: /patch/i,
  used: /\b(like|as|almost) new|\bused?\b|purana|second|refurb|پران[ایے]|استعمال شدہ/i,
  box_pack: /(box|seal|pin|dabba) ?pack|\bsealed|\bnew\b|\bnaya|سیل پیک|ڈبہ پیک|نی[او]/i,
})
const partNames = '(?:battery|panel|body|glass|lcd|screen|display|housing|back|charger|cable|cover)'
/** Phrases that seem to name the phone's condition but don't: "not used", "new battery", "PTA patch". */
const notConditionPattern = new RegExp(
  `\\b(?:not? |un(?!box))\\w+|\\w+ nahi|${partNames} (?:new|naya)|(?:new|naya) ${partNames}|pta patch\\w*|patch\\w* pta`,
  'gi',
)
export const detectCondition = (text: string) => findCondition(text.replace(notConditionPattern, ''))

const negations = 'na?hi?n?|not?|non|pending|due|baqi|block(?:ed)?|❌|نہیں|پینڈنگ'
const approvalWords = '(?: tax| approved| منظور)*'
/** Words after "PTA" with which a phone doesn't count as approved: "PTA pending", "PTA 2 months". */
const unapprovedWords = String.raw`${negations}|tax|patch\p{L}*|b[au]nd|expired?|ho|kar\p{L}*|time|\d+ (?:day|month|din|mah)\p{L}*`
export const detectPtaStatus = createDetector<Exclude<PtaStatus, 'unknown'>>({
  non_pta: new RegExp(
    String.raw`(?:^|[^\p{L}])(?:non?|not|n|without|bina|نان|بغیر)[ .-]*pta|pta${approvalWords} (?:${negations}|k bina)(?: approved| hai)*(?=$|[,;،)])|\bnon$`,
    'iu',
  ),
  jv: /^(?!.*\bno[nt]? jv).*\bjv\b/i,
  cpid: /cp ?-?id/i,
  pta_approved: new RegExp(
    String.raw`pta(?!${approvalWords}(?: (?:${unapprovedWords})(?!\p{L})| ?\?))`,
    'iu',
  ),
})

/** "8/128" gives RAM and storage, "128 GB" only the storage. "10/10" is a grade for the phone's looks. */
export function readRamStorage(text: string): { ram?: number; storage?: string } {
  const match = text.match(/\b(\d{1,2})\s*\/\s*(8|16|32|64|128|256|512|1024)\b/)
  if (match) return { ram: Number(match[1]), storage: `${match[2]}GB` }
  // In "12GB 256GB", the smaller size is the RAM.
  const sizes = [...text.toUpperCase().matchAll(/(\d{2,4})\s*(GB|TB)\b/g)]
  const [, size, unit] = sizes.sort((a, b) => Number(b[1]) - Number(a[1]))[0] ?? []
  return size ? { storage: size + unit } : {}
}
