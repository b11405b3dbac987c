import { foldDigits } from '../../../contract/search.ts'
import { parseAmount } from '../../../contract/typed/amounts.ts'
import { parseDay } from '../../../contract/typed/days.ts'
import { findImeis } from '../../../contract/typed/imeis.ts'
import { isLandline } from '../../../contract/typed/phones.ts'
import { isValidPhone, localDate, phoneForApi } from '../../foundation/format/index.ts'
import { newPartyFromSearch } from '../../parties/newParty.ts'
import { detectCondition, detectPtaStatus, readRamStorage } from './device.ts'
import { type EntryField, fieldInEntry } from './labels.ts'
import type { Line } from './lines.ts'
import { type EntryKind, type EntryMethod, type EntryValues, isTrade } from './message.ts'
import { has, hasOnly, isAboutMoney, type Meaning, type Word } from './words.ts'

/*
 * Reads the facts in a single line. A line is read completely or not at all, because a single word can reverse its meaning:
 * "20,000 diye" (gave 20,000), "20,000 nahi diye" (hasn't given 20,000).
 */

export type Facts = { [Name in Exclude<keyof EntryValues, 'imeis'>]?: EntryValues[Name] | undefined } & {
  storage?: string | undefined
  ram?: number | undefined
  /** For a bill. `hasPaid`: some money was paid. `owes`: some money is still unpaid. */
  hasPaid?: boolean | undefined
  owes?: boolean | undefined
}

/** Returns the facts in a line, for an entry of this kind. `undefined`: the line wasn't understood. */
export function readFacts({ text, field, value, words }: Line, kind: EntryKind | null): Facts | undefined {
  const entryField = field && fieldInEntry(kind, field)
  if (entryField === null) return
  // A payment may really be 300 rupees, but a phone for "300" costs 300,000.
  const isPayment = kind !== null && !isTrade(kind)
  const adjustedWords = words.map((word) =>
    isPayment && word.meaning === 'few' && word.amount! >= 100 ? { ...word, meaning: 'sum' as const } : word,
  )
  if (entryField && entryField in moneyRules)
    return applyMoneyRule(moneyRules[entryField as keyof typeof moneyRules], adjustedWords)
  if (entryField) return textReaders[entryField as keyof typeof textReaders](value, words)
  if (isValidPhone(text)) return { phone: phoneForApi(text) }
  return readSentence(adjustedWords, kind)
}

// ---- Money

/** The facts that were found in a line about money. */
interface MoneyDetails {
  sum: number | undefined
  method: EntryMethod | undefined
  due: string | undefined
  says: (...meanings: Meaning[]) => boolean
}
interface MoneyRule {
  /** The meanings that the words of this kind of line can have. A line that contains a word with another meaning isn't read. */
  allowedMeanings: Meaning[]
  toFacts: (details: MoneyDetails) => Facts | undefined
}

const createAmountRule = (name: 'price' | 'cost' | 'asking' | 'amount'): MoneyRule => ({
  allowedMeanings: ['sum', 'method'],
  toFacts: ({ sum, method }) => (sum ? { [name]: sum, method } : undefined),
})
export const laterMeanings: Meaning[] = ['later', 'promised', 'period', 'day']
const movedMeanings: Meaning[] = ['paid', 'received', 'gave', 'took']

const moneyRules = {
  price: createAmountRule('price'),
  cost: createAmountRule('cost'),
  asking: createAmountRule('asking'),
  amount: createAmountRule('amount'),
  /** Lines about money that was paid: "Paid: 20,000 cash", "Paise mil gaye" (money received), "Cash". */
  paid: {
    allowedMeanings: ['sum', 'method', 'money', 'part', 'all', 'clear', 'done', 'not', ...movedMeanings],
    toFacts({ sum, method, says }) {
      const isPayment = says('money', 'part', ...movedMeanings)
      // "Full nahi diya" (hasn't given all) and "cash nahi diya" (hasn't given cash) don't say that nothing was paid.
      const isNothingPaid =
        isPayment && (sum === 0 || (!sum && !method && !says('part', 'all', 'clear', 'done')))
      if (says('not')) return isNothingPaid ? { paid: 0, hasPaid: false, method } : undefined
      // "41,000 ok" may be the price, and "advance" alone doesn't say how much was paid.
      if (sum ? !isPayment && !method : says('part')) return
      return { paid: sum, hasPaid: true, method, owes: says('all', 'clear') ? false : undefined }
    },
  },
  /** Payments that are still to come: "Paise kal" (money tomorrow), "Payment 15 jan ko" (on 15 January). */
  coming: {
    allowedMeanings: ['money', 'paid', ...laterMeanings],
    toFacts: ({ due, says }) =>
      says('money', 'paid') && says(...laterMeanings) ? { hasPaid: false, owes: true, due } : undefined,
  },
  /** Words next to "baqi" (remaining): "30,000", "5 jan ko" (on 5 January), "nil". */
  rest: {
    allowedMeanings: ['sum', 'money', 'all', 'clear', 'not', ...laterMeanings],
    toFacts({ sum, due, says }) {
      const isLater = says(...laterMeanings)
      // "Baqi kal" (the rest tomorrow) implies that something was paid. Another line must say how much.
      if (!says('not', 'clear'))
        return { udhaar: sum, owes: true, due, hasPaid: !sum && isLater ? true : undefined }
      // These don't say that everything is paid: "baqi kal clear karega" (will clear the rest tomorrow), "baqi clear nahi" (the
      // rest isn't cleared).
      return sum || isLater || (says('not') && says('all', 'clear')) ? undefined : { owes: false }
    },
  },
} satisfies Record<string, MoneyRule>

function applyMoneyRule({ allowedMeanings, toFacts }: MoneyRule, words: Word[]): Facts | undefined {
  const sums = words.flatMap(({ amount }) => amount ?? [])
  const methods = new Set(words.flatMap(({ method }) => method ?? []))
  // "Cheque HBL" names one payment method, not two.
  if (methods.has('cheque')) methods.delete('online')
  // Read a line only if all of its words are known, and if it contains at most one amount and one payment method.
  if (!hasOnly(words, ...allowedMeanings, 'by', 'to', 'from') || sums.length > 1 || methods.size > 1) return
  return toFacts({
    sum: sums[0],
    method: [...methods][0],
    due: words.find(({ day }) => day)?.day,
    says: (...meanings) => has(words, ...meanings),
  })
}

/** Reads a payment, such as "20,000 cash baqi kal" (the rest tomorrow). */
function readPayment(words: Word[]): Facts | undefined {
  if (!has(words, 'rest'))
    return applyMoneyRule(moneyRules.paid, words) ?? applyMoneyRule(moneyRules.coming, words)
  const [paidWords, restWords] = splitAtRest(words)
  if (!paidWords.length) return applyMoneyRule(moneyRules.rest, restWords)
  // "Paid: udhaar" only says that something is left to pay.
  if (!restWords.length && hasOnly(paidWords, 'paid')) return { owes: true }
  // "Cash baqi kal" doesn't say how much was paid, and "5,000 cash baqi" doesn't say whether 5,000 were paid or are left.
  const isClear = has(paidWords, 'sum') && (restWords.length > 0 || has(paidWords, ...movedMeanings))
  const paidFacts = applyMoneyRule(moneyRules.paid, paidWords)
  const restFacts = applyMoneyRule(moneyRules.rest, restWords)
  return isClear && paidFacts && restFacts ? { ...paidFacts, ...restFacts } : undefined
}

/** Splits the words at "baqi" (remaining): those before it say what was paid, those after it what is left. */
function splitAtRest(words: Word[]): [paidWords: Word[], restWords: Word[]] {
  const restIndex = words.findIndex(({ meaning }) => meaning === 'rest')
  const paidWords = words.slice(0, restIndex)
  const restWords = words.slice(restIndex).filter(({ meaning }) => meaning !== 'rest')
  // In "20,000 cash 30,000 baqi" (30,000 remaining), the last amount belongs to "baqi".
  if (!restWords.length && paidWords.at(-1)?.meaning === 'sum') restWords.push(paidWords.pop()!)
  // "30,000 baqi" and "no udhaar" only say what is left.
  const saysWhatWasPaid = has(paidWords, 'method', 'part', 'clear', 'done', ...movedMeanings)
  return saysWhatWasPaid ? [paidWords, restWords] : [[], [...paidWords, ...restWords]]
}

/** Reads a sentence about money. */
function readSentence(words: Word[], kind: EntryKind | null): Facts | undefined {
  // If the shop pays, a sentence with "received" must be about another payment, so it isn't read.
  if ((kind === 'purchase' || kind === 'paid') && has(words, 'received', 'took', 'promised')) return
  // In "SALE cash", the word "sale" is only the heading.
  const sentenceWords = has(words, 'sum') ? words : words.filter(({ meaning }) => meaning !== kind)
  if (!sentenceWords.length) return {}
  if (!kind || isTrade(kind)) {
    // An amount alone on its line is the price of the phone.
    const priceRule = moneyRules[kind === 'purchase' ? 'cost' : 'price']
    return hasOnly(sentenceWords, 'sum') ? applyMoneyRule(priceRule, words) : readPayment(sentenceWords)
  }

  const payment = readPayment([{ meaning: 'money' }, ...sentenceWords])
  if (!payment) return
  const { paid, udhaar, method, due, owes } = payment
  if (kind !== 'lending') return owes || paid === 0 ? undefined : { amount: paid, method }
  const amount = paid ?? udhaar
  // Return no facts for the amount 0, as in "Liya: 0" (took: 0). `undefined` would mean that the sentence wasn't understood.
  if (amount === 0) return {}
  // "Ne 5,000 diye" (gave 5,000) tells what the person on the line above did, not what the shop did. So leave the direction open.
  const isByOther = has(words, 'by')
  const lendDir = isByOther ? undefined : has(words, 'gave') ? 'out' : has(words, 'took') ? 'in' : undefined
  return owes && !amount && !due ? undefined : { amount, method, due, lendDir }
}

// ---- Fields that aren't about money

const undefinedIfEmpty = (facts: Facts) =>
  Object.values(facts).some((value) => value !== undefined) ? facts : undefined

const textReaders: Record<
  Exclude<EntryField, keyof typeof moneyRules>,
  (value: string, words: Word[]) => Facts | undefined
> = {
  mobile(value, words) {
    const pta = detectPtaStatus(value)
    // In "iPhone 11 48", 48 may mean 48,000. In "Mate 60", the number belongs to the name.
    const mayEndWithPrice = words.at(-1)?.meaning === 'few' && /(\d|\bx[rs]?\b).* \d\d+$/i.test(value)
    const isUnclear = mayEndWithPrice || isAboutMoney(words) || has(words, 'number', 'phones')
    if (isUnclear || (/pta/i.test(value) && !pta)) return
    return { mobile: value, ...readRamStorage(value), condition: detectCondition(value), pta }
  },
  person(value, words) {
    if (/^walk[ -]?in( customer)?$/i.test(value)) return {}
    const { name, phone, incompleteNumber, cnic } = newPartyFromSearch(value)
    // "Ali (dost Kashif 0321 7654321)" (Ali, friend of Kashif): the number may belong to either of them.
    const mayNameTwoPeople =
      /[(,،&+/][^)]*\p{L}[^)]*\d{4}/u.test(foldDigits(value)) || /\d{4}/.test(name ?? '')
    return incompleteNumber || mayNameTwoPeople || isAboutMoney(words.slice(1))
      ? undefined
      : { person: name, phone, cnic }
  },
  phone(value) {
    const phone = phoneForApi(value)
    return isValidPhone(phone) || isLandline(phone) ? { phone } : undefined
  },
  cnic: (value) => undefinedIfEmpty({ cnic: foldDigits(value).replace(/[^\d-]/g, '') || undefined }),
  imeis: (value, words) => (findImeis(value).length && hasOnly(words, 'phone', 'chatter') ? {} : undefined),
  condition(value) {
    const condition = detectCondition(value)
    return condition && { condition, pta: detectPtaStatus(value) }
  },
  pta(value, words) {
    const pta = detectPtaStatus(value) ?? detectPtaStatus(`pta ${value}`)
    const isClear = pta !== 'pta_approved' || /pta|approv|yes|haa?n|ok|paid|✅/i.test(value)
    // These are about money: "PTA tax: 2,000", "PTA check ke baad payment" (payment after the PTA check).
    return isClear && !has(words, 'sum', 'money', 'later') ? undefinedIfEmpty({ pta }) : undefined
  },
  battery: (value) => undefinedIfEmpty({ battery: parseAmount(value.replace('%', ''), 0) }),
  ram: (value) => undefinedIfEmpty({ ram: parseAmount(value.replace(/gb$/i, ''), 0) }),
  storage: (value) => ({
    storage: readRamStorage(value).storage ?? (/^\d+$/.test(value) ? `${value}GB` : value),
  }),
  due(value, words) {
    const day = parseDay(value, { from: localDate() })
    // Accept a past due date only as YYYY-MM-DD. The app writes dates like this in its own messages, and the user may paste an
    // old one.
    if (day && (day >= localDate() || day === value)) return { due: day, owes: true }
    // "Due: 30,000" names an amount, not a day.
    const rest = readPayment([{ meaning: 'rest' }, ...words])
    return rest?.udhaar ? rest : undefined
  },
  date(value) {
    const today = localDate()
    const day = parseDay(value) ?? parseDay(value, { until: today })
    if (day === today) return {}
    return day && day > today ? { due: day, owes: true } : undefined
  },
  sent(value) {
    // Some phones write the month first.
    const days = [value, value.replace(/^(\d+)\/(\d+)/, '$2/$1')]
    return days.some((day) => parseDay(day, { until: localDate() }) === localDate()) ? {} : undefined
  },
  // "By: easypaisa" names a payment method, not a person.
  by: (value, words) => (isAboutMoney(words) ? readPayment(words) : { by: value }),
  note: (value) => ({ note: value }),
}
