import { addDays, type Day } from '../../../contract/days.ts'
import { findAmount } from '../../../contract/typed/amounts.ts'
import { parseDay } from '../../../contract/typed/days.ts'
import { findImeis } from '../../../contract/typed/imeis.ts'
import { digitsOnly, isValidPhone, localDate, phoneForApi } from '../../foundation/format/index.ts'
import type { MessageField } from './labels.ts'
import type { EntryValues } from './message.ts'
import { splitPersonDetails } from './personDetails.ts'
import {
  detectCondition,
  detectPaymentWord,
  detectPtaStatus,
  findMobileNumber,
  hasUnclearWords,
  mentionsDebt,
  readRamStorage,
  removeUdhaarWords,
} from './words.ts'

/* Reads the value behind a label. Other words may stand beside it: "54,000 only", "40,000 by cash". */

export interface ParsedValues extends Omit<EntryValues, 'imeis'> {
  storage?: string
  ram?: number
  /** Other words may say who has paid, or that nobody has: "Price: 50,000 agle hafte" (next week). */
  hasUnreadWords?: boolean
}
/** `undefined`, or only undefined values: the value wasn't understood. */
type ParseResult = { [Name in keyof ParsedValues]: ParsedValues[Name] | undefined } | undefined

const omitUndefined = (values: NonNullable<ParseResult>) =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined)) as ParsedValues

/** Parses the value of a field. `undefined`: the value wasn't understood. */
export function parseValue(field: Exclude<MessageField, 'kind'>, value: string): ParsedValues | undefined {
  const result = valueParsers[field](value)
  if (!result) return
  const values = omitUndefined(result)
  // An empty object means that the value was understood, but isn't needed here: other code collects the IMEIs, for example.
  if (Object.keys(result).length && !Object.keys(values).length) return
  // If the value mentions a debt, `hasUnreadWords` keeps the form from assuming that everything was paid.
  return mentionsDebt(value) ? { ...values, hasUnreadWords: true } : values
}

/** What the name of a model says about the phone: "Samsung A54 8/256 used PTA". */
export const parsePhoneDetails = (model: string) =>
  omitUndefined({
    ...readRamStorage(model),
    condition: detectCondition(model),
    pta: detectPtaStatus(model),
  })

/**
 * Reads an amount with its payment method, such as "20 hazar online". Either of them may be missing. Amounts below `minimum` aren't
 * read, because dealers write 93 for 93,000, and neither is foreign money.
 */
function parseMoney(value: string, minimum = 100) {
  const match = findAmount(value)
  const isUnclear =
    !match || (match.amount > 0 && match.amount < minimum) || /[$€£]|\b(aed|dirham|usd|dollar)/i.test(value)
  const otherWords = isUnclear ? value : match.remainingText
  const paymentWord = detectPaymentWord(otherWords)
  return {
    amount: isUnclear ? undefined : Math.round(match.amount),
    method: paymentWord === 'udhaar' ? undefined : paymentWord,
    hasUnreadWords: hasUnclearWords(otherWords) || undefined,
  }
}

const createPriceParser =
  (name: 'price' | 'cost') =>
  (value: string): ParseResult => {
    const { amount, ...otherValues } = parseMoney(value, 1_000)
    return amount ? { [name]: amount, ...otherValues } : undefined
  }

/** Creates the function that reads a payment. In a len-den, the label also tells whether the shop has lent or borrowed. */
const createAmountParser =
  (lendDir?: 'in' | 'out') =>
  (value: string): ParseResult => {
    const { amount, method, hasUnreadWords } = parseMoney(value)
    // People fill in both amounts of a len-den: "Diya: 0" (gave), "Liya: 2,500" (took).
    if (lendDir && amount === 0) return {}
    return !amount || hasUnreadWords ? undefined : { amount, method, lendDir }
  }

/** Matches a price or a number of phones behind a name: "iPhone 12 93,000", "A15 x 5". The number in "Nokia 3300" is a model. */
const pricePattern = /\d{5}|\d,\d{3}|\d\D+\d\d00\b|\d\s*(k|hazar|lakh)\b|\d\w* x ?\d/i

/** Parses a day with or without its year. */
function parseDayNearToday(value: string): Day | undefined {
  const today = localDate()
  const year = Number(today.slice(0, 4))
  // Without a year, "15 Feb" means the next 15 February, unless the last one was less than three months ago. For example, on 2
  // January, "30 Dec" means three days ago.
  const days = [year - 1, year, year + 1].map((candidateYear) => parseDay(`${value} ${candidateYear}`))
  return parseDay(value) ?? days.find((day) => day && day > addDays(today, -90))
}

/** Reads the day on which money is paid back. A day that is over is a typing error: "15 Jan 2026" in December 2026. */
export function parseDueDay(due = ''): Day | undefined {
  const day = parseDayNearToday(due)
  return day && day >= localDate() ? day : undefined
}

/** An IMEI may be followed by the two digits of its software version. More digits are another number. */
const maxDigitsPerImei = 17

const valueParsers: Record<Exclude<MessageField, 'kind'>, (value: string) => ParseResult> = {
  mobile: (value) => (pricePattern.test(value) ? undefined : { mobile: value }),
  imeis: (value) =>
    digitsOnly(value).length > findImeis(`IMEI ${value}`).length * maxDigitsPerImei ? undefined : {},
  person(value) {
    const { name = '', phone, cnic, incompleteNumber } = splitPersonDetails(value)
    return incompleteNumber || pricePattern.test(name)
      ? undefined
      : { person: name || undefined, phone, cnic }
  },
  phone: (value) => ({ phone: isValidPhone(value) ? phoneForApi(value) : findMobileNumber(value) }),
  cnic: (value) => ({ cnic: value.replace(/[^\d-]/g, '') || undefined }),
  price: createPriceParser('price'),
  cost: createPriceParser('cost'),
  amount: createAmountParser(),
  diya: createAmountParser('out'),
  liya: createAmountParser('in'),
  asking: (value) => ({ asking: parseMoney(value, 1_000).amount }),
  udhaar(value) {
    const text = removeUdhaarWords(value)
    // "Baqi: 14,000 cash" means that the rest (baqi) was paid as well.
    return findAmount(text)?.remainingText ? undefined : { udhaar: parseMoney(text).amount }
  },
  paid(value) {
    if (detectPaymentWord(value) === 'udhaar' && !/\d/.test(value)) return { paid: 0 }
    const { amount, method, hasUnreadWords } = parseMoney(value)
    // "Paid: cash" means the whole price.
    return hasUnreadWords ? undefined : { paid: amount, method }
  },
  method(value) {
    const { method, hasUnreadWords } = parseMoney(value)
    // "cash / online" doesn't say which of them.
    return method && !/[+/&]/.test(value) ? { method, hasUnreadWords } : undefined
  },
  condition: (value) => ({ condition: detectCondition(value) }),
  pta: (value) => ({ pta: detectPtaStatus(value) }),
  battery: (value) => ({ battery: findAmount(value, 0)?.amount }),
  ram: (value) => ({ ram: findAmount(value.replace(/gb/i, ''), 0)?.amount }),
  storage: (value) => ({
    storage: readRamStorage(value).storage ?? (/^\d+$/.test(value) ? `${value}GB` : value),
  }),
  due: (value) => ({ due: value }),
  date(value) {
    const day = parseDayNearToday(value)
    return day && day <= localDate() ? {} : { due: value }
  },
  // "By: easypaisa" says how the bill was paid.
  by: (value) => ({ by: detectPaymentWord(value) ? undefined : value }),
  note: (value) => ({ note: value }),
}
