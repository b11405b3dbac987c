import { findImeis } from '../../../contract/typed/imeis.ts'
import { isValidPhone } from '../../foundation/format/index.ts'
import { type Field, fieldInEntry, fieldOfLabel } from './labels.ts'
import { type EntryKind, getAgreedAmount, isTrade } from './message.ts'
import { readPhoneDetails, readValue, type Values } from './values.ts'

export interface ParsedEntry extends Values {
  kind: EntryKind | null
  imeis: string[]
  /** The lines that weren't read. */
  unknown: string[]
}

interface Line {
  text: string
  /** The field that the line's label names. `undefined`: the line has no known label. */
  field?: Field
  value: string
  /** The kind of entry that the line announces, such as "*SALE*". */
  heading?: EntryKind | undefined
}
/** `values`: what the line says. `undefined`: it wasn't read. */
interface InterpretedLine {
  text: string
  values: Values | undefined
}

/** Reads a message of labelled lines. `chosenKind`: the kind of entry, if the user has chosen it. */
export function parseEntryMessage(text: string, chosenKind?: EntryKind): ParsedEntry {
  const allLines = parseLines(text)
  // People sometimes copy several messages together. Only the first one is read.
  const [, nextHeadingLine] = allLines.filter(({ heading }) => heading)
  const lines = nextHeadingLine ? allLines.slice(0, allLines.indexOf(nextHeadingLine)) : allLines
  const kind = chosenKind ?? findKind(lines)
  const fields = lines.map(({ field }) => field)
  const consistentLines = rejectContradictions(
    allLines.map((line) => ({
      text: line.text,
      values: lines.includes(line) ? interpretLine(line, kind, fields) : undefined,
    })),
  )

  const statedValues = mergeValues(consistentLines)
  const agreedAmount = getAgreedAmount(kind, statedValues)
  const paid = findPaidAmount(statedValues, agreedAmount)
  const interpretedLines = doAmountsAddUp(agreedAmount, paid, statedValues.udhaar)
    ? consistentLines
    : rejectLines(consistentLines, ['price', 'cost', 'paid', 'udhaar'])
  const values = mergeValues(interpretedLines)
  const unknown = interpretedLines.flatMap(({ text, values }) => (values ? [] : text))
  return {
    ...(statedValues.paid === undefined && paid !== undefined && { paid }),
    ...(values.mobile && readPhoneDetails(values.mobile)),
    ...(kind === 'lending' && values.amount && !unknown.length && findDirection(lines, values)),
    ...values,
    kind,
    imeis: [...new Set(lines.flatMap((line) => findImeis(line.text)))],
    unknown,
  }
}

/** "Udhaar: 10,000" also says how much was paid. */
const findPaidAmount = ({ paid, udhaar }: Values, total?: number) =>
  paid ?? (total === undefined || udhaar === undefined ? undefined : Math.max(0, total - udhaar))

function doAmountsAddUp(total?: number, paid?: number, udhaar?: number) {
  if (total === undefined || paid === undefined) return true
  return udhaar === undefined ? paid <= total : paid + udhaar === total
}

/** Finds out whether the shop has lent or borrowed, if no label says it. */
function findDirection(lines: Line[], { note }: Values): Pick<Values, 'lendDir'> {
  if (lines.some(({ text }) => /\b(liya|took|taken)\b|لیا/i.test(text))) return { lendDir: 'in' }
  // A note, or a label such as "Jama" (paid in), may say that the other person gave the money.
  const isLendingClear = note === undefined && !lines.some(({ field }) => field === 'paid')
  return isLendingClear ? { lendDir: 'out' } : {}
}

/** Splits a text into lines, without WhatsApp's formatting marks and the empty fields of a blank form. */
const parseLines = (text: string): Line[] =>
  text
    // The star in "42500*2" isn't a formatting mark.
    .replace(/\d ?\*(?= ?\d)|[\r*_~`…\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, (match) =>
      match.length > 1 ? match : '',
    )
    .split('\n')
    .map((line) => parseLine(line.trim()))
    .filter(({ value }) => value)

function parseLine(text: string): Line {
  const [, label = '', value = ''] = /^([^:=–-]{1,30}?)\s*[:=–-]\s*(.*)$/.exec(text) ?? []
  const field = fieldOfLabel(label)
  if (field === 'kind') return { text, field, value, heading: detectHeading(value) }
  // "Mobile" can also be the label of a phone number.
  if (field) return { text, field: field === 'mobile' && isValidPhone(value) ? 'phone' : field, value }
  if (isValidPhone(text)) return { text, field: 'phone', value: text }
  if (findImeis(text).length) return { text, field: 'imeis', value: text }
  return { text, value: text, heading: detectHeading(text) }
}

/**
 * The words that announce an entry. After "sold" or "bought", the line may go on: "bechi iphone 12" (sold an iPhone 12). Other
 * words must stand alone, because "paid" and "received" can also be said of the other person.
 */
const headings: [EntryKind, RegExp][] = [
  ['lending', /^(len ?-? ?den|lending|qarz|قرض|لین ?دین)$/i],
  ['purchase', /^(purchased?|bought|buy|khar(e?ed|id)[ae]?|خریدا?)(?=$| [\p{L}\d][^:=/]*$)/iu],
  ['sale', /^(sale|sold|sell|bech[ai]|farokht|فروخت)(?=$| [\p{L}\d][^:=/]*$)/iu],
  ['received', /^(payment )?(received|recieved|w[au]sool|mile|aaye|وصول)$/i],
  ['paid', /^payment paid$/i],
]
const detectHeading = (text: string) => headings.find(([, pattern]) => pattern.test(text))?.[0]

/** Returns the kind of the entry. `null`: the message doesn't say it, so the user chooses. */
function findKind(lines: Line[]): EntryKind | null {
  const kind = lines.find(({ heading }) => heading)?.heading ?? null
  // "Received" above a phone doesn't mean money.
  const hasGoods = lines.some(({ field }) => field === 'mobile' || field === 'imeis' || field === 'cost')
  return isTrade(kind) || !hasGoods ? kind : null
}

/** Returns what a line says, or `undefined` if it isn't read. `fields`: the fields of all lines. */
function interpretLine(
  { field, value, heading }: Line,
  kind: EntryKind | null,
  fields: (Field | undefined)[],
) {
  if (heading) return headings.some(([, pattern]) => value.replace(pattern, '') === '') ? {} : undefined
  // Without a price, the number in "Itel A16 6500" may be it. "Nokia 3310" is a name.
  const hasPrice = fields.includes('price') || fields.includes('cost')
  if (field === 'mobile' && !hasPrice && /\d{4}/.test(value)) return
  const entryField = field && fieldInEntry(kind, field, fields)
  return entryField && entryField !== 'kind' ? readValue(entryField, value) : undefined
}

const mergeValues = (lines: InterpretedLine[]): Values =>
  Object.assign({}, ...lines.map(({ values }) => values))

/** Treats two lines that contradict each other as not read. */
function rejectContradictions(lines: InterpretedLine[]): InterpretedLine[] {
  const mergedValues: Record<string, unknown> = { ...mergeValues(lines) }
  const contradictedFields = lines.flatMap(({ values = {} }) =>
    Object.entries(values).flatMap(([name, value]) => (mergedValues[name] === value ? [] : name)),
  )
  // With two names, nobody knows whose phone number it is.
  return rejectLines(
    lines,
    contradictedFields.includes('person') ? [...contradictedFields, 'phone'] : contradictedFields,
  )
}

const rejectLines = (lines: InterpretedLine[], fieldNames: string[]): InterpretedLine[] =>
  lines.map(({ text, values }) => ({
    text,
    values: values && fieldNames.some((name) => name in values) ? undefined : values,
  }))
