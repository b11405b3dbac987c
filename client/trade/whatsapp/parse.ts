import { foldDigits } from '../../../contract/search.ts'
import { findImeis } from '../../../contract/typed/imeis.ts'
import { saysSeveral } from './device.ts'
import { type Facts, factsOf, isMoneyField, ptaOf, saysMore } from './facts.ts'
import { fieldMeant, findKind, isHeading, kindOf, lendDirOf, lengthOfFirst } from './kinds.ts'
import { type Field, isOfSeveral, type Line, linesOf } from './lines.ts'
import { baseOf, type EntryKind, type EntryValues, isTrade, restOf } from './message.ts'
import { findMobileNumber, speaksOfMoney } from './words.ts'

/*
 * Each line of a message tells facts, as the tables below say, and the first to tell a fact counts. A line that fits no table, or
 * whose facts the finished entry doesn't hold, is not read: it is named, and if it speaks of money, nothing counts as paid but
 * what another line calls so.
 */

export interface ParsedEntry extends EntryValues {
  kind: EntryKind | null
  imeis: string[]
  /** The lines that were not understood. */
  unknown: string[]
  /** One of them matters: nobody should pass it over. */
  isUnclear?: true
  storage?: string
  ram?: number
}

interface ReadLine extends Line {
  /** What its label means in this kind of entry. */
  meant: Field | undefined | null
  facts: Facts | undefined
  /** Nothing of it was passed over. */
  isWhole: boolean
}

/** Reads a message, whether the desk wrote it, somebody filled in a blank form, or typed it his own way. `chosen`: its kind, picked by hand. */
export function parseEntryMessage(text: string, chosen?: EntryKind): ParsedEntry {
  const lines = linesOf(text)
  const ofAnother = lines.splice(lengthOfFirst(lines))
  const kind = chosen ?? findKind(lines, isOfSeveral(text))
  const read = lines.map((line, at): ReadLine => {
    const meant = fieldMeant(line, kind)
    const hasNumber = findMobileNumber(foldDigits(line.value)) !== undefined
    const isDoubtful = hasNumber && isOfAnother(lines, at)
    const isLost = meant === null || (hasNumber && isOfShop(lines, at)) || (isDoubtful && !line.field)
    const facts = isLost ? undefined : factsOf(line, meant, kind)
    const isWhole = !!facts && !isDoubtful && !saysMore(line, meant, kind)
    return { ...line, meant, facts: facts ?? besides(line, lines), isWhole }
  })
  // 5,000 cash and 5,000 online are two sums.
  const ofPaid = read.filter(({ facts }) => facts?.paid)
  const counted = ofPaid.find(({ field }) => field) ?? ofPaid[0]
  for (const line of ofPaid) line.isWhole &&= line === counted
  const told = { ...firstOfEach(read), kind }
  if (kind === 'lending') told.lendDir ??= lines.map(({ words }) => lendDirOf(words)).find(Boolean)

  // Money below a bill may be what was paid of it, and no other entry.
  const next = ofAnother.find(({ field }) => field !== 'sent')
  const isOpen =
    read.some((line) => !isRead(line, told) && hangsOn(line)) ||
    (!!next && !next.field && !isTrade(kindOf(next.words)))
  const entry = complete(told, isOpen)
  const unread = [...read.filter((line) => !isRead(line, entry)), ...ofAnother]
  const { came, left, ...values } = entry
  return {
    ...(Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined)) as EntryValues),
    kind,
    imeis: [...new Set(lines.flatMap(({ line }) => findImeis(line)))],
    // A note is shown by itself.
    unknown: [...new Set(unread.flatMap(({ field, line }) => (field === 'note' ? [] : line)))],
    ...(unread.some((line) => matters(line, entry)) && { isUnclear: true }),
  }
}

/** A line's own matter counts before what others mention beside theirs, and a sentence last. */
function firstOfEach(lines: ReadLine[]): Facts {
  const facts = lines.flatMap(({ field, meant, facts = {} }) =>
    Object.entries(facts)
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => ({ name, value, rank: name === meant ? 0 : field ? 1 : 2 })),
  )
  const lastFirst = facts.sort((one, other) => one.rank - other.rank).reverse()
  return Object.fromEntries(lastFirst.map(({ name, value }) => [name, value]))
}

const isRead = ({ facts, isWhole }: ReadLine, entry: Facts) =>
  isWhole &&
  Object.entries(facts!).every(([name, value]) => value === undefined || entry[name as keyof Facts] === value)

/** Works out what no line said. A bill of which nothing is said was paid in full. */
function complete(told: Facts, isOpen: boolean): Facts {
  const { kind = null, price, udhaar, left } = told
  if (kind && !isTrade(kind)) {
    const amount = told.amount ?? told.paid ?? (isOpen ? undefined : price)
    if (kind === 'lending') return { ...told, amount }
    // "Method: udhaar": nothing came. What is left, and until when, is no matter of a payment.
    const hasCome = !left || udhaar !== undefined || told.due
    return {
      ...told,
      price: price && amount,
      amount: hasCome ? amount : undefined,
      udhaar: undefined,
      due: undefined,
    }
  }
  const base = baseOf(kind, told as EntryValues)
  const isUnpaid = left ?? isOpen
  const paid =
    told.paid ?? (udhaar === undefined ? (isUnpaid ? 0 : undefined) : Math.max(0, (base ?? 0) - udhaar))
  const rest = restOf(base, paid)
  return {
    ...told,
    paid,
    udhaar: udhaar && (rest ?? 0),
    // Without a price nobody knows.
    came: base === undefined && paid ? undefined : paid !== 0,
    left: !!rest || paid === 0,
  }
}

/** Whether what was paid hangs on this line. */
const hangsOn = ({ field, value }: Line) =>
  isMoneyField(field) ||
  field === 'due' ||
  (field === 'mobile' && saysSeveral(value)) ||
  (field !== 'sent' && speaksOfMoney(value))

/** A greeting may be passed over, but no sum, no other day, no number with a slip in it, and no PTA status: a phone opens as approved. */
const matters = (line: Line, { pta }: Facts) =>
  hangsOn(line) ||
  line.field === 'sent' ||
  line.words.some(({ means }) => means === 'slip' || means === 'past') ||
  (!pta && /pta/i.test(line.line))

// ---- Whose number it is

/** What a sentence tells that isn't understood otherwise. */
function besides({ line, field }: Line, lines: Line[]): Facts | undefined {
  const isAlone = lines.every((one) => one.line === line || !isName(one))
  return field
    ? undefined
    : { pta: ptaOf(line), phone: isAlone ? findMobileNumber(foldDigits(line)) : undefined }
}

/** It may be a name: of a person, or of a shop above its heading. */
const isName = ({ field, words }: Line) =>
  field
    ? field === 'by' || field === 'person'
    : words.some(({ means }) => means === 'word') &&
      words.every(({ means }) => means === 'word' || means === 'phone')
/** A number below "By: Hamza", "Guarantor: Kashif" or "Easypaisa" may be theirs. */
function isOfAnother(lines: Line[], at: number): boolean {
  const above = lines[at - 1]
  if (!above || above.field === 'person') return false
  const isOfWay = !above.field && above.words.some(({ method }) => method === 'online')
  return (
    isOfWay || (isName(above) && lines.some((line, other) => other !== at && line !== above && isName(line)))
  )
}
/** Above the heading and his name stands the shop's own. */
const isOfShop = (lines: Line[], at: number) =>
  lines.findIndex(({ field }) => field === 'person') > at &&
  lines.slice(at + 1).some(({ field, words }) => !field && isHeading(words))
