import {
  digitsOnly,
  foldDigits,
  formatCnic,
  isValidPhone,
  phoneForApi,
  withForeignPlus,
} from '../foundation/format/index.ts'

/** What is known of a person before his khata exists. */
export interface NewParty {
  name?: string
  phone?: string
  cnic?: string
  /** Digits that are no whole phone number or CNIC. They are kept apart, since a reminder to half a number would go to a stranger. */
  notWhole?: string
}

/** "0345 1234567" and "(0345) 1234567". A number that belongs to a name is shorter. */
const phoneNumber = /(?:\((?=\+?\d+\)))?\+?\d[\d\s()-]{8,}\d/

/** The words before a phone number or CNIC that say what it is: "Ali ph 0345 1234567". */
const numberWords = new RegExp(
  `(^|\\P{L})(?:(?:cnic|nic|phone|ph|mob(?:ile)?|cell|contact|number|no)[\\s.:#-]*)+(?=${phoneNumber.source})`,
  'giu',
)

/** Splits what somebody typed to find a person into his name, phone number and CNIC. */
export function newPartyFromSearch(search: string): NewParty {
  const typed = withForeignPlus(foldDigits(search.trim())).replace(numberWords, '$1')
  // The CNIC goes first: "Ali 35202-1234567-1 0300 1234567" has both.
  const [, cnic] = /(?:^|[^\d+])([1-9]\d{4}[\s-]?\d{7}[\s-]?\d)(?!\d)/.exec(typed) ?? []
  const others = typed.replace(cnic ?? '', ' ').trim()
  const phone = /\p{L}/u.test(others) ? phoneNumber.exec(others)?.[0] : others
  if (!cnic && phone === undefined) return { name: search.trim() }
  const name = others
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
        : digitsOnly(phone) && { notWhole: phone.trim() })),
  }
}
