import {
  addMissingPlus,
  digitsOnly,
  foldDigits,
  formatCnic,
  isValidPhone,
  phoneForApi,
} from '../foundation/format/index.ts'

/** What the shop knows about a party before it is saved. */
export interface NewParty {
  name?: string
  phone?: string
  cnic?: string
  /** Digits that are neither a complete phone number nor a CNIC. The form shows them in an error and doesn't save them. */
  incompleteNumber?: string
}

/** Matches "0345 1234567" and "(0345) 1234567", but not the number in "Shop 12". */
const phonePattern = /(?:\((?=\+?\d+\)))?\+?\d[\d\s()-]{8,}\d/

/** Matches the label before a phone number or CNIC, such as "ph" in "Ali ph 0345 1234567". */
const numberLabelPattern = new RegExp(
  `(^|\\P{L})(?:(?:cnic|nic|phone|ph|mob(?:ile)?|cell|contact|number|no)[\\s.:#-]*)+(?=${phonePattern.source})`,
  'giu',
)

/** Splits a search text into name, phone number and CNIC, to fill in the form for a new party. */
export function newPartyFromSearch(search: string): NewParty {
  const text = addMissingPlus(foldDigits(search.trim())).replace(numberLabelPattern, '$1')
  // Find the CNIC before the phone number, because a text can contain both: "Ali 35202-1234567-1 0300 1234567".
  const [, cnic] = /(?:^|[^\d+])([1-9]\d{4}[\s-]?\d{7}[\s-]?\d)(?!\d)/.exec(text) ?? []
  const textWithoutCnic = text.replace(cnic ?? '', ' ').trim()
  const phone = /\p{L}/u.test(textWithoutCnic) ? phonePattern.exec(textWithoutCnic)?.[0] : textWithoutCnic
  if (!cnic && phone === undefined) return { name: search.trim() }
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
