import { foldDigits } from '../../../contract/search.ts'
import { findImeis } from '../../../contract/typed/imeis.ts'
import { isValidPhone } from '../../foundation/format/index.ts'
import { findField, type MessageField } from './labels.ts'
import { type EntryKind, getAgreedAmount, isSaleOrPurchase } from './message.ts'
import { type ParsedValues, parsePhoneDetails, parseValue } from './values.ts'
import { detectEntryKind, findMobileNumber, isHeading } from './words.ts'

export interface ParsedEntry extends ParsedValues {
  kind: EntryKind | null
  imeis: string[]
  /** The lines that weren't understood. */
  unknown: string[]
}

interface Line {
  text: string
  /** The field that the line's label names. `undefined`: the line has no known label. */
  field?: MessageField | undefined
  value: string
  /** What the line says. `undefined`: the line wasn't understood. */
  values?: ParsedValues | undefined
}

/** Reads a message from the shop's group. `chosenKind`: the kind of entry, if the user has chosen it. */
export function parseEntryMessage(text: string, chosenKind?: EntryKind): ParsedEntry {
  const allLines = parseLines(text)
  // People sometimes copy several messages together. Only the first entry is read.
  const [, nextEntryStart] = allLines.filter(startsEntry)
  const entryLines = nextEntryStart ? allLines.slice(0, allLines.indexOf(nextEntryStart)) : allLines
  const kind = chosenKind ?? findKind(entryLines)
  const lines = rejectContradictions(
    kind,
    renameAmounts(kind, entryLines).map((line) => ({ ...line, values: interpretLine(line) })),
  )
  const values = mergeValues(lines)
  const unreadLines = [...lines, ...allLines.slice(lines.length)].flatMap((line) =>
    line.values ? [] : line.text,
  )
  const phone = lines.map(({ field, value }) => !field && findMobileNumber(value)).find(Boolean)
  const agreedAmount = getAgreedAmount(kind, values)
  return {
    ...(phone && { phone }),
    ...(values.mobile && parsePhoneDetails(values.mobile)),
    // "Udhaar: 10,000" also says how much was paid, unless a line about it wasn't understood, such as "Paid: 40,000 HBL".
    ...(agreedAmount !== undefined &&
      values.udhaar !== undefined &&
      !lines.some((line) => line.field === 'paid' && !line.values) && {
        paid: Math.max(0, agreedAmount - values.udhaar),
      }),
    ...(kind === 'lending' && values.amount && !unreadLines.length && findDirection(lines, values)),
    ...values,
    kind,
    imeis: [...new Set(lines.flatMap(({ text }) => findImeis(text)))],
    unknown: unreadLines,
  }
}

/** An entry starts with a heading, or with a message whose first line names the kind of entry: "Sold iPhone 13". */
const startsEntry = ({ field, text, value }: Line) =>
  !field && (isHeading(value) || (senderPattern.test(text) && detectEntryKind(value)))

/**
 * WhatsApp puts the time and the sender before each message if several are copied: "[31/12, 5:42 pm] Bilal: ". In an exported chat,
 * it writes "31/12/2026, 5:42 pm - Bilal: ".
 */
const senderPattern = /^(\[[^\]]*\d:\d\d[^\]]*\]|[\d/]+, \d+:\d\d[^:-]*-)[^:]*:\s*/

/** Splits a text into lines, without WhatsApp's formatting marks and the empty fields of a blank form. */
const parseLines = (text: string): Line[] =>
  foldDigits(text)
    // The star in "42500*2" isn't a formatting mark.
    .replace(/\d ?\*(?= ?\d)|[*_~`\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, (match) =>
      match.length > 1 ? match : '',
    )
    .split('\n')
    .map((line) => parseLine(line.trim()))
    // "Paid: ❌" and "Paid: -" say something, but a line of emojis without a label is only decoration.
    .filter(({ field, value }) =>
      (field === 'paid' ? /./ : field ? /[\p{L}\d\p{So}]/u : /[\p{L}\d]/u).test(value),
    )

function parseLine(text: string): Line {
  const message = text.replace(senderPattern, '')
  const [, label = '', value = ''] = /^([^:=–-]{1,30}?)\s*[:=–-]\s*(.*)$/.exec(message) ?? []
  const field = findField(label)
  // "SALE:" is a heading, although "Sale: 50,000" is a price.
  if (!field || (!value && isSaleOrPurchase(detectEntryKind(label)))) return { text, value: message }
  // "Mobile" can also be the label of a phone number.
  return { text, field: field === 'mobile' && isValidPhone(value) ? 'phone' : field, value }
}

/** Returns the kind of the entry. `null`: the message doesn't say it, so the user chooses. */
function findKind(lines: Line[]): EntryKind | null {
  const heading = lines.find(({ field, value }) => (!field || field === 'kind') && detectEntryKind(value))
  const kind = detectEntryKind(heading?.value ?? lines.map(({ value }) => value).join('\n')) ?? null
  // "Received" above a phone isn't a payment, and "Paid: 40,000" is also a line of a sale.
  const hasGoods = lines.some(({ field }) => field === 'mobile' || field === 'imeis' || field === 'cost')
  return isSaleOrPurchase(kind) || (heading && !hasGoods) ? kind : null
}

/** Gives an amount the name that it has in this kind of entry: the price of a purchase is its cost. */
function renameAmounts(kind: EntryKind | null, lines: Line[]): Line[] {
  if (!kind || kind === 'sale') return lines
  const isPurchase = kind === 'purchase'
  // "Total: 85,000" next to "Baqi: 65,000" (remaining) isn't the amount of a payment.
  const amountFields = isPurchase ? ['cost'] : ['amount', 'diya', 'liya', 'paid', 'udhaar']
  const isPriceAmount = !lines.some(({ field = '' }) => amountFields.includes(field))
  return lines.map((line) =>
    (line.field === 'price' && isPriceAmount) || (line.field === 'paid' && !isPurchase)
      ? { ...line, field: isPurchase ? 'cost' : 'amount' }
      : line,
  )
}

/**
 * Returns what a line says. `{}`: the line was understood, but contains no value, such as a heading. `undefined`: the line wasn't
 * understood.
 */
function interpretLine({ field, value }: Line): ParsedValues | undefined {
  if (field && field !== 'kind') return parseValue(field, value)
  if (isHeading(value)) return {}
  if (isValidPhone(value)) return parseValue('phone', value)
  return findImeis(value).length ? parseValue('imeis', value) : undefined
}

const mergeValues = (lines: Line[]): ParsedValues => Object.assign({}, ...lines.map(({ values }) => values))

/**
 * Removes the values of lines that contradict each other or don't fit the kind of entry. These lines then count as not understood,
 * and the user enters their values himself.
 */
function rejectContradictions(kind: EntryKind | null, lines: Line[]): Line[] {
  const mergedValues = mergeValues(lines)
  const { paid, udhaar } = mergedValues
  const total = getAgreedAmount(kind, mergedValues)
  const unclearNames: string[] = []
  if (
    total !== undefined &&
    paid !== undefined &&
    (udhaar === undefined ? paid > total : paid + udhaar !== total)
  )
    unclearNames.push('price', 'cost', 'paid', 'udhaar')
  // "Amount: 50,000" in a sale may be its price, or what was paid.
  if (kind === 'sale') unclearNames.push('amount', 'cost', 'asking')
  else if (kind === 'purchase') unclearNames.push('price', 'amount')
  else if (kind) unclearNames.push('price', 'udhaar')
  // "20,000 cash" or "Online: 3,000" is another payment, but "Easypaisa 0300 1234567" isn't.
  const isOtherPayment = ({ field, value }: Line) =>
    !field && !findMobileNumber(value) && parseValue('amount', value)?.method
  if (lines.some(isOtherPayment)) unclearNames.push('amount')
  const givenValues = lines.flatMap(({ values = {} }) => Object.entries(values))
  const isUnclear = (name: string): boolean => {
    const values = givenValues.flatMap(([otherName, value]) => (otherName === name ? [value] : []))
    // Two lines with the same amount are two payments: "Advance: 25,000", "Cash: 25,000".
    const isContradicted = name === 'paid' || name === 'amount' ? values.length > 1 : new Set(values).size > 1
    // With two names, nobody knows whose phone number it is.
    return isContradicted || unclearNames.includes(name) || (name === 'phone' && isUnclear('person'))
  }
  return lines.map((line) =>
    Object.keys(line.values ?? {}).some(isUnclear) ? { ...line, values: undefined } : line,
  )
}

/** Finds out whether the shop has lent or borrowed, if no label says it. */
function findDirection(lines: Line[], { note }: ParsedValues): Pick<ParsedValues, 'lendDir'> {
  // "Liya: 0" (took) doesn't mean that the shop has borrowed.
  const text = lines.map((line) => (line.field === 'liya' ? '' : line.text)).join('\n')
  if (/\b(liya|took|taken)\b|لیا/i.test(text)) return { lendDir: 'in' }
  // "From: Ali", "Ali ne" (by Ali), "Jama: 5,000" (paid in) or a note may mean that the other person gave the money.
  return note !== undefined || /^(from|jama|وصول)|\bne\b/im.test(text) ? {} : { lendDir: 'out' }
}
