import type { CashAccountKind } from '../../contract/accounts.ts'
import type { EntryType } from '../../contract/books.ts'
import type { PaymentMethod } from '../../contract/payments.ts'
import type { Words } from '../core/documents/paper.ts'

/** What an entry is called on printed lists. */
export const entryWords: Record<EntryType, Words> = {
  invoice: { en: 'Sale', ur: 'سیل' },
  purchase: { en: 'Purchase', ur: 'خریداری' },
  payment: { en: 'Payment', ur: 'ادائیگی' },
  lending: { en: 'Len-den', ur: 'لین دین' },
  repair: { en: 'Repair', ur: 'مرمت' },
  loan: { en: 'Amanat', ur: 'امانت' },
  branch_transfer: { en: 'Branch transfer', ur: 'برانچ ٹرانسفر' },
  opening_stock: { en: 'Old stock', ur: 'پرانا اسٹاک' },
  opening_balance: { en: 'Old balance', ur: 'پرانا حساب' },
  expense: { en: 'Expense', ur: 'خرچہ' },
  sale_return: { en: 'Return from customer', ur: 'گاہک کی واپسی' },
  purchase_return: { en: 'Return to seller', ur: 'بیچنے والے کو واپسی' },
  transfer: { en: 'Transfer', ur: 'ٹرانسفر' },
  other: { en: 'Other', ur: 'دیگر' },
  invoice_void: { en: 'Sale deleted', ur: 'سیل ڈیلیٹ ہوئی' },
  purchase_void: { en: 'Purchase deleted', ur: 'خریداری ڈیلیٹ ہوئی' },
  sale_return_void: { en: 'Return undone', ur: 'واپسی منسوخ ہوئی' },
  purchase_return_void: { en: 'Return undone', ur: 'واپسی منسوخ ہوئی' },
}

/** How money came or went: by a way of paying, or into an account. */
export const wayWords: Record<PaymentMethod | CashAccountKind, Words> = {
  cash: { en: 'Cash', ur: 'نقد' },
  online: { en: 'Online', ur: 'آن لائن' },
  cheque: { en: 'Cheque', ur: 'چیک' },
  remittance: { en: 'From abroad', ur: 'بیرونِ ملک سے' },
  bank: { en: 'Bank', ur: 'بینک' },
  easypaisa: { en: 'Easypaisa', ur: 'ایزی پیسہ' },
  jazzcash: { en: 'JazzCash', ur: 'جاز کیش' },
}
