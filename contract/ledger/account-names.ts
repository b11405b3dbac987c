import type { SecurityEvent } from '../reports/audit-staff.ts'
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
export function accountName(text: string) {
  const names = text.split(' → ').map((name) => inUrdu.get(name) ?? name)
  // Between two names in Latin letters the arrow would stand as in English, and tell that the money went back.
  const ur =
    names.length > 1 ? `\u2067${names.map((name) => `\u2068${name}\u2069`).join(' ← ')}\u2069` : names[0]!
  return { en: text, ur }
}

/** What an entry of the activity log is about. Only an account's name is read in Urdu: a customer too may be called Bank. */
export const loggedName = ({ action, entity }: { action: string; entity: string }, ref: string) =>
  entity === 'cash_account' || (entity === 'ledger_group' && action === 'create')
    ? accountName(ref)
    : { en: ref, ur: ref }

/** The same of the owner's security list, where a record of money between accounts concerns nobody who has a page. */
export function concernedName({ kind, label, link, logged }: SecurityEvent) {
  if (logged) return loggedName(logged, label)
  const isOfAccounts = !link && ['transfer', 'opening_balance', 'reversal'].includes(kind)
  return isOfAccounts ? accountName(label) : { en: label, ur: label }
}
