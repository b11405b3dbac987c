import type { DeviceCondition, PtaStatus } from '../../../contract/stock/values.ts'
import { findAmount, parseAmount } from '../../../contract/typed/amounts.ts'
import { parseDay } from '../../../contract/typed/days.ts'
import { findImeis } from '../../../contract/typed/imeis.ts'
import { digitsOnly, isValidPhone, localDate, phoneForApi } from '../../foundation/format/index.ts'
import { newPartyFromSearch } from '../../parties/newParty.ts'
import { type Field, fieldOfLabel } from './labels.ts'
import type { EntryMethod, EntryValues } from './message.ts'

/*
 * Reads the value behind a label. A value is read completely or not at all, because a single word can reverse its meaning:
 * "20,000" was paid, "20,000 kal" (tomorrow) wasn't.
 */

export interface Values extends Omit<EntryValues, 'imeis'> {
  storage?: string
  ram?: number
}
/** `undefined`, or only undefined values: the value wasn't understood. */
type Reading = { [Name in keyof Values]: Values[Name] | undefined } | undefined

const omitUndefined = (values: NonNullable<Reading>) =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined)) as Values

const hasKeys = (object: object) => Object.keys(object).length > 0

/** A day without a year is only understood if it is at most this many days ahead. */
const maxDaysAhead = 180

/** Returns the first value whose pattern matches. */
const createDetector =
  <Value extends string>(patterns: Record<Value, RegExp>) =>
  (text: string) =>
    (Object.keys(patterns) as Value[]).find((value) => patterns[value].test(text))

const detectPaymentWord = createDetector<EntryMethod | 'udhaar'>({
  udhaar: /^(udh?aa?r|credit|ادھار)$/i,
  cheque: /^(cheque|check|چیک)$/i,
  online:
    /^((online|bank|jazz ?(cash)?|easy ?paisa|ibft|transfer|raast|sadapay|nayapay|آن ?لائن|بینک)( |$))+$/i,
  cash: /^(cash|naqa?d|نقد)$/i,
})

const findCondition = createDetector<DeviceCondition>({
  open_box: /open ?box/i,
  patched: /patch/i,
  used: /\bused?\b|purana|second|(like|as|almost) new/i,
  box_pack: /box ?pack|\bsealed|\b(new|naya)(?=$|,| (non|pta|jv)\b)/i,
})

/** "Not used" and "no patch" don't name a condition. */
const detectCondition = (text: string) => findCondition(text.replace(/\bnot? \w+/gi, ''))

const detectPtaStatus = createDetector<Exclude<PtaStatus, 'unknown'>>({
  non_pta: /\b(non?|not|bina|without)[ -]*pta|\bpta (non?|not|nahi)\b|\bnon$/i,
  jv: /\bjv\b/i,
  cpid: /\bcp ?-? ?id\b/i,
  // "PTA pending" and "PTA patch" aren't approvals.
  pta_approved: /\bpta( approved)?(?=$|,| used| \d+ ?gb)/i,
})

/** "8/128" gives RAM and storage, "128 GB" only the storage. "10/10" is a grade for the phone's looks. */
function readRamStorage(text: string): Pick<Values, 'ram' | 'storage'> {
  const match = text.match(/\b(\d{1,2})\s*\/\s*(8|16|32|64|128|256|512|1024)\b/)
  if (match) return { ram: Number(match[1]), storage: `${match[2]}GB` }
  // In "12GB 256GB", the smaller size is the RAM.
  const sizes = [...text.toUpperCase().matchAll(/(\d{2,4})\s*(GB|TB)\b/g)]
  const [, size, unit] = sizes.sort((a, b) => Number(b[1]) - Number(a[1]))[0] ?? []
  return size ? { storage: size + unit } : {}
}

/** What the name of a model says about the phone: "Samsung A54 8/256 used PTA". */
export const readPhoneDetails = (model: string) =>
  omitUndefined({
    ...readRamStorage(model),
    condition: detectCondition(model),
    pta: detectPtaStatus(model),
  })

/** Reads an amount with a payment method, such as "20 hazar online". Either of them may be missing. */
function parseMoney(value: string) {
  const match = findAmount(value)
  const words = match ? match.remainingText : value
  const paymentWord = detectPaymentWord(words)
  return words && !paymentWord ? undefined : { amount: match && Math.round(match.amount), paymentWord }
}

/** Leaves out unclear prices of phones: dealers write 93 for 93,000. */
const omitUnclearPrice = (price: number | undefined) => (price && price < 1_000 ? undefined : price)

/**
 * Creates the function that reads the amount behind a label. `lendDir`: in a len-den, the label also tells whether the shop has
 * lent or borrowed. The function returns `{}` if the value was understood but adds nothing, and `undefined` if it wasn't
 * understood.
 */
const createAmountReader =
  (name: 'price' | 'cost' | 'amount', lendDir?: 'in' | 'out') =>
  (value: string): Reading => {
    const { amount, paymentWord } = parseMoney(value) ?? {}
    // People fill in both lines of a len-den: "Diya: 5,000", "Liya: 0".
    if (lendDir && amount === 0) return {}
    return (name === 'amount' ? amount : omitUnclearPrice(amount)) && paymentWord !== 'udhaar'
      ? { [name]: amount, method: paymentWord, lendDir }
      : undefined
  }

/** "Ali baqi kal" (Ali, the rest tomorrow) says more than a name. */
const mentionsPayment = (text: string) =>
  text.split(/[^\p{L}\p{M}]+/u).some((word) => {
    const field = fieldOfLabel(word)
    return field === 'paid' || field === 'udhaar' || detectPaymentWord(word)
  })

function readPerson(value: string): Reading {
  const { name, phone, cnic, incompleteNumber } = newPartyFromSearch(value)
  // "Ali (dost Kashif 0321 7654321)" (Ali, friend of Kashif) names two people.
  const isUnclear = incompleteNumber || /\d{4}|[(,/+]/.test(name ?? '') || mentionsPayment(name ?? '')
  return isUnclear ? undefined : { person: name, phone, cnic }
}

/** Reads the value of a field. `undefined`: it wasn't understood. */
export function readValue(field: keyof typeof valueReaders, value: string): Values | undefined {
  const reading = valueReaders[field](value)
  const values = reading && omitUndefined(reading)
  // An empty reading is understood: the IMEIs of a line are collected elsewhere.
  return values && (hasKeys(values) || !hasKeys(reading)) ? values : undefined
}

/** An IMEI may be followed by the two digits of its software version. More digits are another number. */
const maxDigitsPerImei = 17

const valueReaders: Record<Exclude<Field, 'kind'>, (value: string) => Reading> = {
  mobile(value) {
    // Don't lose a price or a second phone on this line: "iPhone 12 93,000", "A15 x 5".
    const hasPriceOrSecondPhone = /\d{5}|\d,\d|\b\d+ ?(k|hazar|lakh)\b|[@&*]|\d\w* x ?\d/i.test(value)
    const isPtaUnclear = /pta/i.test(value) && !detectPtaStatus(value)
    return hasPriceOrSecondPhone || isPtaUnclear || mentionsPayment(value) ? undefined : { mobile: value }
  },
  imeis: (value) =>
    /\p{L}/u.test(value) || digitsOnly(value).length > findImeis(value).length * maxDigitsPerImei
      ? undefined
      : {},
  person: readPerson,
  from: readPerson,
  to: readPerson,
  phone: (value) => (isValidPhone(value) ? { phone: phoneForApi(value) } : undefined),
  cnic: (value) => (/^[\d -]+$/.test(value) ? { cnic: value.replaceAll(' ', '') } : undefined),
  price: createAmountReader('price'),
  cost: createAmountReader('cost'),
  amount: createAmountReader('amount'),
  diya: createAmountReader('amount', 'out'),
  liya: createAmountReader('amount', 'in'),
  asking: (value) => ({ asking: omitUnclearPrice(parseAmount(value)) }),
  udhaar: (value) => ({ udhaar: parseAmount(value) }),
  paid(value) {
    const { amount, paymentWord } = parseMoney(value) ?? {}
    if (paymentWord === 'udhaar') return amount === undefined ? { paid: 0 } : undefined
    return { paid: amount, method: paymentWord }
  },
  method(value) {
    const method = detectPaymentWord(value)
    return { method: method === 'udhaar' ? undefined : method }
  },
  condition: (value) => ({ condition: detectCondition(value) }),
  pta: (value) => ({ pta: detectPtaStatus(`pta ${value}`) }),
  battery: (value) => ({ battery: parseAmount(value.replace('%', ''), 0) }),
  ram: (value) => ({ ram: parseAmount(value.replace(/gb$/i, ''), 0) }),
  storage: (value) => ({
    storage: readRamStorage(value).storage ?? (/^\d+$/.test(value) ? `${value}GB` : value),
  }),
  due(value) {
    const today = localDate()
    const year = Number(today.slice(0, 4))
    // "15 Feb" without a year means the next 15 February, if that is near.
    const comingDay = [year, year + 1]
      .map((dueYear) => parseDay(`${value} ${dueYear}`))
      .find((day) => day && day > today && day < localDate(maxDaysAhead))
    const due = parseDay(value) ?? comingDay
    // A day that is over is the date of the message, or a promise that the user must ask about.
    return { due: due && due > today ? due : undefined }
  },
  by: (value) => ({ by: mentionsPayment(value) ? undefined : value }),
  note: (value) => ({ note: value }),
}
