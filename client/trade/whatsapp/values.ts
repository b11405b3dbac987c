import { findAmount } from '../../../contract/typed/amounts.ts'
import { parseDay } from '../../../contract/typed/days.ts'
import { findImeis } from '../../../contract/typed/imeis.ts'
import { digitsOnly, isValidPhone, localDate, phoneForApi } from '../../foundation/format/index.ts'
import { newPartyFromSearch } from '../../parties/newParty.ts'
import type { Field } from './labels.ts'
import type { EntryValues } from './message.ts'
import {
  allPaymentWords,
  detectCondition,
  detectPaymentWord,
  detectPtaStatus,
  findMobileNumber,
  readRamStorage,
} from './words.ts'

/* Reads the value behind a label. Other words may stand beside it: "54,000 only", "40,000 by cash". */

export interface Values extends Omit<EntryValues, 'imeis'> {
  storage?: string
  ram?: number
  /** Other words may say who has paid, or that nobody has: "Price: 50,000 agle hafte" (next week). */
  hasUnreadWords?: boolean
}
/** `undefined`, or only undefined values: the value wasn't understood. */
type Reading = { [Name in keyof Values]: Values[Name] | undefined } | undefined

const omitUndefined = (values: NonNullable<Reading>) =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined)) as Values

/** Reads the value of a field. `undefined`: it wasn't understood. */
export function readValue(field: Exclude<Field, 'kind'>, value: string): Values | undefined {
  const reading = valueReaders[field](value)
  if (!reading) return
  const values = omitUndefined(reading)
  // An empty reading is understood: the IMEIs of a line are collected elsewhere.
  return Object.keys(values).length || !Object.keys(reading).length ? values : undefined
}

/** What the name of a model says about the phone: "Samsung A54 8/256 used PTA". */
export const readPhoneDetails = (model: string) =>
  omitUndefined({
    ...readRamStorage(model),
    condition: detectCondition(model),
    pta: detectPtaStatus(model),
  })

/** Reads a whole number. Of two, such as "40,000 + 5,000", nobody knows which one is meant. */
function parseAmount(value: string): number | undefined {
  const match = findAmount(value)
  return match && Math.round(match.amount)
}

/** Reads an amount with its payment method, such as "20 hazar online". Either of them may be missing. */
function parseMoney(value: string) {
  const amount = parseAmount(value)
  const words = findAmount(value)?.remainingText ?? value
  const paymentWord = detectPaymentWord(words)
  const hasOtherWords = /[\p{L}\d]/u.test(words.replace(allPaymentWords, ''))
  return {
    // The word in "45 hzr" may mean thousand.
    amount: hasOtherWords && amount && amount < 1_000 ? undefined : amount,
    method: paymentWord === 'udhaar' ? undefined : paymentWord,
    isUdhaar: paymentWord === 'udhaar',
    hasOtherWords,
  }
}

/** Whether an amount is still to come: "30,000 kal dega" (he will pay tomorrow). */
const isPromise = (value: string) => /\b(nahi|not|kal|dega)\b|نہیں|دے گا/i.test(value)

/** Leaves out unclear prices of phones: dealers write 93 for 93,000. */
const omitUnclearPrice = (price?: number) => (price && price < 1_000 ? undefined : price)

/** Creates the function that reads an amount. In a len-den, the label also tells whether the shop has lent or borrowed. */
const createAmountReader =
  (name: 'price' | 'cost' | 'amount', lendDir?: 'in' | 'out') =>
  (value: string): Reading => {
    const { amount, method, isUdhaar, hasOtherWords } = parseMoney(value)
    // People fill in both lines of a len-den: "Diya: 5,000", "Liya: 0".
    if (lendDir && amount === 0) return {}
    const clearAmount = name === 'amount' ? amount : omitUnclearPrice(amount)
    if (clearAmount === undefined || isPromise(value)) return
    return { [name]: clearAmount, method, lendDir, hasUnreadWords: isUdhaar || hasOtherWords || undefined }
  }

/** An IMEI may be followed by the two digits of its software version. More digits are another number. */
const maxDigitsPerImei = 17

const valueReaders: Record<Exclude<Field, 'kind'>, (value: string) => Reading> = {
  mobile(value) {
    // Don't lose the price or the number of phones: "iPhone 12 93,000", "A15 x 5".
    const hasAmount = /\d{5}|\d,\d{3}|\d\d00\b|\d\s*(k|hazar|lakh)\b|\d\w* x ?\d/i.test(value)
    return hasAmount ? undefined : { mobile: value, hasUnreadWords: parseMoney(value).isUdhaar || undefined }
  },
  imeis: (value) =>
    digitsOnly(value).length > findImeis(`IMEI ${value}`).length * maxDigitsPerImei ? undefined : {},
  person(value) {
    const { name, phone, cnic, incompleteNumber } = newPartyFromSearch(value)
    const hasUnreadWords = parseMoney(value).isUdhaar || undefined
    return incompleteNumber ? undefined : { person: name, phone, cnic, hasUnreadWords }
  },
  phone: (value) => ({ phone: isValidPhone(value) ? phoneForApi(value) : findMobileNumber(value) }),
  cnic: (value) => ({ cnic: value.replace(/[^\d-]/g, '') || undefined }),
  price: createAmountReader('price'),
  cost: createAmountReader('cost'),
  amount: createAmountReader('amount'),
  diya: createAmountReader('amount', 'out'),
  liya: createAmountReader('amount', 'in'),
  asking: (value) => ({ asking: omitUnclearPrice(parseAmount(value)) }),
  udhaar: (value) => ({ udhaar: parseMoney(value).amount }),
  paid(value) {
    const { amount, method, isUdhaar, hasOtherWords } = parseMoney(value)
    if (isUdhaar && !/\d/.test(value)) return { paid: 0 }
    // "Paid: cash" means the whole price. In "20,000 baqi kal", only the rest (baqi) is still to come.
    const isUnclear = amount === undefined ? hasOtherWords : !isUdhaar && isPromise(value)
    return isUnclear ? undefined : { paid: amount, method }
  },
  method: (value) => ({ method: parseMoney(value).method }),
  condition: (value) => ({ condition: detectCondition(value) }),
  pta: (value) => ({ pta: detectPtaStatus(value) }),
  battery: (value) => ({ battery: parseAmount(value) }),
  ram: (value) => ({ ram: parseAmount(value.replace(/gb/i, '')) }),
  storage: (value) => ({
    storage: readRamStorage(value).storage ?? (/^\d+$/.test(value) ? `${value}GB` : value),
  }),
  due(value) {
    const year = Number(localDate().slice(0, 4))
    // "15 Feb" means the next 15 February.
    const days = [value, `${value} ${year}`, `${value} ${year + 1}`].map(parseDay)
    const due = days.find((day) => day && day > localDate())
    // A day that is over is the date of the message.
    return due || !days[0] ? { due } : {}
  },
  // "By: easypaisa" says how the bill was paid.
  by: (value) => ({ by: detectPaymentWord(value) ? undefined : value }),
  note: (value) => ({ note: value }),
}
