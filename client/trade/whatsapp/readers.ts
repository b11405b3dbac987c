import { type Day, daysBetween } from '../../../contract/days.ts'
import { foldDigits } from '../../../contract/search.ts'
import { findAmount } from '../../../contract/typed/amounts.ts'
import { readDay } from '../../../contract/typed/days.ts'
import { findImeis } from '../../../contract/typed/imeis.ts'
import { localDate } from '../../foundation/format/index.ts'
import type { EntryKind } from './message.ts'

/* What single words and numbers of a message mean, in English, Roman Urdu and Urdu. */

/** Words that stand for another: English ones in Urdu letters, the names of banks, and checks of a phone, which are no cheques. */
const others = Object.entries({
  jazzcash: 'جاز کیش',
  cash: 'کیش',
  udhaar: 'on account',
  liya: 'le li(y[ae]|a)',
  // What only a transfer has.
  bank: 'hbl|ubl|mcb|meezan|alfalah|allied|abl|bop|account(?! (clear|ok|na))|screenshot|tid|trx|txn|بینک',
  payment: 'پیمنٹ',
  transfer: 'ٹرانسفر',
  pending: 'پینڈنگ',
  advance: 'ایڈوانس',
  balance: 'بیلنس',
  baqi: 'باقی',
  // Beside a sum it is no tomorrow.
  total: String.raw`کل(?=\s*(\p{Nd}|قیمت|رقم))`,
  naya: 'نی[او]|نئی',
  purana: 'پران[ایے]',
  used: 'استعمال شدہ|یوزڈ',
  sealed: 'سیل پیک',
  box: 'ڈبہ|باکس|بوکس',
  pack: 'پیک',
  patch: 'پیچ',
  jv: 'جے وی',
  tax: 'ٹیکس',
  pcs: 'عدد|پیس',
  tested: [
    'check(ed|ing)|(full|sab|days?|din|week|phone) check|(no|days?|din|week) exchange',
    // "Baqi sab ok", "6 month warranty baqi", "charger baqi hai"
    'ba[qk]i( sab| sara| all)?( kuch)? (ok|okay|theek|thik|fine|genuine|original)|(warranty|time|months?|sim|glass|cover|charger|box|pta) ba[qk]i( hai)?',
    String.raw`check (ok|ho|kr|(k[ai]|war|gu?ar)\p{L}*)|چیک (ک[ری]|وار|ہو)\p{L}*`,
  ].join('|'),
}).map(([word, written]) => [new RegExp(`(^|\\P{L})(${written})(?!\\p{L})`, 'gu'), `$1${word}`] as const)
const hasOthers =
  /[\u0600-\u06ff]|hbl|ubl|mcb|meezan|alfalah|allied|abl|bop|account|screenshot|tid|trx|txn|le li|check|exchange|ba[qk]i/
/** In small letters, and one word for those that mean the same. */
function plain(text: string): string {
  const small = text.toLowerCase()
  return hasOthers.test(small)
    ? others.reduce((said, [written, word]) => said.replace(written, word), small)
    : small
}

/** The first test that fits decides, so their order matters: "non PTA" holds "PTA". */
const firstOf =
  <Word extends string>(tests: Record<Word, RegExp>) =>
  (text: string) =>
    (Object.keys(tests) as Word[]).find((word) => tests[word].test(plain(text)))

const kindWords = {
  lending: /len\s*-?\s*den|lending|qarz|قرض|لین\s*دین/,
  purchase: /purchase|bought|\bbuy\b|khar(e?ed|id)(?!ar|n[ai])|خرید(?!ار(?!ی))/,
  // On a box سیل is its seal.
  sale: /\b(sale|sold|sell)\b|becha|bechi|farokht|فروخت|(^|\P{L})سیل(?!\p{L}|\s*پیک)/u,
  received:
    /received|recieved|wusool|wasool|\bmil([ei]| ga(ye|yi|e|i))\b|aaye|وصول|(^|\P{L})مل[ےی](?!\p{L})/u,
  paid: /\bpaid\b|payment\s*paid|adaigi|ada\s*kiy|\bgave\b|ادا/,
}
const findKind = firstOf(kindWords)
export const detectEntryKind = (text: string) => findKind(text) ?? null

/** As people spell it. */
const nahi = 'na?hi?n?|nai|ni'
const not = `not|${nahi}`
const cross = '[❌✖✗✘]|🚫'

const from = /\b(se|sy|say|from)\b|سے/
const to = /\b(ko|to)\b|کو/
const isDoneByAnother = new RegExp(String.raw`\b(n[ey]|nay|by|${not})\b|(نے|نہیں)(?!\p{L})`, 'u')
/** Whether the shop did it: "Ali paid 5000" and "Ali ne 5000 diye" are money that it got. `whose`: what makes it sure behind his name. */
function isOurs(text: string, verb: RegExp, whose: RegExp): boolean {
  const own = text
    .toLowerCase()
    .replace(/\b(hum|ham|main?|mei?n|dukaa?n|shop)\s+n[ey]\b|(ہم|میں|دکان) نے/g, '')
  const before = own.slice(0, Math.max(0, own.search(verb)))
  const isAnothers = isDoneByAnother.test(own)
  return !isAnothers && (!saysMoreThanMoney(before) || whose.test(before))
}

/** Nothing but "Paid" may be written of either side. */
const isOfEitherSide = (line: string) =>
  /^(((full|cash|online) )?paid( ?now| amount| full| cash| online)?|adaigi|ادا(ئیگی)?)[^\p{L}\p{Nd}]*$/iu.test(
    line,
  )

/** The kind that a line tells, where it is sure who did it. What came back is no sale. */
export function kindOfLine(line: string): EntryKind | null {
  if (isOfEitherSide(line)) return null
  // Whoever writes a "Purchase price" may be selling.
  const kind = detectEntryKind(line.replace(/\w+ ?price/gi, ''))
  const isSure = {
    lending: () => true,
    purchase: () =>
      isOurs(line, /\b((bought|purchased)(?! from (?!us\b|me\b|shop\b))|buy)\b/, from) &&
      !fits(kindWords.sale)(line),
    sale: () => isOurs(line, /\b(sold(?! to (?!us\b|me\b|shop\b))|sell)\b/, to),
    received: () => isOurs(line, kindWords.received, from) && !fits(to)(line) && !fits(kindWords.paid)(line),
    paid: () => isOurs(line, kindWords.paid, to) && !fits(/\bfrom\b/)(line),
  }
  const isUndone = kind !== 'lending' && fits(/return|refund|wap[ai]?s|exchange|cancel|واپس/)(line)
  return kind && !isUndone && isSure[kind]() ? kind : null
}

/** Of a len-den: whether the shop gave or took. */
export function lendDirOf(texts: string[]): 'in' | 'out' | undefined {
  // "Ali ke liye" is for Ali.
  const lines = texts.map((text) => text.replace(/\b(ke|kay)\s+liye|کے لیے/gi, 'ko'))
  const [took, gave] = [
    /li(ya|ye|a)\b|took|taken|borrowed|لیا|لیے/,
    /\bdi(ya|ye|a)\b|gave|given|\blent\b|دیا|دیے/,
  ]
  const [isIn, isOut] = [lines.some(fits(took)), lines.some(fits(gave))]
  const isSure = lines.every(
    (line) =>
      (!fits(took)(line) || isOurs(line, took, from)) && (!fits(gave)(line) || isOurs(line, gave, to)),
  )
  if (isIn === isOut || !isSure) return
  return isIn ? 'in' : 'out'
}

const saysOnlyMoney = (line: string) =>
  !/[?؟]/.test(line) && !saysMoreThanMoney(line) && !saysNo(line) && !saysNotAll(line)

/** "*PAYMENT RECEIVED*", "Sale 28/12": it says what the entry is, and nothing more. */
export const isHeading = (line: string) => !!findKind(line) && saysOnlyMoney(line)

/** Of a sentence: "Payment received", "Payment ho gayi", "Full payment", "no udhaar". "Payment 15 ko" and "done?" leave it open. */
export const saysPaidUp = (line: string) =>
  isHeading(line) ||
  (saysNothingLeft(line) && !/[\p{L}\p{N}?؟]/u.test(withoutNothingLeft(line))) ||
  (saysOnlyMoney(line) &&
    !/[\p{Nd}?؟]/u.test(line) &&
    (saysAll(line) || saysDone(line) || fits(/\b(ga(y[aei]|i)|[dl]i(y[ae])?)\b|گئ[ےی]|[دل]ی/)(line)))

const methods = {
  cheque: /cheque|check|چیک/,
  online:
    /online|bank|jazz|j[aeu]?z+ ?cash|mobi ?cash|easy\s*paisa|ibft|transfer|raast|sadapay|nayapay|آن\s*لائن|بینک|جاز|ایزی\s*پیس/,
  cash: /cash|naqa?d|نقد/,
}
const findMethod = firstOf(methods)
export const detectPaymentWord = firstOf({ udhaar: /udh?aa?r|credit(?!\s*card)|ادھار/, ...methods })

/** "Cash + online": the money moved in two ways. */
export const saysTwoMethods = (text: string) =>
  findMethod(text) !== 'cash' && fits(methods.cash)(plain(text).replace(/(j[aeu]?z+|mobi)\s*cash/g, ''))
export const detectMethod = (text: string) => (saysTwoMethods(text) ? undefined : findMethod(text))
/** Of a sentence: "Easypaisa", "Sale, online". A "data transfer" is none of money, and of "Easypaisa 50,000" more may follow. */
export const methodOfLine = (line: string) =>
  saysOnlyMoney(line) && !saysAmount(line) ? detectMethod(line) : undefined

const states = String.raw`new|naya|purana|used?|sealed|patch(ed)?|(box|seal|pin|dabba)\s*pack|open\s*box|unbox(ed)?`
const denied = new RegExp(
  String.raw`\b(un|non?|not|never|without|bina)[\s-]*(${states}|jv)\b|\b(${states}|jv)\s*(\b(${nahi})\b|${cross})`,
  'gi',
)
/** "Not used", "unsealed" and "patch nahi" don't say what the phone is. */
const withoutDenied = (text: string) => text.replace(denied, ';')
/** One of these that is new was put into a phone that isn't. */
const part =
  'battery|panel|body|glass|lcd|screen|display|housing|casing|back|charger|cable|cover|adapter|box(?!\\s*pack)'

const findCondition = firstOf({
  open_box: /open\s*box|box\s*(pack\s*)?open|unbox/,
  // As good as new is not new, and what is used may still have its box.
  box_pack: new RegExp(
    String.raw`^(?!.*(\b(like|as|almost|nearly|refurb\w*|jais[aei]|used?|purana|second|open(ed)?|activated)\b|\b(${part})\s+(new|naya)|\b(new|naya)\s+(${part}))).*((box|seal|pin|dabba)\s*pack|sealed|new\b|naya)`,
  ),
  // A patched PTA says nothing of the phone's parts.
  patched: /^(?!.*(pta[\s-]*patch|patch(ed)?[\s-]*pta)).*patch/,
  used: /\bused|use\b|purana|second|\b(like|as|almost|nearly)\s+new/,
})
export const detectCondition = (text: string) => findCondition(withoutDenied(text))

const ofPta = String.raw`(hai|h|hua|hui|approved?|paid|tax|done|yet|reg\w*|clear\w*)`
/** Beside these nothing has been approved for good, or not yet: "PTA patch", "PTA ho jaye gi", "PTA approved 4 month". */
const notForGood = [
  // "Face ID band" and "warranty expired" are said of the phone.
  String.raw`pta[\s:-]*((${ofPta}|tha|se|ab|lekin|magar|but)\s+)*(b[au]nd\b|expire)`,
  String.raw`patch|block|unofficial|\?|\b(un|dis)[\s-]*approv|approv(?!ed?\b)|\bw\/?o\b|temporary|\btax(?!\s*(paid|done|clear))`,
  String.raw`\btime\b|\d\s*(days?|din|months?|mahin)|\bka?rw?a(n[aei])?\b|\b\w+[eou]n? ?g[aei]\b|نہیں|غیر|بلاک|\sگ[ایے](?!\p{L})`,
].join('|')
const findPtaStatus = firstOf({
  // "Not" is said of the word behind it, "nahi" of the one before: "PTA approved not repaired" is approved.
  non_pta: new RegExp(
    [
      String.raw`\b(n(on?|ot)?|without|bina|ba?gh?ai?r)[\s.-]*pta|(نان|بغیر)\s*pta|pta\s*(نہیں|${cross}|k[ey]*\s+(bina|ba?gh?ai?r))`,
      String.raw`pta[\s:-]*(tax\s*)?(${nahi}|non|pending|due|baqi|block\w*)\b`,
      String.raw`pta[\s:-]*(${ofPta}\s*)*((not|un)\s*${ofPta}|(${not}|no|na|pending|due)(?!\s*\p{L})|(${nahi})\s+${ofPta})(?!\p{L})`,
    ].join('|'),
    'u',
  ),
  jv: /\bjv\b/,
  cpid: /cp\s*-?\s*id/,
  // In "PTA approved nahi khula" and "PTA not repaired" it may be said of either.
  pta_approved: new RegExp(
    String.raw`^(?!.*(${notForGood}|pta[\s:-]*((${ofPta}\s*)+(${nahi})|not)\b)).*pta`,
    'su',
  ),
})
export const detectPtaStatus = (text: string) => findPtaStatus(withoutDenied(text))

const fits = (test: RegExp) => (text: string) => test.test(plain(text))
export const saysState = fits(new RegExp(String.raw`(${states})\b`))

/** In whole rupees, and whether something beside it could not be understood: "45 hzr" is no 45, and "50,000 Meezan" may be one. */
export function readMoney(text: string): { amount?: number; isUnclear: boolean } {
  // "Sare 42 hazar" is half a thousand more, and not all of 42,000.
  const money = withoutOtherNumbers(text).replace(/\bsa+re(?=\s*\d)/gi, 'sarhe')
  const { amount, rest = money } = findAmount(money) ?? {}
  const isUnclear = saysMoreThanMoney(rest)
  return amount === undefined || (isUnclear && amount < 1_000)
    ? { isUnclear }
    : { amount: Math.round(amount), isUnclear }
}

const left = `(udh?aa?r|ba[qk]i|balance|hisaa?b|ادھار)`
const nothingLeft = new RegExp(
  String.raw`(^|[^\p{L}\p{N}])((no|zero|0|nil|koi|kuch|کوئی|کچھ) ${left}( (${nahi}|نہیں))?|${left}[\s:]*((koi|kuch) )?(clear|nil|zero|khatam|complete|صاف|ختم|(${nahi}|نہیں)( (hai|ہے))?))(?=\s*([^\p{L}\p{N}\s]|$))`,
  'gu',
)
/** "Cash, no udhaar" is all paid. */
export const withoutNothingLeft = (text: string) => plain(text).replace(nothingLeft, '$1')
export const saysNothingLeft = (text: string) => withoutNothingLeft(text) !== plain(text)

/** What stands where nothing is to be written: "nil", "-", "kuch nahi". */
export const saysNothing = fits(
  /^[\s.–—_/-]*(nil|none|no|((kuch|koi) )?na?hi?n?|na|n\/a|zero|0|x|nothing|((کچھ|کوئی) )?نہیں)?( hai| ہے)?[\s.–—_/-]*$/,
)
export const saysAll = fits(/\b(fully?|all|sab|saa?r[aie]|p(oo|u)r[aie]|yes|haa?n)\b|پور[اےی]|سار[اےی]|ہاں/)
export const saysDone = fits(
  /[✅✔]|\b(done|ok|clear|complete|mukamm?al|received|mil[aei]?|paid|de di(y[ae])?|(ho|aa) ga(y[aei]|i))\b|مکمل|وصول ہو گئ|(^|\P{L})(مل([ےی]|\s*گئ[ےی])|دے\s*دی[ےا]?)(?!\p{L}|\s*گ[ایے])/u,
)
/** "No 0300 …" is no denial. */
export const saysNo = fits(new RegExp(String.raw`\b(no(?!\W*\d)|na|${not})\b|نہیں|${cross}`))

/** Somewhere in the words: not all of it was paid. */
export const saysUdhaar = fits(
  /udh?aa?r|credit(?!\s*card)|ادھار|قسط|کھات|\b(ba[qk]i|baqaya|remaining|balance|advance|on account|khat[ae]y?|khaty|cod|ja(ye|e) ?g[aei]|installments?|[qk]ist(on|ein)?|(de|day?|dein) ?(ga|gi|n?ge)|[dl]en[aei] hai?n?)\b|\b(pa[iy]s[ae]|payment)\b.*\b(baad|kal|later)\b|\b(baad|kal|later)\b.*\b(pa[iy]s[ae]|payment)\b|باقی|بقایا|دے گا/,
)
/** "5000 baqi", "baqi 5000": the sum is what is left. "20,000 udhaar" may be it, too, but not "20,000 cash, baqi udhaar". */
export const saysRest = (text: string) => tellsRest(withoutOtherNumbers(text))
const ofRest = String.raw`(ba[qk]i|baqaya|rest|remaining|balance|udh?aa?r|credit(?!\s*card)|khat[ae]|[qk]iston|installments|pending|ادھار|بقایا|کھات)`
const tellsRest = fits(
  new RegExp(
    String.raw`${ofRest}\s*:?\s*\d|\d\s*(k|haz+a+r|lakh|ہزار|لاکھ|rs|\/-)?\s*((total|abhi|sirf) )?(${ofRest}|reh|rah)(?!\s*(kal|baad|agle|udh))`,
  ),
)
const notPaid = 'delivery|bounced?|fail(ed)?|cancel(led)?|reject(ed)?'
/** Not "hafte ki qist", nor "1 hafta warranty". */
const notToday = String.raw`kal|pars[ou]+n?|agl[aei]y?|next|haft[ae]y?(?!\s*(k[ai]|wa|check))|baad|later|tomorrow|pending`
const notTodayInUrdu = String.raw`کل|پرسوں|اگل[ایے]|ہفت[ےہ](?!\s*(ک[یا]|وا|چیک))|بعد`
const isStillToCome = new RegExp(
  String.raw`\b(${not}|${notPaid}|${notToday}|\w+[eu]n? ?g[aei])\b|نہیں|${notTodayInUrdu}|\sگ[ایے](?!\p{L})|${cross}`,
  'u',
)
/** Before what is left, or is to come back: "20,000 cash, baqi kal", "5,000 wapsi 15 jan". */
const beforeRest = (text: string) =>
  plain(text).split(/ba[qk]i|rest|remaining|balance|udh?aa?r|wapsi|باقی|بقایا|ادھار|واپسی/)[0]!
/** "5000 + baqi online": it may be paid as well. */
export const saysMethodOfRest = (text: string) =>
  findMethod(plain(text).slice(beforeRest(text).length)) !== undefined
/** "30,000 kal dega" has not been paid, but of "20,000 cash, baqi kal" the 20,000 have. */
export const saysNotYet = (text: string) =>
  isStillToCome.test(beforeRest(text)) || findDayToCome(beforeRest(text)) !== undefined
/** Money is spoken of: a line that does, and is not wholly understood, leaves it open what was paid. */
export const saysMoney = (text: string) =>
  (!saysMoreThanMoney(text) && (saysNo(text) || saysNotAll(text))) ||
  saysUdhaar(text) ||
  saysPayment(text) ||
  saysMethod(text) ||
  fits(/\b(paid|raqam|hisaa?b|exchange)|رقم|حساب/)(text)
export const saysPayment = fits(/\b(pa[iy]s[ae]|payment|unpaid|not paid|half)|پیس[ےہ]|ادائیگی/)
/** "Bank Road", "Jazz ki sim", "cash memo" and "data transfer" are none of paying. */
export const saysMethod = (text: string) =>
  detectMethod(plain(text).replace(/\b(bank|jazz|cash memo|data\s*transfer)\b/g, '')) !== undefined
/** The same beside a price or a way of paying, where "kal" and "half" are said of the money. */
export const saysNotAll = (text: string) =>
  saysUdhaar(text) || findDayToCome(withoutMark(text)) !== undefined || tellsNotAll(text)
const tellsNotAll = fits(
  new RegExp(String.raw`\b(${notPaid}|${notToday}|half|aa?dh[ai])\b|${notTodayInUrdu}|آدھ`),
)

/** Words that stand beside a sum. One that stands in neither list nor in a reader is not known, and its line named as not read. */
const besideMoney = new Set(
  `only sirf bas final fixed abhi ab aaj kal baad agle hafte mein me ne se ko ka ki ke hai hain kar de pe par rest and aur or
  status spot counter hand ji easy paisa paise paisay wala wapsi payment on at by via date tareekh tak till tid trx txn id ref number entry len den
  لین دین میں نے سے ہے ہیں اور کل صرف بذریعہ آن لائن ایزی پیسہ پیسا پیسے رقم`.split(/\s+/),
)
/** The same, where they tell that it has moved. */
const ofMovedMoney = new Set(
  `total ho gaya gaye gayi gai diya diye di liya liye li aa bhej bheja bheje kiya kiye دیا دیے لیا لیے ہو مل دے دی گئے گئی گیا`.split(
    /\s+/,
  ),
)
const wordsOf = (text: string) =>
  plain(text)
    .split(/[^\p{L}%$]+/u)
    .filter(Boolean)
const isSaidOfMoney = (word: string) =>
  besideMoney.has(word) ||
  ofMovedMoney.has(word) ||
  [findKind, detectPaymentWord, saysAll, saysDone, saysNo, saysUdhaar].some((says) => says(word))
const saysMoreThanMoney = (text: string) => wordsOf(text).some((word) => !isSaidOfMoney(word))
/** "5,000 diye", "35,000 payment ho gayi", "5,000 wasool": what is left isn't told so, unless with "nahi". */
export const saysMoved = (text: string) =>
  !saysNo(text) && wordsOf(text).some((word) => ofMovedMoney.has(word) || saysDone(word) || !!findKind(word))

/** A sum of money, not the digits of a model, a date or a phone number. */
export const saysAmount = (text: string) =>
  fits(/\d[\d,]{3}|\d\s*(k\b|haz|lakh|lac|cr|kar|ہزار|لاکھ|کروڑ)/)(withoutOtherNumbers(text))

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

/** In a model's name, which has numbers of its own. */
export const saysPrice = (text: string) =>
  fits(/\d,\d{3}|\d{5}|(^|[^a-z\d]|rs|pkr)\d+\s*k\b|\d\s*(haz|lakh|lac|ہزار|لاکھ)/)(withoutOtherNumbers(text))

const withoutImeis = (text: string) =>
  findImeis(text).reduce((rest, imei) => rest.replace(new RegExp([...imei].join('[\\s-]*')), ';'), text)

/** One with a slip in it is none, and the price may be for both. */
export const saysMoreImeis = (text: string) =>
  /\d{14}/.test(withoutImeis(foldDigits(text)).replace(/[\s-]/g, ''))

// Without its 0 it has to be grouped as one: 30000 50000 are two amounts.
const mobileNumber =
  /(?:^|\D)(?:(?:(?:00)?92[\s-]*0?|0)[\s-]*(3\d\d(?:[\s-]*\d){7})|(3\d\d(?:\d{7}|[\s-]+\d(?:[\s-]*\d){6})))(?!\d)/

const days = [
  String.raw`\d+[/.-]\d+[/.-]\d+`,
  String.raw`(?:0?[1-9]|[12]\d|3[01])[/-](?:0?[1-9]|1[0-2])`,
  String.raw`\d\d?(?:st|nd|rd|th)?[ -]?(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]*(?:[ -]20\d\d)?`,
]

/** The day among the words of a text, unless it is today. Without its year it is the nearest one of that name. */
export function findOtherDay(text: string): Day | undefined {
  const today = localDate()
  const [, found = ''] =
    foldDigits(text).match(new RegExp(`(?:^|[^\\d.,/-])(${days.join('|')})(?![\\d/]|\\p{L})`, 'iu')) ?? []
  const [last, next] = [readDay(found, { until: today }), readDay(found, { from: today })]
  const day = last && next && daysBetween(last, today) < daysBetween(today, next) ? last : next
  return day === today ? undefined : day
}
/** In a sentence "10/10" is how good a phone looks. */
export const withoutMark = (line: string) => line.replace(/\b\d+\/10\b(?!\/)/, '')
/** That of a cheque is its own: it has been given all the same. */
export function findDayToCome(text: string): Day | undefined {
  const day = findMethod(text) === 'cheque' ? undefined : findOtherDay(text)
  return day && day > localDate() ? day : undefined
}

/** Days, hours, and the numbers of accounts and receipts. */
const otherNumber = new RegExp(
  String.raw`(^|[^\d.,٫٬،/-])(?:${[
    ...days,
    String.raw`\d\d?(?::\d\d)+(?: ?[ap]m)?`,
    String.raw`\d{9,}`,
    String.raw`(?:\b(?:no|number|id|tid|trx|txn|ref|invoice)|#)[ .:#-]*\d{4,8}`,
    String.raw`0\d{2,4}[ -]?\d{5,}`,
    String.raw`\+\d[\d -]*\d`,
  ].join('|')})(?!\d|[.,٫٬،/-]\d|\p{L})`,
  'giu',
)
const withoutOtherNumbers = (text: string) =>
  withoutImeis(foldDigits(text)).replace(new RegExp(mobileNumber, 'g'), ';').replace(otherNumber, '$1;')

/** It may be a name: words, an address, or a number that somebody has. */
export const mayName = (line: string) =>
  !isHeading(line) &&
  /\p{L}/u.test(line) &&
  (!/\d/.test(withoutOtherNumbers(line)) ||
    findMobileNumber(foldDigits(line)) !== undefined ||
    /\b(shop|road|market|plaza|bazaa?r|floor|street)\b/i.test(line))

/** Two phone numbers are whose? */
export const saysMoreNumbers = (text: string) => withoutImeis(foldDigits(text)).replace(/\D/g, '').length > 14

/** As 03001234567, however it was written. Of several the first. */
export function findMobileNumber(text: string): string | undefined {
  // The end of an IMEI looks like a number once in ten times, and so does that of a mistyped one.
  const [, whole, bare] = withoutImeis(text).match(mobileNumber) ?? []
  const number = whole ?? bare
  return number && `0${number.replace(/\D/g, '')}`
}

/** From "8/128" both, from "128 GB" the storage. "10/10" is how good it looks. */
export function readRamStorage(text: string): { ram?: number; storage?: string } {
  const both = text.match(/\b(\d{1,2})\s*\/\s*(8|16|32|64|128|256|512|1024)\b/)
  if (both) return { ram: Number(both[1]), storage: `${both[2]}GB` }
  // Of "12GB 256GB" the first is its RAM.
  const sizes = [...text.toUpperCase().matchAll(/(\d{2,4})\s*(GB|TB)\b/g)]
  const [, size, unit] = sizes.sort((one, other) => Number(other[1]) - Number(one[1]))[0] ?? []
  return size ? { storage: size + unit } : {}
}

/** Only letters and digits count: "Phone No." is "phoneno". */
export const normaliseKey = (text: string) => text.toLowerCase().replace(/[^a-z0-9\u0600-\u06ff]/g, '')
