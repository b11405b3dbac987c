import type { SecurityEvent } from '../reports/audit-staff.ts'
import type { CashAccountKind } from './accounts.ts'

/** The names of the money accounts that the server opens. The shop can rename them. */
export const defaultAccountNames: Record<CashAccountKind, { en: string; ur: string }> = {
  cash: { en: 'Cash (galla)', ur: 'گلہ' },
  bank: { en: 'Bank', ur: 'بینک' },
  easypaisa: { en: 'Easypaisa', ur: 'ایزی پیسہ' },
  jazzcash: { en: 'JazzCash', ur: 'جاز کیش' },
  cheque: { en: 'Cheques', ur: 'چیک' },
  remittance: { en: 'Money on its way from abroad', ur: 'باہر سے آنے والی رقم' },
}

/** The name of the account for cheques up to release 2.0. It still stands in the log. */
const oldChequeAccountName = { en: 'Cheques not yet cleared', ur: 'چیک جو ابھی کلیئر نہیں ہوئے' }

const urduNames = new Map(
  [...Object.values(defaultAccountNames), oldChequeAccountName].map(({ en, ur }) => [en, ur]),
)

/**
 * Translates the name of an account, or of a transfer such as "Cash (galla) → Bank". Names that the shop typed stay unchanged.
 */
export function translateAccountName(text: string) {
  const names = text.split(' → ').map((name) => urduNames.get(name) ?? name)
  // Urdu is read from right to left, so the arrow is reversed. The invisible characters around the names keep this order even if
  // the names are in Latin letters.
  const ur =
    names.length > 1 ? `\u2067${names.map((name) => `\u2068${name}\u2069`).join(' ← ')}\u2069` : names[0]!
  return { en: text, ur }
}

/**
 * Translates the name in an activity entry if it is an account's name. Other names stay unchanged: a customer can be called Bank.
 */
export const translateLoggedName = ({ action, entity }: { action: string; entity: string }, name: string) =>
  entity === 'cash_account' || (entity === 'ledger_group' && action === 'create')
    ? translateAccountName(name)
    : { en: name, ur: name }

/**
 * Returns the name in a row of the owner's security list, in English and Urdu. Only the names of money accounts are translated.
 */
export function translateSecurityLabel({ kind, label, link, log_entry }: SecurityEvent) {
  if (log_entry) return translateLoggedName(log_entry, label)
  const isAccountName = !link && ['transfer', 'opening_balance', 'reversal'].includes(kind)
  return isAccountName ? translateAccountName(label) : { en: label, ur: label }
}
