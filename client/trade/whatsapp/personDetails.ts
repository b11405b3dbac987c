import {
  addMissingPlus,
  digitsOnly,
  foldDigits,
  formatCnic,
  isValidPhone,
  phoneForApi,
} from '../../foundation/format/index.ts'

interface PersonDetails {
  name?: string
  phone?: string
  cnic?: string
  /** Digits that are neither a complete phone number nor a CNIC. */
  incompleteNumber?: string
}

/** Matches "0345 1234567" and "(0345) 1234567", but not the number in "Shop 12". */
const phonePattern = /(?:\((?=\+?\d+\)))?\+?\d[\d\s()-]{8,}\d/

/** Matches the label before a phone number or CNIC, such as "ph" in "Ali ph 0345 1234567". */
const numberLabelPattern = new RegExp(
  `(^|\\P{L})(?:(?:cnic|nic|phone|ph|mob(?:ile)?|cell|contact|number|no)[\\s.:#-]*)+(?=${phonePattern.source})`,
  'giu',
)

/** Splits a text about a person into his name, phone number and CNIC: "Ali 0345 1234567". */
export function splitPersonDetails(value: string): PersonDetails {
  const text = addMissingPlus(foldDigits(value.trim())).replace(numberLabelPattern, '$1')
  // Find the CNIC before the phone number, because a text can contain both: "Ali 35202-1234567-1 0300 1234567".
  const [, cnic] = /(?:^|[^\d+])([1-9]\d{4}[\s-]?\d{7}[\s-]?\d)(?!\d)/.exec(text) ?? []
  const textWithoutCnic = text.replace(cnic ?? '', ' ').trim()
  const phone = /\p{L}/u.test(textWithoutCnic) ? phonePattern.exec(textWithoutCnic)?.[0] : textWithoutCnic
  if (!cnic && phone === undefined) return { name: value.trim() }
  const name = textWithoutCnic
    .replace(phone ?? '', ' ')
    .replace(/\( *\)|[\s,:/-]+$/g, '')
    .replace(/\s+/g, ' ')
    .trim()
  return {
    ...(name && { name }),
    ...(cnic && { cnic: formatCnic(cnic) }),
    ...(phone &&
      (isValidPhone(phone)
        ? { phone: phoneForApi(phone) }
        : digitsOnly(phone) && { incompleteNumber: phone.trim() })),
  }
}
