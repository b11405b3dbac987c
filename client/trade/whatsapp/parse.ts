import { findImeis } from '../../../contract/typed/imeis.ts'
import { isValidPhone } from '../../foundation/format/index.ts'
import { type Facts, readFacts } from './facts.ts'
import { detectEntryKind } from './kinds.ts'
import type { Field } from './labels.ts'
import { type Line, parseLines } from './lines.ts'
import { calculateUnpaid, type EntryKind, type EntryValues, getAgreedAmount, isTrade } from './message.ts'
import { mayChangeEntry } from './warnings.ts'
import { has, hasOnly, isAboutMoney, parseWords, type Word } from './words.ts'

export interface ParsedEntry extends EntryValues {
  kind: EntryKind | null
  imeis: string[]
  /** The lines of the message that weren't understood, and those whose day the user must enter himself. */
  unknown: string[]
  /**
   * True if the note, or a line that wasn't understood, may change the person, the amount or the direction of the entry. The
   * screen then shows a warning (`warnings.ts`).
   */
  isUnclear?: true
  storage?: string
  ram?: number
}

/**
 * Reads a message. `chosenKind`: the kind of entry, if the user has chosen it. If two lines contradict each other, the first one
 * counts.
 */
export function parseEntryMessage(text: string, chosenKind?: EntryKind): ParsedEntry {
  const allLines = parseLines(text)
  const nextMessageIndex = allLines.findIndex((line, index) =>
    startsNextMessage(line, allLines.slice(0, index)),
  )
  const lines = nextMessageIndex < 0 ? allLines : allLines.slice(0, nextMessageIndex)
  const kind = chosenKind ?? findKind(lines)
  const linesWithFacts = allLines.map((line, index) => ({
    ...line,
    facts: index < lines.length && !isOtherPersonsNumber(lines, index) ? readFacts(line, kind) : undefined,
  }))
  const statedFacts: Facts = Object.assign(
    {},
    ...linesWithFacts.map(({ facts = {} }) => omitUndefined(facts)).reverse(),
  )
  const findUnreadLines = (entry: Facts) =>
    linesWithFacts.filter(({ facts }) => !facts || !matchesEntry(facts, entry))
  // A note can say something about the payment, such as "baqi kal" (the rest tomorrow).
  const noteLines = lines.filter(({ field }) => field === 'note')
  const isPaymentUnclear = [...findUnreadLines(statedFacts), ...noteLines].some(mayConcernPayment)
  const entry =
    !kind || isTrade(kind)
      ? deriveBillFacts(statedFacts, kind, isPaymentUnclear)
      : derivePaymentFacts(statedFacts, isPaymentUnclear)
  // The entry leaves out impossible amounts, such as "Paid: 900" for a price of 500. Their lines count as not understood.
  const unreadLines = findUnreadLines(entry)
  const isUnclear = [...unreadLines, ...noteLines].some((line) => mayChangeEntry(line, kind, statedFacts))
  const listedLines = linesWithFacts.filter(
    (line) => unreadLines.includes(line) || (!entry.due && hasUnreadDay(line)),
  )

  const { hasPaid, owes, ...values } = omitUndefined(entry)
  return {
    ...(values as EntryValues),
    kind,
    imeis: [...new Set(lines.flatMap(({ text }) => findImeis(text)))],
    unknown: [...new Set(listedLines.map(({ text }) => text))],
    ...(isUnclear && { isUnclear }),
  }
}

const omitUndefined = (facts: Facts): Facts =>
  Object.fromEntries(Object.entries(facts).filter(([, value]) => value !== undefined))
const matchesEntry = (facts: Facts, entry: Facts) =>
  Object.entries(omitUndefined(facts)).every(([name, value]) => entry[name as keyof Facts] === value)

/**
 * Whether a line says when the rest will be paid, but not on which date: "baqi kal" (the rest tomorrow). Messages are often pasted
 * days later, so the user must enter that day himself.
 */
const hasUnreadDay = ({ field, words }: Line) =>
  (!field || field === 'due') && has(words, 'later', 'period') && !has(words, 'day')

/** Whether a second message starts at this line. People sometimes copy several messages together. */
function startsNextMessage(line: Line, previousLines: Line[]): boolean {
  const billKinds = ['sale', 'purchase', 'lending'] as const
  const isBillHeading = ({ field, words }: Line) =>
    !field && has(words, ...billKinds) && hasOnly(words, ...billKinds, 'money')
  const senderOf = ({ text }: Line) => text.replace(/^.*?(\]| -)/, '')
  if (line.field === 'sent')
    return previousLines.some(
      (previousLine) => previousLine.field === 'sent' && senderOf(previousLine) !== senderOf(line),
    )
  if (line.field === 'person')
    return previousLines.some(({ field, value }) => field === 'person' && value !== line.value)
  return isBillHeading(line) && previousLines.some(isBillHeading)
}

/** Finds the kind of entry. `null`: the message names none or several, so the user must choose. */
function findKind(lines: Line[]): EntryKind | null {
  // In a message about a phone and its price, "paise mil gaye" (money received) isn't a payment of its own. The price may also
  // stand in a sentence above: "A25 bik gaya 47,000 ka" (was sold for 47,000).
  const isBill = lines.some(({ field }) => field && billFields.includes(field))
  const namesPrice = ({ field, words }: Line) =>
    !field && has(words, 'sum') && !hasOnly(words, 'sum', 'method')
  const isPartOfBill = (line: Line) => isBill || lines.slice(0, lines.indexOf(line)).some(namesPrice)
  const detectKinds = (lines: Line[]) =>
    lines.flatMap((line) => {
      const kind = detectEntryKind(parseWords(line.text))
      return kind && !((kind === 'received' || kind === 'paid') && isPartOfBill(line)) ? kind : []
    })
  const firstLabel = lines.findIndex(({ field }) => field && field !== 'sent')
  // Find the words that say whether this is a sale, a purchase or a payment. Search the lines above the first label, then all
  // lines without a label, then labels such as "Received from: Kashif".
  const lineGroups = [
    lines.slice(0, firstLabel < 0 ? undefined : firstLabel),
    lines.filter(({ field }) => !field),
    lines.filter(({ field }) => field === 'from' || field === 'to'),
  ]
  const [kind = null, anotherKind] = new Set(lineGroups.map(detectKinds).find(({ length }) => length))
  // A customer pays the shop: "Payment paid" may mean that he has paid, or that the shop has paid him back.
  const isCustomerPaid = kind === 'paid' && lines.some(({ text }) => /^(cust|ga?ha?k|کسٹمر|گاہک)/i.test(text))
  return anotherKind || isCustomerPaid ? null : kind
}
const billFields: Field[] = ['mobile', 'imeis', 'cost', 'price', 'salePrice']

/**
 * Whether a phone number belongs to somebody else than the customer, because it is below the name of a guarantor, a salesman or
 * the shop.
 */
function isOtherPersonsNumber(lines: Line[], index: number): boolean {
  if (lines[index]!.field !== 'phone' && !isValidPhone(lines[index]!.text)) return false
  const isCustomer = ({ field }: Line) => field === 'person' || field === 'from' || field === 'to'
  // A phone number below "Easypaisa" may be the number of that account, not the customer's. So treat such a word like a name.
  const hasName = (words: Word[]) =>
    words.some(({ meaning, method }) => meaning === 'unknown' || method === 'online')
  const namesOtherPerson = ({ field, words }: Line) =>
    field === 'by' || (!field && hasName(words) && hasOnly(words, 'unknown', 'phone', 'chatter', 'method'))
  const nameLines = lines.filter((line) => isCustomer(line) || namesOtherPerson(line))
  const nearestName = lines.slice(0, index).findLast((line) => nameLines.includes(line))
  return nameLines.length > 1 && !!nearestName && namesOtherPerson(nearestName)
}

/**
 * Derives the amount of a payment or len-den. In such a message, "Total: 5,000" is the amount that was paid, unless a line that
 * wasn't understood may contain that amount.
 */
function derivePaymentFacts(facts: Facts, isPaymentUnclear: boolean): Facts {
  const amount = facts.amount ?? (isPaymentUnclear ? undefined : facts.price)
  return { ...facts, amount, price: facts.price && amount }
}

/** Derives what was paid for a phone, and what is left. If no line is about the payment, everything was paid. */
function deriveBillFacts(facts: Facts, kind: EntryKind | null, isPaymentUnclear: boolean): Facts {
  const agreedAmount = getAgreedAmount(kind, facts as EntryValues)
  const paidBesidesUdhaar =
    facts.udhaar === undefined ? undefined : Math.max(0, (agreedAmount ?? 0) - facts.udhaar)
  // More than the price can't have been paid: one of the two amounts must be a typing error.
  const paidAmount = facts.paid && agreedAmount && facts.paid > agreedAmount ? undefined : facts.paid
  const paid = paidAmount ?? paidBesidesUdhaar ?? ((facts.owes ?? isPaymentUnclear) ? 0 : undefined)
  const unpaid = calculateUnpaid(agreedAmount, paid)
  return {
    ...facts,
    paid,
    udhaar: facts.udhaar && (unpaid ?? 0),
    // `undefined`: without the price, nobody knows whether the whole bill was paid.
    hasPaid: agreedAmount === undefined && paid ? undefined : paid !== 0,
    owes: !!unpaid || paid === 0,
  }
}

/** Whether a note, or a line that the program didn't understand, may be about the payment. */
const mayConcernPayment = ({ field, words }: Line) =>
  isAboutMoney(words) || ['price', 'total', 'cost', 'amount', 'mobile', 'due'].includes(field ?? '')
