import { foldDigits } from '../../../contract/search.ts'
import { parseAmount } from '../../../contract/typed/amounts.ts'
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
  /** The line begins one of several messages that were copied together. */
  startsMessage?: boolean
  /** What the line says. `undefined`: the line wasn't understood. */
  values?: ParsedValues | undefined
}

/** Reads a message from the shop's group. `chosenKind`: the kind of entry, if the user has chosen it. */
export function parseEntryMessage(text: string, chosenKind?: EntryKind): ParsedEntry {
  const allLines = parseLines(text)
  // People sometimes copy several messages together. Only the first entry is read.
  const [, nextEntryStart] = allLines.filter(startsEntry)
  const firstEntryLines = nextEntryStart ? allLines.slice(0, allLines.indexOf(nextEntryStart)) : allLines
  const kind = chosenKind ?? findKind(firstEntryLines)
  // People fill in both amounts of a len-den: "Diye: 0" (gave), "Liye: 2,500" (took). Ignore the zero.
  const filledLines =
    kind === 'lending' ? firstEntryLines.filter(({ value }) => parseAmount(value) !== 0) : firstEntryLines
  const lines = rejectContradictions(
    kind,
    renameAmount(kind, filledLines).map((line) => ({ ...line, values: interpretLine(line) })),
  )
  const values = mergeValues(lines)
  const unreadLines = [...lines, ...allLines.slice(firstEntryLines.length)].flatMap((line) =>
    line.values ? [] : line.text,
  )
  const unlabelledTexts = lines.flatMap(({ field, text }) => (field || detectEntryKind(text) ? [] : text))
  const phone = unlabelledTexts.map(findMobileNumber).find(Boolean)
  const agreedAmount = getAgreedAmount(kind, values)
  return {
    ...(phone && { phone }),
    ...(values.mobile && parsePhoneDetails(values.mobile)),
    // "Udhaar: 10,000" also says how much was paid.
    ...(agreedAmount !== undefined &&
      values.udhaar !== undefined && { paid: Math.max(0, agreedAmount - values.udhaar) }),
    ...(kind === 'lending' && values.amount && !unreadLines.length && findDirection(filledLines, values)),
    ...values,
    kind,
    imeis: [...new Set(lines.flatMap((line) => findImeis(line.text)))],
    unknown: unreadLines,
  }
}

/** An entry starts with a heading, or with a message whose first line names the kind of entry: "Sold iPhone 13". */
const startsEntry = ({ field, value, startsMessage }: Line) =>
  !field && (isHeading(value) || (startsMessage && detectEntryKind(value)))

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
    .map((line) => line.trim())
    .map((line) => ({
      ...parseLine(line.replace(senderPattern, '')),
      startsMessage: senderPattern.test(line),
    }))
    // "Paid: ❌" and "Paid: -" say something, but a line of emojis without a label is only decoration.
    .filter(({ field, value }) =>
      (field === 'paid' ? /./ : field ? /[\p{L}\d\p{So}]/u : /[\p{L}\d]/u).test(value),
    )

function parseLine(text: string): Line {
  const [, label = '', value = ''] = /^([^:=–-]{1,30}?)\s*[:=–-]\s*(.*)$/.exec(text) ?? []
  const field = findField(label)
  // "SALE:" is a heading, although "Sale: 50,000" is a price.
  if (!field || (!value && isSaleOrPurchase(detectEntryKind(label)))) return { text, value: text }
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
function renameAmount(kind: EntryKind | null, lines: Line[]): Line[] {
  if (!kind || kind === 'sale') return lines
  // `diya` (given) and `liya` (taken) are the amounts of a len-den. "Total: 85,000" next to "Baqi: 65,000" (remaining) isn't the
  // amount of a payment.
  const amountFields: MessageField[] =
    kind === 'purchase' ? ['cost', 'price'] : ['amount', 'diya', 'liya', 'paid', 'udhaar', 'price']
  const usedField = amountFields.find((label) => lines.some(({ field }) => field === label))
  const isRenamed = usedField === 'paid' || usedField === 'price'
  return lines.map((line) =>
    isRenamed && line.field === usedField ? { ...line, field: amountFields[0] } : line,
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
  const mergedValues: ParsedValues & Record<string, unknown> = { ...mergeValues(lines) }
  const unclearFields = lines.flatMap(({ values = {} }) =>
    Object.entries(values).flatMap(([name, value]) => (mergedValues[name] === value ? [] : name)),
  )
  // Two lines with the same amount are two payments: "Advance: 25,000", "Cash: 25,000".
  const isRepeated = (name: 'paid' | 'amount') =>
    lines.filter(({ values }) => values?.[name] !== undefined).length > 1
  unclearFields.push(...(['paid', 'amount'] as const).filter(isRepeated))
  // With two names, nobody knows whose phone number it is.
  if (unclearFields.includes('person')) unclearFields.push('phone')
  const { paid, udhaar, amount } = mergedValues
  const total = getAgreedAmount(kind, mergedValues)
  if (
    total !== undefined &&
    paid !== undefined &&
    (udhaar === undefined ? paid > total : paid + udhaar !== total)
  )
    unclearFields.push('price', 'cost', 'paid', 'udhaar')
  // Dealers write 40 for 40,000.
  const partialAmount = paid ?? udhaar
  if (total && partialAmount && partialAmount * 1_000 <= total) unclearFields.push('paid', 'udhaar')
  // "Amount: 50,000" in a sale may be its price, or what was paid.
  if (kind === 'sale') unclearFields.push('amount', 'cost', 'asking')
  else if (kind === 'purchase') unclearFields.push('price', 'amount')
  else if (kind) {
    unclearFields.push('price', 'udhaar')
    if (paid !== undefined && paid !== amount) unclearFields.push('amount', 'paid')
    // "20,000 cash" or "Online: 3,000" is another payment, but "Easypaisa 0300 1234567" isn't.
    const isOtherPayment = ({ field, text }: Line) =>
      !field && !findMobileNumber(text) && parseValue('amount', text)?.method
    if (lines.some(isOtherPayment)) unclearFields.push('amount')
  }
  return lines.map((line) =>
    line.values && unclearFields.some((name) => name in line.values!) ? { ...line, values: undefined } : line,
  )
}

/** Finds out whether the shop has lent or borrowed, if no label says it. */
function findDirection(lines: Line[], { note, hasUnreadWords }: ParsedValues): Pick<ParsedValues, 'lendDir'> {
  if (lines.some(({ text }) => /\b(liya|took|taken)\b|لیا/i.test(text))) return { lendDir: 'in' }
  // A note, "From: Ali", "Ali ne" (by Ali) or "Jama: 5,000" (paid in) may mean that the other person gave the money.
  const isUnclear = lines.some(({ field, text }) => field === 'paid' || /^from\b|\bne\b/i.test(text))
  return isUnclear || hasUnreadWords || note !== undefined ? {} : { lendDir: 'out' }
}
