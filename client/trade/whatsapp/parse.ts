import { baseOf, type EntryKind, type EntryValues, isTrade } from './message.ts'
import {
  detectCondition,
  detectEntryKind,
  detectPaymentWord,
  detectPtaStatus,
  findImeisInText,
  findMobileNumber,
  normaliseKey,
  parseAmount,
  readRamStorage,
} from './readers.ts'

export interface ParsedEntry extends EntryValues {
  kind: EntryKind | null
  imeis: string[]
  /** The lines that were not understood. */
  unknown: string[]
  storage?: string
  ram?: number
}

/** Reads a message, whether the desk wrote it, somebody filled in a blank form, or typed it his own way. */
export function parseEntryMessage(text: string): ParsedEntry {
  const entry: ParsedEntry = { kind: null, imeis: [], unknown: [] }
  const lines = text.split('\n').map((line) => line.replace(/[\r*_~`]/g, '').trim())
  for (const line of lines.filter(Boolean)) {
    const imeis = findImeisInText(line)
    entry.imeis = [...new Set([...entry.imeis, ...imeis])]

    const at = line.search(/[:=–-]/)
    const key = line.slice(0, Math.max(0, at)).trimEnd()
    const field = key.length <= 30 && fieldOfKey.get(normaliseKey(key))
    const value = line.slice(at + 1).trim()
    if (!field) readLooseLine(entry, line, imeis.length > 0)
    else if (value) Object.assign(entry, readField(entry, field, value))
  }
  fillGaps(entry, text)
  return Object.fromEntries(Object.entries(entry).filter(([, value]) => value !== undefined)) as ParsedEntry
}

function readLooseLine(entry: ParsedEntry, line: string, hasImei: boolean) {
  const kind = !entry.kind && detectEntryKind(line)
  const phone = findMobileNumber(line)
  if (kind) entry.kind = kind
  else if (phone) entry.phone ??= phone
  else if (!hasImei) entry.unknown.push(line)
}

function readField(before: ParsedEntry, field: Field, value: string): Partial<ParsedEntry> {
  const amount = parseAmount(value)
  const word = detectPaymentWord(value)
  const method = word === 'udhaar' ? undefined : word
  switch (field) {
    case 'kind':
      return { kind: detectEntryKind(value) ?? before.kind }
    case 'mobile': {
      // "Mobile" also asks for his number.
      const phone = /^[\d\s+-]+$/.test(value) && findMobileNumber(value)
      if (phone) return { phone }
      const { ram, storage } = readRamStorage(value)
      return { mobile: value, ram: before.ram ?? ram, storage: before.storage ?? storage }
    }
    case 'imeis':
      return {}
    case 'phone':
      return { phone: findMobileNumber(value) ?? before.phone }
    case 'cnic':
      return { cnic: value.replace(/[^\d-]/g, '') || undefined }
    case 'paid':
      return { paid: word === 'udhaar' ? (amount ?? 0) : amount, method: method ?? before.method }
    case 'amount':
      return { amount, method: before.method ?? method }
    case 'diya':
      return { amount, lendDir: 'out' }
    case 'liya':
      return { amount, lendDir: 'in' }
    case 'method':
      return { method: method ?? before.method }
    case 'condition':
      return { condition: detectCondition(value) }
    case 'pta':
      return { pta: detectPtaStatus(value) }
    case 'storage':
      return { storage: readRamStorage(value).storage ?? (/^\d+$/.test(value) ? `${value}GB` : value) }
    case 'person':
    case 'due':
    case 'by':
    case 'note':
      return { [field]: value }
    case 'price':
    case 'udhaar':
    case 'cost':
    case 'asking':
    case 'battery':
    case 'ram':
      return { [field]: amount }
    default:
      return field satisfies never
  }
}

/** What no line said, but the message as a whole does. */
function fillGaps(entry: ParsedEntry, text: string) {
  entry.condition ??= detectCondition(entry.mobile ?? '')
  entry.pta ??= detectPtaStatus(entry.mobile ?? '')
  entry.kind ??= detectEntryKind(text)
  const { kind, udhaar } = entry
  if (kind === 'purchase' && entry.cost === undefined)
    Object.assign(entry, { cost: entry.price, price: undefined })
  if (kind && !isTrade(kind)) entry.amount ??= entry.paid ?? entry.price
  if (kind === 'lending') entry.lendDir ??= /liya|took|taken|لیا/i.test(text) ? 'in' : 'out'
  const base = baseOf(kind, entry)
  if (base !== undefined && udhaar !== undefined) entry.paid ??= Math.max(0, base - udhaar)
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

const fieldOfKey = new Map(
  Object.entries(keys).flatMap(([field, words]) =>
    words.split(' ').map((word) => [word, field as Field] as const),
  ),
)
