import { type Country, countryByDial, pakistan } from './countries.ts'
import { digitsOnly, foldDigits } from './numbers.ts'

/*
 * Stored and sent forms: 03001234567 for a Pakistani mobile, +971501234567 for any other country.
 */

// Numbers that are copied out of a phone's contacts stand between invisible marks of direction.
const compact = (text: string) =>
  foldDigits(text).replace(/[\s\-().\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, '')
const withoutZeros = (digits: string) => digits.replace(/^0+/, '')

interface PhoneParts {
  country: Country
  national: string
}

/** Reads a number written with its country: +971 50 123 4567, 0044 7911 123456. */
export function parseInternational(text: string): PhoneParts | undefined {
  const [, rest = ''] = /^(?:\+|00)(.*)$/.exec(compact(text)) ?? []
  const digits = digitsOnly(rest)
  for (const length of [1, 2, 3]) {
    const country = countryByDial(digits.slice(0, length))
    if (country) return { country, national: withoutZeros(digits.slice(length)) }
  }
}

/** The number when it names a country other than Pakistan. */
function parseForeign(text: string): PhoneParts | undefined {
  const parts = parseInternational(text)
  return parts?.country === pakistan ? undefined : parts
}

/** The ten digits after the zero, however the number was written. */
export function pakistaniNational(text: string): string {
  const digits = digitsOnly(text)
  const national = digits.startsWith('0092')
    ? digits.slice(4)
    : digits.startsWith('92') && digits.length > 10
      ? digits.slice(2)
      : digits
  return national.replace(/^0/, '').slice(0, 10)
}

// A stored number of another country begins with a plus sign; "00…" is no stored form.
const storedForeign = (stored: string) => (stored.trim().startsWith('+') ? parseForeign(stored) : undefined)

export const countryOfNumber = (stored: string): Country => storedForeign(stored)?.country ?? pakistan

export const nationalPart = (stored: string): string =>
  storedForeign(stored)?.national ?? pakistaniNational(stored)

/** The stored form of a number typed for a country. */
export function composePhone(country: Country, typed: string): string {
  const abroad = country.dial !== pakistan.dial
  const national = abroad ? withoutZeros(digitsOnly(typed)).slice(0, country.max) : pakistaniNational(typed)
  if (!national) return ''
  return abroad ? `+${country.dial}${national}` : `0${national}`
}

/** The form the server takes; what is no phone number stays as it was written. */
export function phoneForApi(text: string): string {
  const foreign = parseForeign(text)
  if (foreign) return `+${foreign.country.dial}${foreign.national}`
  const phone = compact(text)
  if (phone.startsWith('+92')) return `0${phone.slice(3)}`
  if (phone.startsWith('0092')) return `0${phone.slice(4)}`
  if (phone.startsWith('92') && phone.length === 12) return `0${phone.slice(2)}`
  if (phone.startsWith('3') && phone.length === 10) return `0${phone}`
  return phone
}

export function isValidPhone(text: string): boolean {
  const phone = phoneForApi(text)
  if (!phone.startsWith('+')) return /^03\d{9}$/.test(phone)
  const parts = parseInternational(phone)
  if (!parts) return false
  const { country, national } = parts
  return (
    national.length >= country.min &&
    national.length <= country.max &&
    country.dial.length + national.length <= 15
  )
}

/** The digits of a WhatsApp link: 923001234567. */
export function whatsappNumber(text: string): string {
  const phone = text.trim()
  if (!phone) return ''
  const digits = digitsOnly(phone)
  if (phone.startsWith('+')) return digits
  if (digits.startsWith('0092')) return digits.slice(2)
  if (digits.startsWith('92') && digits.length === 12) return digits
  return `92${digits.replace(/^0/, '')}`
}

/** Opens a WhatsApp chat with the text ready. Without a number the user chooses whom to send it. */
export const whatsappLink = (phone: string | null | undefined, text?: string) =>
  `https://wa.me/${phone ? whatsappNumber(phone) : ''}${text ? `?text=${encodeURIComponent(text)}` : ''}`
