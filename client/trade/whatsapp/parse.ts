import { findImeis } from '../../../contract/typed/imeis.ts'
import { isValidPhone } from '../../foundation/format/index.ts'
import { type Facts, factsOf } from './facts.ts'
import { detectEntryKind } from './kinds.ts'
import type { Field } from './labels.ts'
import { type Line, linesOf } from './lines.ts'
import { mayChangeEntry } from './marks.ts'
import { baseOf, type EntryKind, type EntryValues, isTrade, restOf } from './message.ts'
import { has, hasOnly, speaksOfMoney, type Word, wordsOf } from './words.ts'

export interface ParsedEntry extends EntryValues {
  kind: EntryKind | null
  imeis: string[]
  /** The lines of the message that weren't understood. */
  unknown: string[]
  /**
   * True if the note, or a line that wasn't understood, may change the person, the amount or the direction of the entry. The
   * screen then shows a warning (`marks.ts`).
   */
  isUnclear?: true
  storage?: string
  ram?: number
}

/**
 * Reads a message. `chosen`: the kind of entry, if the user has chosen it. If two lines contradict each other, the first one
 * counts.
 */
export function parseEntryMessage(text: string, chosen?: EntryKind): ParsedEntry {
  const all = linesOf(text)
  const next = all.findIndex((line, at) => startsNextMessage(line, all.slice(0, at)))
  const lines = next < 0 ? all : all.slice(0, next)
  const kind = chosen ?? findKind(lines)
  const read = all.map((line, at) => ({
    ...line,
    facts: at < lines.length && !isNumberOfAnother(lines, at) ? factsOf(line, kind) : undefined,
  }))
  const told: Facts = Object.assign({}, ...read.map(({ facts = {} }) => defined(facts)).reverse())
  const unreadIn = (entry: Facts) => read.filter(({ facts }) => !facts || !agrees(facts, entry))
  // A note can say something about the payment, such as "baqi kal" (the rest tomorrow).
  const notes = lines.filter(({ field }) => field === 'note')
  const entry = complete(told, kind, [...unreadIn(told), ...notes].some(concernsPayment))
  // The entry leaves out impossible amounts, such as "Paid: 900" for a price of 500. Their lines count as not understood.
  const unread = unreadIn(entry)
  const isUnclear = [...unread, ...notes].some((line) => mayChangeEntry(line, kind, told))

  const { hasPaid, owes, ...values } = defined(entry)
  return {
    ...(values as EntryValues),
    kind,
    imeis: [...new Set(lines.flatMap(({ text }) => findImeis(text)))],
    unknown: [...new Set(unread.map(({ text }) => text))],
    ...(isUnclear && { isUnclear }),
  }
}

const defined = (facts: Facts): Facts =>
  Object.fromEntries(Object.entries(facts).filter(([, value]) => value !== undefined))
const agrees = (facts: Facts, entry: Facts) =>
  Object.entries(defined(facts)).every(([name, value]) => entry[name as keyof Facts] === value)

/** Whether a second message starts at this line. People sometimes copy several messages together. */
function startsNextMessage(line: Line, before: Line[]): boolean {
  const billKinds = ['sale', 'purchase', 'lending'] as const
  const isBill = ({ field, words }: Line) =>
    !field && has(words, ...billKinds) && hasOnly(words, ...billKinds, 'money')
  const senderOf = ({ text }: Line) => text.replace(/^.*?(\]| -)/, '')
  if (line.field === 'sent')
    return before.some((one) => one.field === 'sent' && senderOf(one) !== senderOf(line))
  if (line.field === 'person')
    return before.some(({ field, value }) => field === 'person' && value !== line.value)
  return isBill(line) && before.some(isBill)
}

/** Finds the kind of entry. `null`: the message names none or several, so the user must choose. */
function findKind(lines: Line[]): EntryKind | null {
  // In a message about a phone and its price, "paise mil gaye" (money received) isn't a payment of its own.
  const isBill = lines.some(({ field }) => field && billFields.includes(field))
  const kindsIn = (lines: Line[]) =>
    lines
      .map(({ text }) => detectEntryKind(wordsOf(text)))
      .filter((kind) => kind && !(isBill && (kind === 'received' || kind === 'paid')))
  const firstLabel = lines.findIndex(({ field }) => field && field !== 'sent')
  // Find the words that say whether this is a sale, a purchase or a payment. Search the lines above the first label, then all
  // lines without a label, then labels such as "Received from: Kashif".
  const told = [
    lines.slice(0, firstLabel < 0 ? undefined : firstLabel),
    lines.filter(({ field }) => !field),
    lines.filter(({ field }) => field === 'from' || field === 'to'),
  ]
  const [kind = null, another] = new Set(told.map(kindsIn).find(({ length }) => length))
  return another ? null : kind
}
const billFields: Field[] = ['mobile', 'imeis', 'cost', 'price', 'salePrice']

/**
 * Whether a phone number belongs to somebody else than the customer, because it is below the name of a guarantor, a salesman or
 * the shop.
 */
function isNumberOfAnother(lines: Line[], at: number): boolean {
  if (lines[at]!.field !== 'phone' && !isValidPhone(lines[at]!.text)) return false
  const isCustomer = ({ field }: Line) => field === 'person' || field === 'from' || field === 'to'
  // A phone number below "Easypaisa" may be the number of that account, not the customer's. So treat such a word like a name.
  const hasName = (words: Word[]) =>
    words.some(({ means, method }) => means === 'unknown' || method === 'online')
  const isAnother = ({ field, words }: Line) =>
    field === 'by' || (!field && hasName(words) && hasOnly(words, 'unknown', 'chatter', 'method'))
  const names = lines.filter((line) => isCustomer(line) || isAnother(line))
  const above = lines.slice(0, at).findLast((line) => names.includes(line))
  return names.length > 1 && !!above && isAnother(above)
}

/**
 * Derives the values that no line of the message contains. For example, a bill was paid in full if no line is about the payment.
 */
function complete(told: Facts, kind: EntryKind | null, isPaymentOpen: boolean): Facts {
  if (kind && !isTrade(kind)) {
    // In a message about a payment, "Total: 5,000" is the amount that was paid, unless a line that wasn't understood may contain
    // that amount.
    const amount = told.amount ?? (isPaymentOpen ? undefined : told.price)
    return { ...told, amount, price: told.price && amount }
  }
  const base = baseOf(kind, told as EntryValues)
  const paidOfRest = told.udhaar === undefined ? undefined : Math.max(0, (base ?? 0) - told.udhaar)
  // More than the price can't have been paid: one of the two amounts must be a typing error.
  const paidAmount = told.paid && base && told.paid > base ? undefined : told.paid
  const paid = paidAmount ?? paidOfRest ?? ((told.owes ?? isPaymentOpen) ? 0 : undefined)
  const rest = restOf(base, paid)
  return {
    ...told,
    paid,
    udhaar: told.udhaar && (rest ?? 0),
    // `undefined`: without the price, nobody knows whether the whole bill was paid.
    hasPaid: base === undefined && paid ? undefined : paid !== 0,
    owes: !!rest || paid === 0,
  }
}

/** Whether a note, or a line that the program didn't understand, may be about the payment. */
const concernsPayment = ({ field, words }: Line) =>
  speaksOfMoney(words) || ['price', 'total', 'cost', 'amount', 'mobile', 'due'].includes(field ?? '')
