import { findImeis } from '../../../contract/typed/imeis.ts'
import { isValidPhone } from '../../foundation/format/index.ts'
import { type Facts, factsOf } from './facts.ts'
import { detectEntryKind, isHeading } from './kinds.ts'
import type { Field } from './labels.ts'
import { type Line, linesOf } from './lines.ts'
import { baseOf, type EntryKind, type EntryValues, isTrade, restOf } from './message.ts'
import { has, hasOnly, speaksOfMoney, wordsOf } from './words.ts'

export interface ParsedEntry extends EntryValues {
  kind: EntryKind | null
  imeis: string[]
  /** The lines of the message that weren't understood. */
  unknown: string[]
  /** One of the unread lines may change the entry, so the screen highlights them. */
  isUnclear?: true
  storage?: string
  ram?: number
}

/**
 * Reads a message that was written by the app, filled into a blank form, or typed freely. `chosen`: the kind, if the user has
 * chosen it by hand.
 *
 * The message is split into lines (`lines.ts`), and the facts in each line are read (`facts.ts`). If two lines contradict each
 * other, the first one counts, and the other is listed as not read, like all lines that aren't understood. If such a line is
 * about money, only an amount that another line names counts as paid.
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
  // The note is shown as it is, but it may also be about money.
  const notes = lines.filter(({ field }) => field === 'note')
  const entry = complete(told, kind, [...unreadIn(told), ...notes].some(concernsPayment))
  const unread = unreadIn(entry)
  const isPaymentTold = (told.amount ?? told.hasPaid ?? told.owes) !== undefined
  const isUnclear = notes.some(concernsPayment) || unread.some((line) => !isHarmless(line, isPaymentTold))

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

/**
 * Whether a second message starts here that was copied along with the first: it has another sender, a second heading, or another
 * customer.
 */
function startsNextMessage(line: Line, before: Line[]): boolean {
  const isBill = ({ field, words }: Line) =>
    !field && isHeading(words) && has(words, 'sale', 'purchase', 'lending')
  const senderOf = ({ text }: Line) => text.replace(/^.*?(\]| -)/, '')
  if (line.field === 'sent')
    return before.some((one) => one.field === 'sent' && senderOf(one) !== senderOf(line))
  if (line.field === 'person')
    return before.some(({ field, value }) => field === 'person' && value !== line.value)
  return isBill(line) && before.some(isBill)
}

/** Finds the kind of entry. `null`: the message names none or several, so the user must choose. */
function findKind(lines: Line[]): EntryKind | null {
  // In a message about a phone and its price, "paise mil gaye" (money received) describes the sale. It isn't a payment of its
  // own.
  const isBill = lines.some(({ field }) => field && billFields.includes(field))
  const kindsIn = (lines: Line[]) =>
    lines
      .map(({ text }) => detectEntryKind(wordsOf(text)))
      .filter((kind) => kind && !(isBill && (kind === 'received' || kind === 'paid')))
  const firstLabel = lines.findIndex(({ field }) => field && field !== 'sent')
  // Look for the kind above the first label, then in other sentences, then in labels such as "Received from: Kashif".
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
 * Whether a phone number belongs to somebody else than the customer. It belongs to the name above it, which may be that of a
 * guarantor, a salesman or the shop.
 */
function isNumberOfAnother(lines: Line[], at: number): boolean {
  const isCustomer = ({ field }: Line) => field === 'person' || field === 'from' || field === 'to'
  const isName = (line: Line) =>
    isCustomer(line) ||
    line.field === 'by' ||
    (!line.field &&
      has(line.words, 'unknown', 'method') &&
      hasOnly(line.words, 'unknown', 'chatter', 'method'))
  const isNumber = lines[at]!.field === 'phone' || isValidPhone(lines[at]!.text)
  const above = lines.slice(0, at).findLast(isName)
  return isNumber && !!above && !isCustomer(above) && lines.filter(isName).length > 1
}

/**
 * Derives the values that no line of the message contains. A bill counts as paid in full, unless a line says otherwise, or a line
 * that wasn't understood may be about its payment.
 */
function complete(told: Facts, kind: EntryKind | null, isPaymentOpen: boolean): Facts {
  if (kind && !isTrade(kind)) {
    // Use "Total: 5,000" as the amount, unless a line that wasn't understood may contain the amount.
    const amount = told.amount ?? (isPaymentOpen ? undefined : told.price)
    return { ...told, amount, price: told.price && amount }
  }
  const base = baseOf(kind, told as EntryValues)
  const paidOfRest = told.udhaar === undefined ? undefined : Math.max(0, (base ?? 0) - told.udhaar)
  const paid = told.paid ?? paidOfRest ?? ((told.owes ?? isPaymentOpen) ? 0 : undefined)
  const rest = restOf(base, paid)
  return {
    ...told,
    paid,
    udhaar: told.udhaar && (rest ?? 0),
    // `undefined` if the message contains a paid amount but no price: nobody knows then whether the whole bill was paid.
    hasPaid: base === undefined && paid ? undefined : paid !== 0,
    owes: !!rest || paid === 0,
  }
}

/** Whether an unread line may be about the payment. */
const concernsPayment = ({ field, words }: Line) =>
  speaksOfMoney(words) || ['price', 'total', 'cost', 'amount', 'mobile', 'due'].includes(field ?? '')

/**
 * Whether a line that wasn't understood can stay without a highlight. If no other line mentions the payment, a sentence with
 * unknown words must be highlighted, because it may be about the payment.
 */
function isHarmless({ field, text, words }: Line, isPaymentTold: boolean): boolean {
  if (speaksOfMoney(words) || has(words, 'number')) return false
  if (field) return deviceFields.includes(field)
  return isPaymentTold ? !text.includes(':') : has(words, 'chatter') && !has(words, 'unknown')
}
/**
 * Fields of the phone. A line such as "Condition: 9/10" or "Battery: ok" isn't understood, but the user sees in the form that the
 * field is empty.
 */
const deviceFields: Field[] = ['condition', 'battery', 'storage', 'ram']
