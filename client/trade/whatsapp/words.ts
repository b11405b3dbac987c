import { type Day, daysBetween } from '../../../contract/days.ts'
import { foldDigits } from '../../../contract/search.ts'
import { amountPattern, parseAmount } from '../../../contract/typed/amounts.ts'
import { parseDay } from '../../../contract/typed/days.ts'
import { findImeis } from '../../../contract/typed/imeis.ts'
import { localDate, phoneForApi } from '../../foundation/format/index.ts'
import type { EntryMethod } from './message.ts'

/* What the words of a message mean, in English, Roman Urdu and Urdu. Each spelling stands once. */

export const nahi = 'na?hi?n?|nai|ni|نہیں'
const udhaar = 'u[dh]{1,3}a[ah]*ra?|ادھار'
const rest = 'ba+[qk]i|baqaya|rest|remaining|balance|باقی|بقایا|بیلنس'
const goods = 'charger|box|cover|glass|cable|warranty|sim|time|months?|pta|tax|exchange'
// Without its 0 it has to be grouped as one: 30000 50000 are two amounts.
const mobile = String.raw`(?:(?:00)?92[\s-]*0?|0)[\s-]*(3\d\d(?:[\s-]*\d){7})|(3\d\d(?:\d{7}|[\s-]+\d(?:[\s-]*\d){6}))`
const dayOfMonth = String.raw`(?:0?[1-9]|[12]\d|3[01])`

/** The first that fits counts: phrases stand before the words in them. */
const vocabulary = {
  phone: String.raw`(?:(?:phone|ph|mob(?:ile)?|cell|contact|number|no)[\s.:#-]*)*(?:\+?(?:${mobile})|0\d{2,4}[ -]?\d{5,}|\+\d[\d -]*\d)(?!\d)`,
  // With a slip in it an IMEI is none, and the last digits of an account are no sum.
  slip: String.raw`\d(?:[ -]?\d){13,}|bank \d{4}`,
  // How good a phone looks, the hour, and the number of a receipt.
  said: String.raw`\d+\/10(?!\/)|\d\d?(?::\d\d)+(?: ?[ap]m)?|(?:\b(?:no|number|id|ref|invoice)|#)[ .:#-]*\d{4,8}|\d{9,}|\p{L}+ ki [qk]ist`,
  day: [
    String.raw`\d+[/.-]\d+[/.-]\d+`,
    `${dayOfMonth}[/-](?:0?[1-9]|1[0-2])`,
    String.raw`\d\d?(?:st|nd|rd|th)?[ -]?(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]*(?:[ -]20\d\d)?`,
    `${dayOfMonth} (?:ko|tak|tareekh|کو|تک|تاریخ)`,
  ].join('|'),
  // "iPhone 13 128" is no 13,128.
  memory: String.raw`\d\d? (?:64|128|256|512)(?: ?gb)?`,
  // Of the price, and not of what was paid: "50,000 me diya", "Discount: 500".
  ofPrice: `${amountPattern} (?:me|mein|m|ka|ki) di(?:y[ae])?|discount|commission|kam|extra|alag|short`,
  sum: amountPattern,
  // Of the phone, however much it sounds like money.
  ofPhone: [
    `(?:no )?(?:${goods})(?: (?:${nahi}|not|${rest}|baad|pending|paid|mein|hai|approved))*`,
    String.raw`\d+ (?:months?|mahin[aey]|days?|din|weeks?|haft[aey]+|saal|years?)`,
    'checked|checking|(?:full|sab|days?|din|week) check|check (?:ok|ho|k[ai]?r|k[ai]|war|gu?ar)|چیک (?:ک[ری]|وار|ہو)',
    'data transfer|jazz ki|nokia \\d+|cash memo',
  ].join('|'),
  clear: `(?:no|zero|0|nil|koi|kuch|کوئی|کچھ) (?:${udhaar}|${rest}|hisaa?b)(?: (?:${nahi}))?|(?:${udhaar}|${rest}|hisaa?b) (?:(?:koi|kuch) )?(?:clear|nil|zero|khatam|complete|صاف|ختم|${nahi})`,
  lending: 'len ?-?den|lending|qarz|قرض|لین ?دین',
  purchase: 'purchased?|bought|buy|khar(?:e?ed|id)[aei]?|خرید(?:[اےی]|اری)?',
  sale: 'sale|sold|sell|bech[aei]|farokht|فروخت|سیل(?! پیک)',
  later: [
    'kal|pars[ou]+n?|agl[aei]y?|next|haft[aey]+|baad|later|tomorrow|week|mahin[aey]|will|(?:mon|tues|wednes|thurs|fri|satur|sun)day|eid|salary|jumm?a|pehli|pending|on delivery|cod|bounced?|fail(?:ed)?|cancel(?:led)?|unpaid',
    String.raw`(?:\p{L}+ )?g[aei]|(?:de|ho|aa) ?(?:ga|gi|ge)|\p{L}+[eou]n?g[aei]|کل(?! ?\d)|پرسوں|اگل[ایے]|ہفت[ےہ]|بعد|\p{L}+ گ[ایے]|پینڈنگ`,
  ].join('|'),
  part: 'advance|token|half|aa?dh[ai]|ایڈوانس|آدھ[اےی]',
  udhaar: `${udhaar}|credit(?! card)|on account|khat[ae]y?|khaty|likh[aeo]?(?: d[eo])?|[qk]ist(?:on|ein)?|installments?|قسط\\p{L}*|کھات\\p{L}*`,
  rest,
  cheque: 'cheque|check|چیک',
  online: [
    'online|bank|j[aeu]?z+ ?cash|jazz|mobi ?cash|easy ?paisa|ibft|transfer|raast|sadapay|nayapay|آن ?لائن|بینک|جاز ?کیش|ایزی ?پیسہ|ٹرانسفر',
    // What only a transfer has.
    'hbl|ubl|mcb|meezan|alfalah|allied|abl|bop|account|screenshot|(?:tid|trx|txn)(?:[ .:#-]*\\d+)?',
  ].join('|'),
  cash: 'cash|naqa?d|نقد|کیش',
  received:
    'received|recieved|rcvd|w[au]so+li?|mil[aei]?|mil ga(?:y[aei]|i)|aa? ?ga?y[aei]|aaye|وصولی?|مل[ےی]?|مل گئ[ےی]',
  paid: 'paid|adaigi|ada|gave|ادا|ادائیگی',
  gave: '(?:de |kar |bhej )?di(?:y?[ae])?|given|lent|(?:دے )?دی[ےا]?',
  took: '(?:le )?li(?:y[ae])?|took|taken|borrowed|(?:لے )?لی[ےا]?',
  moved: '(?:ho )?ga(?:y[aei]|i)|ho|kiy[ae]|bhej[ae]?|ہو|گئ[ےی]|گیا|کی[ےا]',
  done: 'done|ok|clear|complete|mukamm?al|مکمل|[✅✔]',
  all: 'fully?|all|sab|saa?r[aie]|p(?:oo|u)r[aie]|yes|haa?n|پور[اےی]|سار[اےی]|ہاں',
  // "Do lakh 50 hazar" is no 50,000.
  number:
    'do|teen|cha+r|pa+nch|sa+[rd]h[aeiy]+|sawa|pa?[ou]n[ae]y?|de+rh|dha+i|(?:sa+re|ساڑھے|سوا|ڈیڑھ|ڈھائی|دو|تین|چار|پانچ)(?= ?\\d)',
  none: `nil|none|zero|nothing|n/a|(?:kuch|koi|کوئی|کچھ) (?:${nahi})`,
  not: `not|no|na|${nahi}|[❌✖✗✘]|🚫`,
  asked: '[?؟]',
  pay: 'pa[iy]s[ae]y?|pay|payment|amount|raqam|پیس[ےہا]|پیمنٹ|رقم',
  back: 'wap[ai]?si?|return|returned|refund|واپسی?',
  by: 'n[ey]|nay|نے',
  to: 'k[ea]y? liye|ko|to|کے لیے|کو',
  from: 'se|sy|from|سے',
  // They say nothing of the money.
  filler:
    'by|in|is|was|has|been|only|sirf|bas|final|total|fixed|abhi|ab|aaj|mein|me|ka|ki|ke|hai|hain|kar|bhi|pe|par|and|aur|or|status|spot|counter|hand|ji|wala|on|at|via|date|tareekh|till|tak|entry|rs|آج|کی|میں|ہے|ہیں|اور|صرف|بذریعہ|کل',
  word: String.raw`[\p{L}\p{N}][\p{L}\p{M}\p{N}]*`,
}

/** Words of one meaning for the tables, and what single ones tell. */
export type Meaning = keyof typeof vocabulary | 'way' | 'few' | 'past'
export interface Word {
  means: Meaning
  method?: EntryMethod
  amount?: number
  day?: Day
}

const whole = (spellings: string) => `(?:${spellings})(?![\\p{L}\\p{N}])`
/** Reads a text in small letters word by word, by what each means. */
export function readerOf<Name extends string>(vocabulary: Record<Name, string>) {
  const names = Object.keys(vocabulary) as Name[]
  const all = new RegExp(names.map((name) => `(?<${name}>${whole(vocabulary[name])})`).join('|'), 'gu')
  return (text: string) =>
    [...text.matchAll(all)].map(({ 0: said, groups }) => ({
      said,
      means: names.find((name) => groups![name] !== undefined)!,
    }))
}
const read = readerOf(vocabulary)
/** "12k 15 jan", "50,000 0300 1234567": the second number is no part of the sum. */
const ofNoSum = new RegExp(
  `(^|[^\\p{L}\\d.,])(${whole([vocabulary.phone, vocabulary.day, vocabulary.memory].join('|'))})`,
  'gu',
)

/** What a text says, word by word. */
export function wordsOf(text: string): Word[] {
  const plain = withoutImeis(foldDigits(text.toLowerCase()))
    .replace(/\s+/g, ' ')
    .replace(/(\d)[٬،](?=\d)/g, '$1,')
    .replace(/(\d)(?=cash|online)/g, '$1 ')
    .replace(ofNoSum, '$1;$2;')
  return read(plain).map(({ said, means }) => {
    if (means === 'sum') return sumOf(said)
    if (means === 'day') return dayOf(said)
    return means === 'cash' || means === 'online' || means === 'cheque'
      ? { means: 'way', method: means }
      : { means }
  })
}

const withoutImeis = (text: string) =>
  findImeis(text).reduce((rest, imei) => rest.replace(new RegExp([...imei].join('[\\s-]*')), ';'), text)

/** Dealers also write 20 for 20,000. "150,00" is a slip, and a long number that isn't round is that of a cheque or an account. */
function sumOf(said: string): Word {
  const amount = parseAmount(said)
  if (amount === 0) return { means: 'none' }
  if (amount === undefined || /,00$/.test(said) || /^\d{5,}[1-9]$/.test(said)) return { means: 'slip' }
  return { means: amount < 1_000 ? 'few' : 'sum', amount: Math.round(amount) }
}

/** Without its year it is the nearest one of that name. */
function dayOf(said: string): Word {
  const today = localDate()
  const [last, next] = [parseDay(said, { until: today }), parseDay(said, { from: today })]
  const day = last && next && daysBetween(last, today) < daysBetween(today, next) ? last : next
  if (!day) return { means: 'slip' }
  if (day === today) return { means: 'filler' }
  return day > today ? { means: 'day', day } : { means: 'past' }
}

export const isOneOf =
  (...meanings: Meaning[]) =>
  ({ means }: Word) =>
    meanings.includes(means)

export const clausesOf = (text: string) => text.split(/[,;،۔(](?!\d)|\.\s/).map(wordsOf)

/** The one test of what matters: unread, such a line is marked, and leaves it open what was paid. */
export const speaksOfMoney = (text: string) => clausesOf(text).some(isOfMoney)
export const isOfMoney = (words: Word[]) => {
  const says = (...meanings: Meaning[]) => words.some(isOneOf(...meanings))
  const hasMoved = says('moved', 'gave', 'took', 'received', 'paid')
  return (
    says('sum', 'ofPrice', 'way', 'udhaar', 'lending', 'pay', 'later', 'part', 'day') ||
    (says('rest') && says('few', 'slip')) ||
    (hasMoved && !says('ofPhone') && (says('not') || !says('word', 'memory', 'phone', 'few')))
  )
}

const mobileNumber = new RegExp(String.raw`(?:^|\D)(?:${mobile})(?!\d)`)

/** Two phone numbers are whose? */
export const saysMoreNumbers = (text: string) => withoutImeis(foldDigits(text)).replace(/\D/g, '').length > 14

/** As 03001234567, however it was written. Of several the first. */
export function findMobileNumber(text: string): string | undefined {
  // The end of an IMEI looks like a number once in ten times, and so does that of a mistyped one.
  const [, whole, bare] = withoutImeis(text).match(mobileNumber) ?? []
  const number = whole ?? bare
  return number && `0${number.replace(/\D/g, '')}`
}

const isNumber = (value: string) => /^\+?[\d\s()-]+$/.test(foldDigits(value))

/**
 * Whose number it is decides whose khata is meant. So it counts from any keyboard and country, and also with a digit too few:
 * passed over, it would leave that to his name, and the money might go to a namesake.
 */
export function findNumberOfPerson(value: string): string | undefined {
  const number = foldDigits(value)
  const isWhole = isNumber(value) && /^\d{7,14}$/.test(number.replace(/\D/g, ''))
  return isWhole ? phoneForApi(number) : findMobileNumber(number)
}
