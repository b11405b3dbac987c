import { foldDigits } from '../search.ts'
import { type Country, countryByDial, pakistan } from './countries.ts'

/*
 * The stored form of phone numbers: 03001234567 for a Pakistani mobile, 04235761234 for a landline, +971501234567 for other
 * countries.
 */

// Removes blanks, hyphens, brackets and dots. Numbers that were copied from a phone's contacts also have invisible direction
// marks.
const removeSeparators = (text: string) =>
  foldDigits(text).replace(/[\s\-().\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, '')
export const stripLeadingZeros = (digits: string) => digits.replace(/^0+/, '')

/** Nobody can sign in with a landline or get WhatsApp messages there, so only a shop's own number may be one. */
export const isLandline = (phone: string) => /^0[124-9]\d{7,9}$/.test(phone)

interface PhoneParts {
  country: Country
  national: string
}

/** Parses a number with its country code: +971 50 123 4567, 0044 7911 123456. */
export function parseInternational(text: string): PhoneParts | undefined {
  const [, internationalNumber = ''] = /^(?:\+|00)(.*)$/.exec(removeSeparators(text)) ?? []
  const digits = internationalNumber.replace(/\D/g, '')
  for (const length of [1, 2, 3]) {
    const country = countryByDial(digits.slice(0, length))
    if (country) return { country, national: stripLeadingZeros(digits.slice(length)) }
  }
}

/** Parses a foreign number with its country code. Returns undefined for numbers of Pakistan. */
export function parseForeign(text: string): PhoneParts | undefined {
  const parts = parseInternational(text)
  return parts?.country === pakistan ? undefined : parts
}

/** Converts a number to its stored form. A text that isn't exactly one phone number is returned unchanged. */
export function phoneForApi(text: string): string {
  const phone = removeSeparators(text)
  if (!/^\+?\d+$/.test(phone)) return text.trim()
  const foreign = parseForeign(phone)
  if (foreign) return `+${foreign.country.dial}${foreign.national}`
  return (
    phone
      // Replace Pakistan's country code by a 0, also in "+92 (0)300". A spreadsheet may have removed the plus sign: "92300".
      .replace(/^(?:\+92|0092|92)?0?(?=3\d{9}$)/, '0')
      .replace(/^(?:\+|00)920?(?=[1-9])/, '0')
  )
}

/** Whether 13 digits are a foreign mobile number without its plus sign. No CNIC begins with these digits. */
const isForeignMobile = (digits: string) => /^(234[7-9]|491[5-7]|628|861[3-9]|8801[3-9])/.test(digits)

/**
 * Adds the missing plus sign to foreign mobile numbers in a text. Without it, they would look like a CNIC. Expects Latin digits.
 */
export const addMissingPlus = (text: string) =>
  text.replace(/(^|[^\d+])(\d(?:[\s-]?\d){12})(?!\d)/g, (matchedText, before, number) =>
    isForeignMobile(removeSeparators(number)) ? `${before}+${number}` : matchedText,
  )
