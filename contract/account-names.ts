import type { CashAccountKind } from './accounts.ts'

/** What the server calls the money accounts that it opens, until the shop gives them names of its own. */
export const givenNames: Record<CashAccountKind, { en: string; ur: string }> = {
  cash: { en: 'Cash (galla)', ur: 'گلہ' },
  bank: { en: 'Bank', ur: 'بینک' },
  easypaisa: { en: 'Easypaisa', ur: 'ایزی پیسہ' },
  jazzcash: { en: 'JazzCash', ur: 'جاز کیش' },
  cheque: { en: 'Cheques not yet cleared', ur: 'چیک جو ابھی کلیئر نہیں ہوئے' },
  remittance: { en: 'Money on its way from abroad', ur: 'باہر سے آنے والی رقم' },
}

const inUrdu = new Map(Object.values(givenNames).map(({ en, ur }) => [en, ur]))

/**
 * An account that a record names by one text, in both languages: given names are read in the reader's own, and what the
 * shop typed stays as typed. Two accounts, as "Cash (galla) → Bank", are named one by one.
 */
export const accountName = (text: string) => ({
  en: text,
  ur: text
    .split(' → ')
    .map((name) => inUrdu.get(name) ?? name)
    .join(' ← '),
})
