import { foldDigits } from '../../../contract/search.ts'
import { readAmount } from '../../../contract/typed/amounts.ts'
import { readDay } from '../../../contract/typed/days.ts'
import { findImeis } from '../../../contract/typed/imeis.ts'
import { localDate, phoneForApi } from '../../foundation/format/index.ts'
import { newPartyOf } from '../../parties/PartyForm.tsx'
import { type Field, isOfSeveral, type Line, lengthOfFirst, linesOf, money } from './lines.ts'
import { baseOf, type EntryKind, type EntryValues, isTrade, restOf } from './message.ts'
import {
  detectCondition,
  detectEntryKind,
  detectMethod,
  detectPaymentWord,
  detectPtaStatus,
  findDayToCome,
  findMobileNumber,
  findOtherDay,
  isHeading,
  kindOfLine,
  lendDirOf,
  mayName,
  methodOfLine,
  readMoney,
  readRamStorage,
  saysAll,
  saysAmount,
  saysDone,
  saysMethod,
  saysMethodOfRest,
  saysMoney,
  saysMoreImeis,
  saysMoreNumbers,
  saysMoved,
  saysNo,
  saysNotAll,
  saysNothing,
  saysNothingLeft,
  saysNotYet,
  saysPaidUp,
  saysPayment,
  saysPrice,
  saysRest,
  saysSeveral,
  saysState,
  saysTwoMethods,
  saysUdhaar,
  withoutMark,
  withoutNothingLeft,
} from './readers.ts'

export interface ParsedEntry extends EntryValues {
  kind: EntryKind | null
  imeis: string[]
  /** The lines that were not understood. */
  unknown: string[]
  storage?: string
  ram?: number
}

/**
 * Reads a message, whether the desk wrote it, somebody filled in a blank form, or typed it his own way. A kind that was
 * chosen by hand counts instead of its own. Whatever is not in the entry as it was said stands among the unknown lines.
 */
export function parseEntryMessage(text: string, chosen?: EntryKind): ParsedEntry {
  const lines = linesOf(text)
  const ofAnother = lines.splice(lengthOfFirst(lines))
  const isChat = isOfSeveral(text)
  const heading = findHeading(lines, isChat)
  // What stands above it may be the shop's own letterhead, and counts after the rest.
  if (heading) lines.push(...lines.splice(0, lines.indexOf(heading.line)))
  const entry: ParsedEntry = { kind: heading?.kind ?? null, imeis: [], unknown: [] }
  /** What a line only mentions beside its own matter: one about it tells it better. */
  const hints: Partial<ParsedEntry> = {}
  const reads: [line: string, Partial<ParsedEntry>][] = []
  /** The lines that say only that money has come. */
  const confirmed: string[] = []
  /** Those that leave it open whether it has. */
  const open: string[] = []
  const names = lines.filter((one) => (one.field ? one.field === 'person' : mayName(one.line)))
  const namesAnyBut = (...own: Line[]) => names.some((one) => !own.includes(one))
  // Money below a bill may be what was paid of it, and no other entry.
  const next = ofAnother.find(({ field }) => field !== 'sent')
  let isMoneyUnclear = !!next && !next.field && !isTrade(detectEntryKind(next.line))
  for (const [at, said] of lines.entries()) {
    const { line, value } = said
    const above = lines[at - 1]
    // A number below "Guarantor: Kashif" or "By: Hamza" may be either's.
    const loose = lines.slice(lines.slice(0, at).findLastIndex(({ field }) => field) + 1, at)
    const namesAnother =
      above && (above.field ? isOfAnother(entry, above) : loose.some((one) => mayName(one.line)))
    const isBelowAnother = !!namesAnother && namesAnyBut(said, above)
    entry.imeis = [...new Set([...entry.imeis, ...findImeis(line)])]
    const field = fieldMeant(said, chosen ?? entry.kind)
    if (!field) {
      const method = methodOfLine(line)
      hints.method ??= method
      hints.pta ??= detectPtaStatus(line)
      // "Full payment" beside a smaller one, "Paise mil gaye" beside none.
      const isAll = saysPaidUp(line) && (saysAll(line) || saysNothingLeft(line))
      reads.push([line, { method, udhaar: isAll ? 0 : undefined }])
      if (said !== heading?.line && (method || saysPaidUp(line))) confirmed.push(line)
      if (said !== heading?.line) {
        const read = readLooseLine(entry, line, namesAnyBut(said))
        if (read.phone && isBelowAnother && !entry.unknown.includes(line)) entry.unknown.push(line)
        if (!isBelowAnother) hints.phone ??= read.phone
        reads.push([line, read])
      } else if (
        !isHeading(line) ||
        [saysAmount, saysMoreImeis, findOtherDay, saysTwoMethods].some((says) => says(line))
      )
        entry.unknown.push(line)
      isMoneyUnclear ||=
        saysAmount(line) || leavesOpen(line) || findDayToCome(withoutMark(line)) !== undefined
      continue
    }
    if (ofPhone.has(field)) hints.pta ??= ptaOf(value)
    const read = readField(entry, hints, field, said)
    const isRead = read !== undefined && keepFirst(entry, read)
    const isDayLost = (money.has(field) || field === 'due') && !read?.due && findOtherDay(value)
    const isMore = isDayLost || saysMore(field, value)
    const isOfEither = field === 'phone' ? isBelowAnother : field === 'person' && isNumberOfEither(value)
    // Beside his name may stand another number than behind "Phone".
    if (isRead) reads.push([line, field === 'person' ? { ...read, phone: hints.phone } : read])
    // "50,000 online" above "Method: cash"
    if (money.has(field) && !settled.has(field)) reads.push([line, { method: detectMethod(value) }])
    // "Ali, easypaisa" is a name, too.
    const isMethodLost = ['person', 'mobile', 'imeis'].includes(field) && saysMethod(value)
    if (!isRead || isMore || isOfEither || isMethodLost) entry.unknown.push(line)
    const isOpen = money.has(field)
      ? !isRead ||
        (!settled.has(field) && [saysNotAll, saysNo].some((says) => says(withoutNothingLeft(value))))
      : (field === 'due' && !isRead) ||
        (isMore && field !== 'phone' && (field !== 'imeis' || !saysMoreImeis(value))) ||
        mentionsUdhaar(field, value)
    isMoneyUnclear ||= isOpen
    // A note is shown by itself.
    if (isOpen && field !== 'note') open.push(line)
  }
  fillGaps(entry, hints, lines, chosen, isMoneyUnclear, isChat)
  for (const [line, read] of reads)
    if (!entry.unknown.includes(line) && !holds(entry, read)) entry.unknown.push(line)
  // A phone that is lent is no money.
  const lent = lines.filter((one) => ['mobile', 'imeis'].includes(fieldMeant(one, entry.kind) ?? ''))
  const ofMoney = entry.paid === 0 ? [...open, ...confirmed] : open
  const lost = entry.kind === 'lending' ? lent.map(({ line }) => line) : isTrade(entry.kind) ? ofMoney : []
  entry.unknown.push(...lost.filter((line) => !entry.unknown.includes(line)))
  entry.unknown.push(...ofAnother.map(({ line }) => line))
  return Object.fromEntries(Object.entries(entry).filter(([, value]) => value !== undefined)) as ParsedEntry
}

/** The line that says what the entry is. */
function findHeading(lines: Line[], isChat: boolean): { line: Line; kind: EntryKind | null } | undefined {
  const isPriced = lines.some(({ field }) => field === 'price' || field === 'cost')
  // A payment may have a total, but no rate.
  const isOfGoods = lines.some(
    ({ field, label }) => field === 'cost' || (field === 'price' && !/total|bill/i.test(label)),
  )
  const namesPhone = lines.some(
    ({ field, value }) => field === 'imeis' || (field === 'mobile' && !isNumber(value)),
  )
  const firstValue = lines.findIndex(({ field }) => field && field !== 'sent')
  const isBelow = (at: number) => firstValue >= 0 && at > firstValue
  const sentences = lines.flatMap((line, at) => {
    const kind = line.field ? null : kindOfLine(line.line)
    if (!kind) return []
    // "Paise mil gaye" among a phone and its price is said of these, and "Purchase payment" without them is no purchase.
    // "Mil gaye" may be a dealer's answer to what the shop has sent.
    const isAnswer = isChat && isBelow(at)
    const isOfBill = isOfGoods || isAnswer || [isBelow(at), isPriced, namesPhone].filter(Boolean).length > 1
    const isMeant = isTrade(kind)
      ? isPriced || namesPhone || !saysPaymentOf(line.line)
      : !isOfBill || kind === 'lending'
    return isMeant ? [{ line, kind, at, isHeading: isHeading(line.line) }] : []
  })
  // A heading before any sentence: above it may stand the name of a "Sale Point".
  const headings = sentences.filter((one) => one.isHeading)
  const [heading] = headings.length ? headings : sentences
  // Under a blank form, or "Aaj ki sale", the next one may be meant: the desk asks.
  const isOneOfTwo = headings.some(({ at, kind }) => !isBelow(at) && kind !== heading!.kind)
  return heading && { line: heading.line, kind: isOneOfTwo ? null : heading.kind }
}

const allOfIt = Number.POSITIVE_INFINITY

/** Whom a message names on the shop's own side. */
const ofShop: Partial<Record<EntryKind, RegExp>> = {
  sale: /^(seller|from|bought ?from|bech)/i,
  purchase: /^(buyer|khar.*dar|to$|sold ?to)/i,
  received: /^(paid ?|given ?)?to$/i,
  paid: /^(received ?)?from$/i,
}

function fieldMeant({ field, label, value }: Line, kind: EntryKind | null): Field | undefined {
  // "Diye" is what a customer gave, but in a len-den what the shop did.
  if (kind === 'lending' && field === 'paid' && /^diye/i.test(label)) return 'diya'
  // "Sale price" is what a phone is to bring, until it is sold.
  if (kind === 'sale' && field === 'asking' && /^s/i.test(label)) return 'price'
  if (kind === 'sale' && field === 'liya') return 'paid'
  // "Mobile" also asks for his number.
  if (
    field === 'mobile' &&
    (findMobileNumber(foldDigits(value)) || (isNumber(value) && findNumberOfPerson(value)))
  )
    return 'phone'
  return field === 'person' && kind && ofShop[kind]?.test(label) ? 'by' : field
}

/** A second man, or one of the shop. */
const isOfAnother = ({ person }: ParsedEntry, { field, value }: Line) =>
  field === 'by' || (field === 'person' && !value.includes(person ?? ''))

/** A sentence, or a label that nobody knows. */
function readLooseLine(entry: ParsedEntry, line: string, isNamed: boolean): Partial<ParsedEntry> {
  const saysMore = /\p{L}/u.test(line.replace(/imei|phone|\bph\b|mob(ile)?|cell|contact|number|no\b/gi, ''))
  // "Guarantor Kashif 0321 7654321": beside the name of another it is no number of his.
  const isHis = !(saysMore && (isNamed || /[:=]/.test(line))) && !saysMoreNumbers(line)
  const number = findMobileNumber(foldDigits(line))
  const phone = isHis ? number : undefined
  const isRead =
    ((phone || (findImeis(line).length > 0 && !/[:=]/.test(line))) && !saysMore) ||
    methodOfLine(line) ||
    /^(non|not)?[\s-]*pta([\s-]*approved)?$/i.test(line) ||
    (entry.kind &&
      saysPaidUp(line) &&
      (isTrade(entry.kind) || (detectEntryKind(line) ?? entry.kind) === entry.kind))
  // "50 cash" may be 50,000 of the price.
  const isSum = saysAmount(line) || readMoney(line).amount !== undefined
  if (!isRead || phone !== number || isSum || saysMoreImeis(line) || findOtherDay(line))
    entry.unknown.push(line)
  return { phone }
}

/** Of two lines about the same, the first counts. False: this one says otherwise, or of another sum as large. */
function keepFirst(entry: ParsedEntry, read: Partial<ParsedEntry>): boolean {
  const before = { ...entry } as Record<string, unknown>
  const isOpen = (name: string) => [undefined, null, allOfIt].includes(before[name] as undefined)
  const news = Object.entries(read).filter(([, value]) => value !== undefined)
  Object.assign(entry, Object.fromEntries(news.filter(([name]) => isOpen(name))))
  return news.every(([name, value]) => isOpen(name) || (before[name] === value && name !== 'paid'))
}

/** "Ali (dost Kashif 0321 7654321)", "Ali & Kashif 0321 7654321" */
function isNumberOfEither(value: string): boolean {
  const { name = '', phone, notWhole } = newPartyOf(value)
  return (
    !!(phone ?? notWhole) &&
    /\p{L}.*([(&+,،/]|\b(c\/o|via|aur|and|dost of|k[ae]? dost|ref|friend)\b|اور|بذریعہ).*\p{L}/iu.test(name)
  )
}

/** Nothing: the value can't be read. */
function readField(
  before: ParsedEntry,
  hints: Partial<ParsedEntry>,
  field: Field,
  { label, value }: Pick<Line, 'label' | 'value'>,
): Partial<ParsedEntry> | undefined {
  const { amount, isUnclear } = readMoney(value)
  const price = readPrice(value)
  const word = detectPaymentWord(value)
  const method = detectMethod(value)
  const said = withoutNothingLeft(value)
  const found = <Value>(read: Value | null | undefined) =>
    read === undefined || read === null || read === '' ? undefined : { [field]: read }
  // A place of the blank form that was struck out.
  if (saysNothing(value) && !(field === 'pta' && /\p{L}/u.test(value))) {
    const isWritten = /[^\s.–—_/-]/.test(value)
    // "Cash: no" leaves it open whether he paid otherwise.
    if (detectMethod(label)) return isWritten ? undefined : {}
    return field === 'paid' || (field === 'udhaar' && isWritten) ? { [field]: 0 } : {}
  }
  switch (field) {
    case 'kind':
      return found(detectEntryKind(value))
    case 'mobile':
      Object.assign(hints, readRamStorage(value))
      return { mobile: value }
    case 'imeis':
      return findImeis(value).length ? {} : undefined
    case 'phone':
      return found(findNumberOfPerson(value))
    case 'cnic':
      return found(saysMoreNumbers(value) ? '' : foldDigits(value).replace(/[^\d-]/g, ''))
    case 'paid':
      // "Cheque: 123456" and "Bank: 4567" may be a number, and no sum.
      if (isNumberOfPayment(label, value)) return
      if (/\d/.test(foldDigits(value)))
        return price !== undefined && !saysRest(said) && !saysNotYet(said)
          ? {
              paid: price,
              method: method ?? detectMethod(label),
              due: findDayToCome(value),
              // "40,000 full and final": nothing is left, whatever the price was.
              udhaar: saysAll(value) || saysNothingLeft(value) ? 0 : undefined,
            }
          : undefined
      if (isUnclear || saysNo(value)) return
      if (word === 'udhaar') return { paid: 0 }
      if (saysNotAll(value)) return
      return saysAll(value) || saysDone(value)
        ? { paid: allOfIt, method: method ?? detectMethod(label) }
        : method && { method }
    case 'udhaar':
      // "Balance: all clear", "Baqi: 5,000 wasool", "Baqi: 5,000 online" are the other way round.
      if (saysPaidUp(`baqi ${value}`)) return { udhaar: 0 }
      if (saysMoved(value) || (method && !saysNotYet(value))) return
      // Beside what was paid 300 may be left. Alone it would make all the rest of the price paid.
      if (amount !== undefined)
        return before.paid === undefined && isShort(amount, 500)
          ? undefined
          : { udhaar: amount, due: findDayToCome(value) }
      return saysAll(value) && !saysNo(value) && !saysMoney(value)
        ? { udhaar: allOfIt, due: findDayToCome(value) }
        : undefined
    case 'amount':
      hints.method ??= method
      return found(isShort(amount) || isSlip(value) || saysNotYet(value) ? undefined : amount)
    case 'diya':
    case 'liya':
      // Money that went both ways is two entries.
      if (before.lendDir || amount === undefined || isShort(amount) || isSlip(value) || saysNotYet(value))
        return
      if (saysRest(value) && before.kind !== 'lending') return
      hints.method ??= method
      return amount ? { amount, lendDir: field === 'diya' ? 'out' : 'in', due: findDayToCome(value) } : {}
    case 'method':
      if (saysAmount(value) || saysNo(value)) return
      if (word === 'udhaar') return method ? undefined : { udhaar: before.udhaar || allOfIt }
      return saysNotAll(value) ? undefined : found(method)
    case 'condition':
      return found(detectCondition(value))
    case 'pta': {
      // "Approved", "non", "pending". What else there is, as "sim time", is no yes.
      const read = detectPtaStatus(`pta ${value}`)
      const isYes = /approv/i.test(value) || saysAll(value) || saysDone(value)
      return found(detectPtaStatus(value) ?? (read === 'non_pta' || isYes ? read : undefined))
    }
    case 'storage':
      return { storage: readRamStorage(value).storage ?? (/^\d+$/.test(value) ? `${value}GB` : value) }
    case 'due':
      // "Due: 35,000" is what is left.
      return (
        found(dayToCome(value)) ?? (price ? readField(before, hints, 'udhaar', { label, value }) : undefined)
      )
    case 'date': {
      // That of the message, unless it is still to come.
      const [day, today] = [readDay(value), localDate()]
      if (day && day > today) return { due: day }
      return readDay(value, { until: today }) === today ? {} : undefined
    }
    case 'sent':
      // Some phones write the month first.
      return [value, value.replace(/^(\d+)(\D)(\d+)/, '$3$2$1')].some(
        (day) => readDay(day, { until: localDate() }) === localDate(),
      )
        ? {}
        : undefined
    case 'person': {
      // With his number beside it, which a line of its own may have told already.
      const { name, phone, notWhole, cnic } = newPartyOf(value)
      // Of two people nobody can tell who is meant.
      if (saysMoreNumbers([name, phone, notWhole].join(' '))) return
      hints.phone = phone ?? notWhole ?? hints.phone
      hints.cnic = cnic
      return { person: name }
    }
    case 'by':
      hints.method ??= method
      return method && !isUnclear ? { method } : { by: value }
    case 'note':
      hints.method ??= clausesOf(value).map(methodOfLine).find(Boolean)
      return { note: value }
    case 'price':
    case 'cost':
    case 'asking':
      if (field !== 'asking') hints.method ??= method
      return price ? { [field]: price } : undefined
    case 'battery':
    case 'ram':
      return found(readAmount(value.replace(/%|gb$/i, ''), 0))
    default:
      return field satisfies never
  }
}

/** Dealers also write 20 for 20,000 … */
const isShort = (amount = 0, least = 100) => amount > 0 && amount < least

/** … and 85 for 85,000. A phone's price has no paisa, either: 850,00 is a slip. */
function readPrice(value: string): number | undefined {
  const { amount } = readMoney(value)
  return isShort(amount, 500) || /,\d\d(?![\d,])/.test(foldDigits(value)) ? undefined : amount
}
/** Prices are round, and the numbers of cheques and accounts seldom. */
const isNumberOfPayment = (label: string, value: string) =>
  !['cash', undefined].includes(detectMethod(`${label} ${value}`)) &&
  (detectMethod(label) ? (/bank/i.test(label) ? /^(\d{4}|\d{6,})$/ : /^\d{6,}$/) : /^\D*\d{6,}$/).test(
    foldDigits(value),
  ) &&
  !/00$/.test(foldDigits(value))

/** "150,00" is no 150. */
const isSlip = (value: string) => /,00(?![\d,])/.test(foldDigits(value))

/** "5/1/26" in December was meant for the next year. As the desk writes a day, it was chosen. */
function dayToCome(value: string) {
  const [day, today] = [readDay(value, { from: localDate() }), localDate()]
  return day && (day >= today || day === value) ? day : undefined
}

/** Whether something of the value was not read, or can't be meant so. */
function saysMore(field: Field, value: string): boolean {
  if (saysNothing(value)) return false
  if (money.has(field)) {
    const isOfRest = saysMethodOfRest(value) || (field === 'amount' && saysRest(value))
    if (/[?؟]/.test(value)) return true
    return readMoney(withoutNothingLeft(value)).isUnclear || saysTwoMethods(value) || isOfRest
  }
  // "(bhai ka)": it is another's.
  if (field === 'phone') return saysMoreNumbers(value) || /\p{L}/u.test(value)
  if (field === 'imeis') return saysMoreImeis(value) || saysAmount(value) || saysMoney(value)
  if ((field === 'person' || field === 'by') && clausesOf(value).some(isOfMoney)) return true
  if (field === 'mobile') return saysPrice(value) || saysSeveral(value)
  return !hasItsNumbers.has(field) && saysAmount(value)
}

const isNumber = (value: string) => /^\+?[\d\s()-]+$/.test(foldDigits(value))

/**
 * Whose number it is decides whose khata is meant. So it counts from any keyboard and country, and also with a digit too few:
 * passed over, it would leave that to his name, and the money might go to a namesake.
 */
function findNumberOfPerson(value: string): string | undefined {
  const number = foldDigits(value)
  const isWhole = isNumber(value) && /^\d{7,14}$/.test(number.replace(/\D/g, ''))
  return isWhole ? phoneForApi(number) : findMobileNumber(number)
}

/** What no line said, but the message as a whole does. */
function fillGaps(
  entry: ParsedEntry,
  hints: Partial<ParsedEntry>,
  lines: Line[],
  chosen: EntryKind | undefined,
  isMoneyUnclear: boolean,
  isChat: boolean,
) {
  for (const name of ['phone', 'cnic', 'method', 'ram', 'storage'] as const)
    Object.assign(entry, { [name]: entry[name] ?? hints[name] })
  entry.condition ??= detectCondition(entry.mobile ?? '')
  entry.pta ??= hints.pta
  entry.kind = chosen ?? entry.kind ?? kindOfAll(entry, lines, isChat)
  const { kind } = entry
  // "Amount: 85,000" under a sale without a price is what the phone came to.
  if (isTrade(kind) && !entry.lendDir && !(entry.price ?? entry.cost))
    Object.assign(entry, { price: entry.amount, amount: undefined })
  if (kind === 'purchase' && entry.cost === undefined)
    Object.assign(entry, { cost: entry.price, price: undefined })
  if (kind === 'sale') entry.price ??= entry.asking
  if (kind === 'lending')
    entry.lendDir ??= lendDirOf(lines.flatMap((line) => (saysNothing(line.value) ? [] : wordsOf(line))))
  if (kind && !isTrade(kind)) {
    entry.amount ??= finite(entry.paid)
    if (!isMoneyUnclear && entry.udhaar === undefined) entry.amount ??= entry.price
    // "Received, method: udhaar": no money came.
    if (entry.udhaar === allOfIt && kind !== 'lending') entry.amount = undefined
  } else {
    const base = baseOf(kind, entry)
    if (entry.paid === allOfIt) entry.paid = base
    // "Liye: 20,000" under a sale is what the customer gave. Under a purchase nobody can tell.
    if (entry.lendDir && !(kind === 'purchase' && entry.lendDir === 'in')) entry.paid ??= entry.amount
    // Where more is said of the money than was read, nothing counts as paid but what a line calls so.
    const isPromised = entry.due && !entry.method
    if (isMoneyUnclear || isPromised || (entry.amount ?? base) !== base) entry.udhaar ||= allOfIt
    if (entry.udhaar !== undefined) entry.paid ??= Math.max(0, (base ?? 0) - entry.udhaar)
  }
  entry.udhaar = finite(entry.udhaar)
}

const finite = (amount?: number) => (amount === allOfIt ? undefined : amount)

/** Its words, and no names: there are a Sale Point and a girl called Diya. */
const wordsOf = ({ line, field, label, value }: Line) =>
  !field ? [line] : isName.has(field) ? [label] : [label, value]

/**
 * What the labels and values tell. Among a phone and its price a payment is none of its own. Whoever names both a sale and a
 * purchase is asked.
 */
function kindOfAll(
  { imeis, price, cost, mobile }: ParsedEntry,
  lines: Line[],
  isChat: boolean,
): EntryKind | null {
  const texts = lines
    .filter(({ field }) => field && !['asking', 'note', 'date'].includes(field))
    .flatMap(wordsOf)
  const kinds = new Set(texts.flatMap((text) => kindOfLine(text) ?? []))
  if (kinds.has('lending')) return 'lending'
  const isOfGoods = imeis.length || price || cost || mobile
  const [kind = null, another] = [...kinds].filter((kind) => isTrade(kind) || !(isOfGoods || isChat))
  return another ? null : kind
}

/** Whether what a line said is in the entry, and its sums are what that comes to. */
function holds(entry: ParsedEntry, said: Partial<ParsedEntry>): boolean {
  const { kind, amount } = entry
  if (said.phone && said.phone !== entry.phone) return false
  if (said.method && said.method !== entry.method) return false
  // What stands beside the model may be unclear, or otherwise on a line of its own.
  const { mobile = '' } = said
  if (/pta|\bjv\b/i.test(mobile) && detectPtaStatus(mobile) !== (entry.pta ?? null)) return false
  if (kind === 'purchase' && saysState(mobile) && detectCondition(mobile) !== (entry.condition ?? null))
    return false
  if (!kind) return true
  const base = baseOf(kind, entry)
  const paid = entry.paid ?? base
  // "Received" under a payment paid, "Gave" under one received.
  if (said.lendDir && kind === (said.lendDir === 'in' ? 'paid' : 'received')) return false
  // "Udhaar: 0" beside a smaller payment.
  if (said.udhaar === 0 && isTrade(kind) && restOf(base, paid)) return false
  // Nothing is left that could be due.
  if (said.due && kind !== 'lending' && (!isTrade(kind) || paid === base)) return false
  // Without a price nobody knows what is left, and what was asked is no price yet.
  if (isTrade(kind) && said.paid && base === undefined) return false
  if (kind === 'sale' && said.asking && paid !== base) return false
  const sums: Partial<ParsedEntry> = isTrade(kind)
    ? {
        [kind === 'purchase' ? 'cost' : 'asking']: base,
        price: base,
        paid,
        amount: entry.amount === undefined ? base : paid,
        udhaar: restOf(base, paid),
      }
    : { price: amount, paid: amount, amount }
  if (kind === 'purchase') sums.asking = entry.asking
  return (['price', 'cost', 'asking', 'paid', 'amount', 'udhaar'] as const).every(
    (name) => !said[name] || (said[name] === allOfIt ? base : said[name]) === sums[name],
  )
}

/** What these say of udhaar has been read. */
const settled = new Set<Field>(['paid', 'udhaar', 'method'])
const isName = new Set<Field | undefined>(['person', 'by', 'mobile'])
/** "Sale ki payment received" */
const saysPaymentOf = (line: string) =>
  saysPayment(line) || ['received', 'paid'].includes(kindOfLine(line.replace(/sale|purchase/i, '')) ?? '')
const ofPhone = new Set<Field>(['mobile', 'condition', 'storage', 'imeis'])
/** Beside a phone "non" and "approved" are said of its PTA. */
const ptaOf = (said: string) =>
  detectPtaStatus(
    /pta|\bjv\b|cp/i.test(said) ? said : said.replace(/\b(non(?=\s*(\d|[,;)]|approv|$))|approv)/i, 'pta $1'),
  )
/** A long number in these is none of money. */
const hasItsNumbers = new Set<Field>(['asking', 'due', 'date', 'cnic', 'note', 'battery'])
/** Many a customer is called Baqi. */
const mentionsUdhaar = (field: Field, value: string) => {
  if (field === 'note') return isNoteOfMoney(value)
  // "PTA: tax baqi", "6 month warranty baqi"
  if (field === 'pta') return false
  if (ofPhone.has(field))
    return clausesOf(value).some((said) => (saysUdhaar(said) || saysPayment(said)) && !isOfTax.test(said))
  return field === 'person' || field === 'by' ? detectPaymentWord(value) === 'udhaar' : saysUdhaar(value)
}
/** It may tell of anything: "no warranty, full payment" was paid, and "PTA tax not paid" is said of the phone. */
export const isNoteOfMoney = (note: string) => saysPrice(note) || clausesOf(note).some(leavesOpen)
const clausesOf = (note: string) => note.split(/[,;،۔(]|\.\s/)
/** Shops are called "Mobile Exchange" and "Khata", and many a customer Baqi: only behind a name such words are said of money. */
const isOfMoney = (said: string, at: number) =>
  at > 0 ? leavesOpen(said) : (saysPayment(said) || tellsLater(said)) && !isOfTax.test(said)
const tellsLater = (said: string) => /\b(qiston|de ?ga|ba[qk]i (hai|kal))\b|دے گا/i.test(said)
/** It speaks of money, and not to say that all of it was paid. */
const leavesOpen = (said: string) =>
  saysMoney(said) && !methodOfLine(said) && !saysPaidUp(said) && !isOfTax.test(said)
const isOfTax = /\b(pta|tax)\b/i
