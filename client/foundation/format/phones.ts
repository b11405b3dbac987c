import {
  addMissingPlus,
  parseForeign,
  parseInternational,
  phoneForApi,
  stripLeadingZeros,
} from '../../../contract/typed/phones.ts'
import { type Country, pakistan } from './countries.ts'
import { digitsOnly } from './numbers.ts'

export { addMissingPlus, parseInternational, phoneForApi }

/** Returns a Pakistani number without its country code and its leading 0: 3001234567. */
function pakistaniNational(text: string): string {
  const digits = digitsOnly(text)
  const national = digits.startsWith('0092')
    ? digits.slice(4)
    : digits.startsWith('92') && digits.length > 10
      ? digits.slice(2)
      : digits
  return national.replace(/^0/, '').slice(0, 10)
}

// Parses a stored foreign number, which always begins with a plus sign.
const parseStoredForeign = (storedPhone: string) =>
  storedPhone.trim().startsWith('+') ? parseForeign(storedPhone) : undefined

export const countryOfNumber = (storedPhone: string): Country =>
  parseStoredForeign(storedPhone)?.country ?? pakistan

export const nationalPart = (storedPhone: string): string =>
  parseStoredForeign(storedPhone)?.national ?? pakistaniNational(storedPhone)

/** Converts a typed number to its stored form. */
export function composePhone(country: Country, typedNumber: string): string {
  const isForeign = country.dial !== pakistan.dial
  const national = isForeign
    ? stripLeadingZeros(digitsOnly(typedNumber)).slice(0, country.max)
    : pakistaniNational(typedNumber)
  if (!national) return ''
  return isForeign ? `+${country.dial}${national}` : `0${national}`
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

/** Returns the digits for a WhatsApp link: 923001234567. */
export function whatsappNumber(text: string): string {
  const phone = text.trim()
  if (!phone) return ''
  const digits = digitsOnly(phone)
  if (phone.startsWith('+')) return digits
  if (digits.startsWith('0092')) return digits.slice(2)
  if (digits.startsWith('92') && digits.length === 12) return digits
  return `92${digits.replace(/^0/, '')}`
}

/** Returns a link that opens a WhatsApp chat with a prepared text. Without a number, the user chooses the recipient. */
export const whatsappLink = (phone: string | null | undefined, text?: string) =>
  `https://wa.me/${phone ? whatsappNumber(phone) : ''}${text ? `?text=${encodeURIComponent(text)}` : ''}`
