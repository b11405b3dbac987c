import type { Day } from '../../../contract/days.ts'
import { foldDigits } from '../../../contract/search.ts'
import { amountPattern, parseAmount } from '../../../contract/typed/amounts.ts'
import { parseDay } from '../../../contract/typed/days.ts'
import { findImeis } from '../../../contract/typed/imeis.ts'
import { localDate } from '../../foundation/format/index.ts'
import { brandNames, modelName, phoneDetail } from './device.ts'
import type { EntryMethod } from './message.ts'

const period = String.raw`(?:\d\d? )?(?:days?|din|weeks?|haft[aey]+|months?|mahin[aey]+|years?|saal|دن|ہفت[ےہ]|مہین[ےہ])`

/*
 * The words in messages by their meaning, in English, Roman Urdu and Urdu. If a text matches several meanings, the first one in
 * this list counts.
 */
const vocabulary = {
  /** Phone numbers, accounts, identity cards, mistyped IMEIs. */
  number: String.raw`\+?\d(?:[\s-]*\d){8,}|(?:bank|account|tid|trx|id|no|#)[ .:#]*\d{4}`,
  /** More than one phone: "A15 x 5", "A15 aur Redmi 13C". The price may be for one or for all, or one phone pays for the other. */
  phones: [
    String.raw`.*(?:\d|x[rs])[a-z]* x ?(?:[2-9]|[1-4]\d)$|^\d+ ?x(?= )|\d+ ?(?:pcs|pieces?|sets?|adad|عدد)`,
    String.raw`\d\d?(?= (?:${brandNames}))|[a-z]\d\d(?= [a-z]\d\d)`,
    String.raw`(?:[+&,/>]|with|and|aur|اور)(?= ?(?:[a-z]\d\d|${brandNames}))|exchange(?! nahi)|badl[ae]|بدلے`,
  ].join('|'),
  /** A phone. If somebody gave or took it, it may be a part of the payment: "purana phone diya" (gave the old phone). */
  phone: `${modelName}|mobile|phone|set|موبائل|فون`,
  /** Words that say nothing about people or money, whatever words stand next to them. */
  chatter: [
    `(?:${period} )?(?:ki )?(?:check(?:ing)? )?warranty(?::? ${period})?|${period} (?:ki )?check(?:ing)?`,
    `(?:sim|pta) time(?: ${period})?`,
    phoneDetail,
    'charger|handsfree|cable|cover|glass|panel|display|screen|battery|camera|face ?id|sim|back (?:open|glass)|ڈبہ|چارجر',
    'condition|missing|scratch(?:es)?|minor|original|change|free|sa+th|health|urgent|receipt|laga(?:ya)?|bhi|hu[aie]',
    'no (?:return|exchange)|(?:return|exchange) nahi(?: hoga)?|data transfer|check(?:ing|ed| warranty| kar| ok)',
    String.raw`forwarded|aoa|a?s+alam(?: ?[ou]? ?al\w*kum)?`,
    // "Baqi" alone means "remaining", but Abdul Baqi is a name.
    'shukri?y?a(?: bhai)?|thanks?|jazak ?allah|ma ?sha ?allah|alhamdulillah|شکریہ|abdul ba[qk]i',
  ].join('|'),
  day: [
    String.raw`\d{1,4}[/-]\d\d?[/-]\d+|\d\d?\.\d\d?\.\d+|\d\d?/\d\d?|\d\d? (?:ko|tak|tareekh|کو|تک|تاریخ)`,
    String.raw`\d\d?(?:st|nd|rd|th)?[ -]?(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]*(?:[ -]20\d\d)?`,
  ].join('|'),
  period,
  sum: amountPattern,

  lending: 'len ?-?den|lending|qarz|قرض|لین ?دین',
  purchase: 'purchased?|bought|buy|khar(?:e?ed|id)(?:[aei]|ari)?|خرید(?:[اےی]|اری)?',
  sale: 'sale|sold|sell|bech[aei]|farokht|فروخت|سیل',
  received: 'jama|received|recieved|rcvd|w[au]so+li?|mil[aei]?|aa? ?ga?y[aei]|a+y[aei]|وصولی?|مل[ےی]?',
  /** "Dega" (he will give): somebody still has to pay the shop. */
  promised: '(?:wap[ai]?s kar ?)?d?e ?g[ai]|دے ?گ[ای]',
  paid: 'paid(?: ?now)?|adaigi|ada|ادا|ادائیگی',
  /** The shop gave or took. "Le gaya" means that the other person took something away, so the shop gave it. */
  gave: '(?:de )?di(?:y?[ae])?|de kar|le ga?y[aei]|gave|given|sent|bhej[ae]?|(?:دے )?دی[ےا]?',
  took: '(?:le )?li(?:y?[ae])?|de ga?y[aei]|took|taken|(?:لے )?لی[ےا]?',

  cash: 'cash|na[qk]a?d|نقد|کیش',
  online: [
    'online|bank(?: jama)?|j[ae]z+(?: ?cash)?|easy ?paisa|ibft|transfer|raast|sadapay|nayapay|hbl|ubl|mcb|meezan|alfalah|account',
    'آن ?لائن|بینک|جاز ?کیش|ایزی ?پیسہ|ٹرانسفر',
  ].join('|'),
  cheque: 'cheque|check(?! k)|چیک',

  /** Money that was already owed before this entry: "purana khata" (old khata), "pichla hisaab" (last account). */
  old: '(?:puran|pichl)[aei](?= (?:khat|hisa|udh|ba[qk]))|(?:old|previous)(?= (?:khat|bal))',
  rest: [
    'on account|u[dh]{1,3}a+r(?: pe di[ay]+)?|credit|khat[ae]y?(?: me(?:in)? (?:likh|daal) (?:do|dena))?|ba+[qk]i|baqaya|rest|remaining|bal(?:ance)?|pending|unpaid|short',
    'due|wap[ai]?si|reht[ae]|ادھار|کھات[ےہ]|باقی|بقایا|بیلنس|واپسی',
  ].join('|'),
  /** An installment: "Qist: 8,000" doesn't say how much was paid, or how much is left. */
  qist: 'qist(?:on|ein)?|installments?|قسط(?:یں|وں)?',
  later: [
    'kal|pars[ou]n|agl[aei]|next|baad|later|tomorrow|will|(?:mon|tues|wednes|thurs|fri|satur|sun)day|eid|salary|pehli|jumm?a|itwar|mangal|budh|jum[ae]?rat|subah|sha+m|raat|[dl]en[aei] hain?',
    String.raw`(?:\p{L}*[eiou]n?)?g[aei]|کل(?! ?\d)|پرسوں|اگل[ےیا]|بعد|جمعہ|[دل]ین[اےی] ہ(?:ے|یں)|\p{L}+ گ[اےی]`,
  ].join('|'),
  part: 'advance|token|down ?payment|ایڈوانس',
  all: 'full|all|sab|saa?r[aie]|p(?:oo|u)r[aie]|yes|haan|پور[اےی]|سار[اےی]',
  clear: 'clear|complete|khatam|mukammal|مکمل',
  done: 'done|ok|[✅✔]',
  /** Words that mean "not" or "nothing", such as the dash in "Paid: -". */
  not: 'not?|na?hi?n?|nil|none|zero|نہیں|[❌✖✗✘]|[–-]$',
  /**
   * Words that make the meaning of a line about money unclear, such as an amount in words: "das hazar" (10,000). Such a line is
   * shown to the user as not read.
   */
  doubtful:
    'return(?:ed)?|refund|cancel(?:led)?|bounced?|wap[ai]?s|discount|maa?f|haz+a+r|thousand|la+kh|[ہه]زار|لاکھ|[?؟]',
  /** "Payment ada" (payment made) doesn't say who has paid. */
  money: 'pa[iy]s[ae]y?|payment(?: ada)?|amount|raqam|hisaa?b|پیس[ےہا]|پیمنٹ|رقم|حساب',

  by: 'n[ey]|by|نے',
  to: 'k[ea]y? liye|ko|to|کے لیے|کو',
  from: 'se|from|سے',
  /** Words without a meaning of their own. They are left out. */
  filler: [
    'payment ?method|method|via|mode|tar(?:ee|i)qa|zariya|type|kind|entry|qisam|status|total|only|now|yet|abhi|aaj|(?:kuch|koi)(?= na?hi?n?)',
    'and final|imei(?: ?(?:no|[12]))?|in|is|has|been|hand|mein|me|ki|ke|kar|ho|ga?y[aei]|hai|hain|pe|par|and|aur|on|rs',
    'طریقہ|آج|کل|کی|میں|ہے|ہیں|اور|صرف|(?:کوئی|کچھ)(?= نہیں)|گئ[ےی]',
  ].join('|'),
  unknown: String.raw`[\p{L}\p{N}][\p{L}\p{M}\p{N}]*`,
}

/** What a word in a message can mean. `few` is an amount below 500, by which dealers may mean thousands. */
export type Meaning = keyof typeof vocabulary | 'method' | 'few'
export interface Word {
  meaning: Meaning
  method?: EntryMethod
  amount?: number
  day?: Day
}

const meanings = Object.keys(vocabulary) as (keyof typeof vocabulary)[]
const wordPattern = new RegExp(
  meanings.map((name) => `(?<${name}>(?:${vocabulary[name]})(?![\\p{L}\\p{N}]))`).join('|'),
  'gu',
)

const spaceBeforeDay = new RegExp(` (?=${vocabulary.day})`, 'g')

/** Splits a text into words with their meanings. IMEIs are left out. */
export function parseWords(text: string): Word[] {
  const normalizedText = foldDigits(text.toLowerCase())
    .replace(/\s+/g, ' ')
    .replace(/(\d)[٬،](?=\d)/g, '$1,')
    // "20,000 15 jan" contains an amount and a date, not one number.
    .replace(spaceBeforeDay, ' ; ')
  const withoutImeis = findImeis(normalizedText).reduce(
    (remainingText, imei) => remainingText.replace(new RegExp([...imei].join('[\\s-]*')), ';'),
    normalizedText,
  )
  return [...withoutImeis.matchAll(wordPattern)].flatMap(({ 0: matchedText, groups }): Word[] => {
    const meaning = meanings.find((name) => groups![name] !== undefined)!
    if (meaning === 'filler') return []
    if (meaning === 'sum') return [parseAmountWord(matchedText)]
    if (meaning === 'day') return parseDayWord(matchedText)
    return meaning === 'cash' || meaning === 'online' || meaning === 'cheque'
      ? [{ meaning: 'method', method: meaning }]
      : [{ meaning }]
  })
}

function parseAmountWord(matchedText: string): Word {
  const amount = parseAmount(matchedText)
  // "150,00" is a typing error.
  if (amount === undefined || /,00$/.test(matchedText)) return { meaning: 'doubtful' }
  if (amount === 0) return { meaning: 'not', amount }
  return { meaning: amount < 500 ? 'few' : 'sum', amount: Math.round(amount) }
}

const modelAtStart = new RegExp(`^(?:${modelName})(?![\\p{L}\\p{N}])`, 'iu')
/** Whether a text names a phone, and says nothing about money: "iPhone 12 128gb black". */
export const isPhoneName = (text: string) =>
  modelAtStart.test(text) && hasOnly(parseWords(text), 'phone', 'chatter', 'unknown', 'few')

const priceBehindPhone = new RegExp(
  `((?:^|.*[^\\p{L}\\p{N}])${modelName}(?:[ ,]+(?:${phoneDetail}|${vocabulary.sale}))*)[ ,]+(${amountPattern})`,
  'iu',
)
const priceOfDeal = new RegExp(`(${amountPattern}) me(?:in)?(?= (?:di|li|bech|sold|khar)|$)`, 'iu')
/** Labels prices in sentences: "iPhone 12 93,000", "iPhone 12 @ 93,000", "93,000 mein diya" (gave it for 93,000). */
export const labelPrices = (text: string) =>
  text
    .replace(/@(?= *\d)/, ' Price: ')
    .replace(priceBehindPhone, (match, phone: string, amount: string) =>
      has(parseWords(match), 'sum') && !isAboutMoney(parseWords(phone))
        ? `${phone}\nPrice: ${amount}`
        : match,
    )
    .replace(priceOfDeal, ' Price: $1;')

/** Reads the day on which somebody will pay. Today is ignored, and a past day counts as an unknown word. */
function parseDayWord(matchedText: string): Word[] {
  const today = localDate()
  const day = parseDay(matchedText, { from: today })
  if (day === today) return []
  return [day && day > today ? { meaning: 'day', day } : { meaning: 'unknown' }]
}

export const has = (words: Word[], ...meanings: Meaning[]) =>
  words.some(({ meaning }) => meanings.includes(meaning))
export const hasOnly = (words: Word[], ...meanings: Meaning[]) =>
  words.every(({ meaning }) => meanings.includes(meaning))

/**
 * Whether a text is about money, or about a phone that is a part of the payment. "Charger diya" (gave a charger) isn't, "nahi
 * diye" (hasn't given) and "purana phone diya" (gave the old phone) are.
 */
export const isAboutMoney = (words: Word[]) =>
  has(words, 'sum', 'method', 'money', 'paid', 'received', 'part', 'rest', 'qist', 'later', 'promised') ||
  has(words, 'doubtful') ||
  (has(words, 'gave', 'took', 'phones') && has(words, 'not', 'phone'))
