import { foldDigits } from '../search.ts'
import { type Country, countryByDial, pakistan } from './countries.ts'

/*
 * Stored and sent forms: 03001234567 for a Pakistani mobile, 04235761234 for a landline, +971501234567 for any other country.
 */

// Numbers that are copied out of a phone's contacts stand between invisible marks of direction.
const compact = (text: string) =>
  foldDigits(text).replace(/[\s\-().\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, '')
export const withoutZeros = (digits: string) => digits.replace(/^0+/, '')

/** In its stored form. Only a shop's own phone may be one: nobody signs in with it, and it has no WhatsApp. */
export const isLandline = (phone: string) => /^0[124-9]\d{7,9}$/.test(phone)

interface PhoneParts {
  country: Country
  national: string
}

/** Reads a number written with its country: +971 50 123 4567, 0044 7911 123456. */
export function parseInternational(text: string): PhoneParts | undefined {
  const [, rest = ''] = /^(?:\+|00)(.*)$/.exec(compact(text)) ?? []
  const digits = rest.replace(/\D/g, '')
  for (const length of [1, 2, 3]) {
    const country = countryByDial(digits.slice(0, length))
    if (country) return { country, national: withoutZeros(digits.slice(length)) }
  }
}

/** The number when it names a country other than Pakistan. */
export function parseForeign(text: string): PhoneParts | undefined {
  const parts = parseInternational(text)
  return parts?.country === pakistan ? undefined : parts
}

/** The stored form of a number, however it was written. What is no phone number, or more than one, stays as it was. */
export function phoneForApi(text: string): string {
  const phone = compact(text)
  if (!/^\+?\d+$/.test(phone)) return text.trim()
  const foreign = parseForeign(phone)
  if (foreign) return `+${foreign.country.dial}${foreign.national}`
  return (
    phone
      // Also +92 (0)300, and what a number cell has left of it.
      .replace(/^(?:\+92|0092|92)?0?(?=3\d{9}$)/, '0')
      .replace(/^(?:\+|00)920?(?=[1-9])/, '0')
  )
}

/** Whether 13 digits are a number from abroad without its plus: no identity card begins as these countries' mobile numbers do. */
const isForeignMobile = (digits: string) => /^(234[7-9]|491[5-7]|628|861[3-9]|8801[3-9])/.test(digits)

/** In a text with Latin digits, such numbers get the plus that tells them from identity cards. */
export const withForeignPlus = (text: string) =>
  text.replace(/(^|[^\d+])(\d(?:[\s-]?\d){12})(?!\d)/g, (whole, before, number) =>
    isForeignMobile(compact(number)) ? `${before}+${number}` : whole,
  )
