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
  /** The lines that were not read. */
  unknown: string[]
  /** One of them may change the entry: the desk marks them. */
  isUnclear?: true
  storage?: string
  ram?: number
}

/**
 * Reads a message, whether the desk wrote it, somebody filled in a blank form, or typed it his own way. `chosen`: its kind, picked
 * by hand.
 *
 * A message is split into lines (`lines.ts`), and each line tells facts (`facts.ts`). The first line that tells a fact counts. A
 * line isn't read if it isn't understood, or says something else than the finished entry. If such a line is about money, only what
 * another line says counts as paid.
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
  // A note is shown as it is, and may be about money, too.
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

/** Whether another message begins, copied with the first one: by another sender, with a second heading, or for another customer. */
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

/** Finds the kind that a message tells. Null: it tells none or two, and the desk asks. */
function findKind(lines: Line[]): EntryKind | null {
  // "Paise mil gaye" (money received) beside a phone and its price is said of a sale.
  const isBill = lines.some(({ field }) => field && billFields.includes(field))
  const kindsIn = (lines: Line[]) =>
    lines
      .map(({ text }) => detectEntryKind(wordsOf(text)))
      .filter((kind) => kind && !(isBill && (kind === 'received' || kind === 'paid')))
  const firstLabel = lines.findIndex(({ field }) => field && field !== 'sent')
  // A heading stands above the first label. Without one, other sentences count, and then "Received from: Kashif".
  const told = [
    lines.slice(0, firstLabel < 0 ? undefined : firstLabel),
    lines.filter(({ field }) => !field),
    lines.filter(({ field }) => field === 'from' || field === 'to'),
  ]
  const [kind = null, another] = new Set(told.map(kindsIn).find(({ length }) => length))
  return another ? null : kind
}
const billFields: Field[] = ['mobile', 'imeis', 'cost', 'price', 'salePrice']

/** A phone number belongs to the name above it: that of a guarantor, a salesman or the shop isn't the customer's. */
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

/** Works out what no line says. A bill was paid in full, unless a line says otherwise or its payment is open. */
function complete(told: Facts, kind: EntryKind | null, isPaymentOpen: boolean): Facts {
  if (kind && !isTrade(kind)) {
    // "Total: 5,000" is the amount, unless another line may be.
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
    // Without a price nobody knows what a sum has paid.
    hasPaid: base === undefined && paid ? undefined : paid !== 0,
    owes: !!rest || paid === 0,
  }
}

/** Whether an unread line leaves open what was paid. */
const concernsPayment = ({ field, words }: Line) =>
  speaksOfMoney(words) || ['price', 'total', 'cost', 'amount', 'mobile', 'due'].includes(field ?? '')

/** Whether an unread line needs no mark. While no other line tells the payment, a sentence in unknown words may be about it. */
function isHarmless({ field, text, words }: Line, isPaymentTold: boolean): boolean {
  if (speaksOfMoney(words) || has(words, 'number')) return false
  if (field) return deviceFields.includes(field)
  return isPaymentTold ? !text.includes(':') : has(words, 'chatter') && !has(words, 'unknown')
}
/** "Condition: 9/10" and "Battery: ok" describe the phone: whoever saves the entry sees that these fields are empty. */
const deviceFields: Field[] = ['condition', 'battery', 'storage', 'ram']
