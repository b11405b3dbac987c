import { foldDigits } from '../../../contract/search.ts'
import { readAmount } from '../../../contract/typed/amounts.ts'
import { readDay } from '../../../contract/typed/days.ts'
import { findImeis } from '../../../contract/typed/imeis.ts'
import { localDate, phoneForApi } from '../../foundation/format/index.ts'
import { newPartyOf } from '../../parties/PartyForm.tsx'
import { baseOf, type EntryKind, type EntryValues, isTrade, restOf } from './message.ts'
import {
  detectCondition,
  detectEntryKind,
  detectPaymentWord,
  detectPtaStatus,
  findMobileNumber,
  normaliseKey,
  readMoney,
  readRamStorage,
  saysAll,
  saysAmount,
  saysDone,
  saysNo,
  saysNothing,
  saysTook,
  saysUdhaar,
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
 * chosen by hand counts instead of its own.
 */
export function parseEntryMessage(text: string, chosen?: EntryKind): ParsedEntry {
  const entry: ParsedEntry = { kind: null, imeis: [], unknown: [] }
  // A label without a value says nothing, not even what the entry is.
  const lines = text
    .split('\n')
    .map((line) => line.replace(/[\r*_~`]/g, '').trim())
    .filter(
      (line) => line && !(line.search(separator) === line.length - 1 && fieldOfKey.has(normaliseKey(line))),
    )
  let isMoneyUnclear = false
  let udhaarLine: string | undefined
  for (const line of lines) {
    const imeis = findImeis(line)
    entry.imeis = [...new Set([...entry.imeis, ...imeis])]

    const at = line.search(separator)
    const key = line.slice(0, Math.max(0, at)).trimEnd()
    const field = key.length <= 30 && fieldOfKey.get(normaliseKey(key))
    const value = line.slice(at + 1).trim()
    if (!field) {
      readLooseLine(entry, line, imeis.length > 0)
      isMoneyUnclear ||= saysAmount(line) || saysUdhaar(line)
      continue
    }
    const read = readField(entry, field, value)
    if (read) Object.assign(entry, read)
    const isMore = money.has(field)
      ? saysMore(value)
      : field === 'phone' && value.replace(/\D/g, '').length > 14
    if (!read || isMore) entry.unknown.push(line)
    if (read?.udhaar) udhaarLine = line
    isMoneyUnclear ||= read ? !settled.has(field) && mentionsUdhaar(field, value) : money.has(field)
  }
  fillGaps(entry, lines.join('\n'), chosen, isMoneyUnclear)
  const { paid, udhaar } = entry
  // Of two lines that can't both be right, one is not passed over in silence.
  if (udhaarLine && udhaar !== undefined && restOf(baseOf(entry.kind, entry), paid) !== udhaar)
    entry.unknown.push(udhaarLine)
  return Object.fromEntries(Object.entries(entry).filter(([, value]) => value !== undefined)) as ParsedEntry
}

const separator = /[:=–-]/
const allOfIt = Number.POSITIVE_INFINITY

function readLooseLine(entry: ParsedEntry, line: string, hasImei: boolean) {
  const kind = !entry.kind && detectEntryKind(line)
  const phone = findMobileNumber(foldDigits(line))
  if (kind) entry.kind = kind
  else if (phone) entry.phone ??= phone
  if (!hasImei && (kind ? saysAmount(line) : !phone)) entry.unknown.push(line)
}

/** Nothing: the value can't be read. */
function readField(before: ParsedEntry, field: Field, value: string): Partial<ParsedEntry> | undefined {
  const { amount } = readMoney(value)
  const word = detectPaymentWord(value)
  const method = word === 'udhaar' ? undefined : word
  const found = <Value>(read: Value | null | undefined) =>
    read === undefined || read === null || read === '' ? undefined : { [field]: read }
  // A place of the blank form that was struck out.
  if (saysNothing(value))
    return field === 'paid' || (field === 'udhaar' && /[^\s.–—_/-]/.test(value)) ? { [field]: 0 } : {}
  switch (field) {
    case 'kind':
      return found(detectEntryKind(value))
    case 'mobile': {
      // "Mobile" also asks for his number.
      const phone = isNumber(value) && findNumberOfPerson(value)
      if (phone) return { phone }
      const { ram, storage } = readRamStorage(value)
      return { mobile: value, ram: before.ram ?? ram, storage: before.storage ?? storage }
    }
    case 'imeis':
      return findImeis(value).length ? {} : undefined
    case 'phone':
      return found(findNumberOfPerson(value))
    case 'cnic':
      return found(value.replace(/[^\d-]/g, ''))
    case 'paid':
      if (word === 'udhaar') return { paid: amount ?? 0 }
      if (amount === undefined && !(method || saysAll(value) || saysDone(value))) return
      if (amount === undefined && (saysNo(value) || saysUdhaar(value))) return
      return { paid: amount, method: method ?? before.method }
    case 'udhaar':
      return found(amount ?? (saysAll(value) && !saysNo(value) ? allOfIt : undefined))
    case 'amount':
      return amount === undefined ? undefined : { amount, method: before.method ?? method }
    case 'diya':
    case 'liya':
      // Money that went both ways is two entries.
      if (before.lendDir || amount === undefined) return
      return amount ? { amount, lendDir: field === 'diya' ? 'out' : 'in' } : {}
    case 'method':
      return word === 'udhaar' ? { udhaar: before.udhaar || allOfIt } : found(method)
    case 'condition':
      return found(detectCondition(value))
    case 'pta':
      return found(detectPtaStatus(value))
    case 'storage':
      return { storage: readRamStorage(value).storage ?? (/^\d+$/.test(value) ? `${value}GB` : value) }
    case 'due':
      return found(readDay(value, { from: localDate() }))
    case 'person': {
      // With his number beside it, which a line of its own may have told already.
      const { name, phone, notWhole, cnic } = newPartyOf(value)
      return { person: name, phone: before.phone ?? phone ?? notWhole, cnic: before.cnic ?? cnic }
    }
    case 'by':
    case 'note':
      return { [field]: value }
    case 'price':
    case 'cost':
    case 'asking':
      return found(amount)
    case 'battery':
    case 'ram':
      return found(readAmount(value.replace(/%|gb$/i, ''), 0))
    default:
      return field satisfies never
  }
}

/** Beside its amount. */
const saysMore = (value: string) => {
  const { amount, isUnclear } = readMoney(value)
  return amount !== undefined && isUnclear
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
function fillGaps(entry: ParsedEntry, text: string, chosen: EntryKind | undefined, isMoneyUnclear: boolean) {
  entry.condition ??= detectCondition(entry.mobile ?? '')
  entry.pta ??= detectPtaStatus(entry.mobile ?? '')
  entry.kind = chosen ?? entry.kind ?? kindOfAll(entry, text)
  const { kind } = entry
  if (kind === 'purchase' && entry.cost === undefined)
    Object.assign(entry, { cost: entry.price, price: undefined })
  if (kind === 'lending') entry.lendDir ??= saysTook(text) ? 'in' : 'out'
  if (kind && !isTrade(kind)) {
    entry.amount ??= entry.paid ?? entry.price
    // "Received, method: udhaar": no money came.
    if (entry.udhaar === allOfIt && kind !== 'lending') entry.amount = undefined
  } else {
    const base = baseOf(kind, entry)
    // "Liye: 20,000" under a sale is what the customer gave. Under a purchase nobody can tell.
    if (entry.lendDir && !(kind === 'purchase' && entry.lendDir === 'in')) entry.paid ??= entry.amount
    // Where more is said of the money than was read, nothing counts as paid but what a line calls so.
    if (isMoneyUnclear || (entry.amount ?? base) !== base) entry.udhaar ||= allOfIt
    if (entry.udhaar !== undefined) entry.paid ??= Math.max(0, (base ?? 0) - entry.udhaar)
  }
  if (entry.udhaar === allOfIt) entry.udhaar = undefined
}

/** "Paid: 20,000" among a phone and its price makes no payment of a sale. */
function kindOfAll({ imeis, price, cost, mobile }: ParsedEntry, text: string) {
  const kind = detectEntryKind(text)
  return isTrade(kind) || kind === 'lending' || !(imeis.length || price || cost || mobile) ? kind : null
}

/** What people write before the colon, as `normaliseKey` leaves it. */
const keys = {
  kind: 'type kind entry qisam',
  mobile: 'mobile model set device handset mobilemodel phonemodel موبائل ماڈل',
  imeis: 'imei imei1 imei2 imeino imeinumber imeis',
  person:
    'customer gahak gahk grahak buyer kharidar khareedar name naam party person banda seller dealer supplier from bechnewala to گاہک نام ڈیلر',
  phone: 'phone phoneno number no mobileno mobilenumber cell contact fon whatsapp نمبر فون',
  cnic: 'cnic idcard id shanakhti nic شناختی',
  price: 'price rate qeemat qimat keemat sale bill total قیمت',
  paid: 'paid paidnow diye advance jama cash adaigi payment وصول ادا',
  udhaar: 'udhaar udhar baqi baki remaining balance credit ادھار باقی',
  cost: 'cost costprice purchaseprice khareed kharid buyprice purchase خرید',
  asking: 'asking askingprice saleprice sellprice bechna farokht',
  condition: 'condition halat haalat حالت',
  pta: 'pta ptastatus',
  battery: 'battery bh batteryhealth bat بیٹری',
  storage: 'storage memory rom gb space',
  ram: 'ram',
  amount: 'amount raqam rakam rupay rupees rs رقم',
  diya: 'diya gave given dia دیا',
  liya: 'liya liye took taken lia لیا',
  method: 'method via mode tareeqa tariqa zariya paymentmethod طریقہ',
  due: 'wapsi returndate due duedate date tareekh واپسی',
  by: 'by staff salesman bheja entryby سیلزمین',
  note: 'note notes remarks detail details nota نوٹ',
}
type Field = keyof typeof keys

/** A line of these that can't be read leaves it open what was paid. */
const money = new Set<Field>(['price', 'cost', 'paid', 'udhaar', 'amount', 'diya', 'liya', 'method'])
/** What these say of udhaar has been read. */
const settled = new Set<Field>(['paid', 'udhaar', 'method'])
/** Many a customer is called Baqi. */
const mentionsUdhaar = (field: Field, value: string) =>
  field === 'person' || field === 'by' ? detectPaymentWord(value) === 'udhaar' : saysUdhaar(value)

const fieldOfKey = new Map(
  Object.entries(keys).flatMap(([field, words]) =>
    words.split(' ').map((word) => [word, field as Field] as const),
  ),
)
