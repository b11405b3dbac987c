import type { CashAccountKind } from '../../contract/money/accounts.ts'
import type { EntryType } from '../../contract/money/books.ts'
import type { PaymentMethod } from '../../contract/money/payments.ts'
import { type StoredTexts, translateStored } from '../../contract/words/stored-texts.ts'
import type { BilingualText } from '../core/documents/paper.ts'

/** The names of journal entries on printed lists. */
export const entryWords: Record<EntryType, BilingualText> = {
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

/** Memos for corrections of a purchase. Every role reads them on khatas, so they must not contain a price. */
export const correctionMemos = {
  seller: 'Seller corrected',
  paid: 'Paid amount corrected',
  cost: 'Purchase price corrected',
}

const memoTranslations: StoredTexts = [
  [/^Installment of (\S+)$/, '$1 ki qist', 'بل $1 کی قسط'],
  [/^Change of (\S+)$/, '$1 ki bachi hui raqam', 'بل $1 کی بچی ہوئی رقم'],
  [/^Above (\S+)$/, '$1 se zyada raqam', 'بل $1 سے زائد رقم'],
  [/^Edited, replaced by (\S+)$/, 'Durust kiya gaya, naya indraaj $1', 'درست کیا گیا، نیا اندراج $1'],
  [/^Moved from Walk-in to (.+)$/, 'Aam gahak se $1 ke naam', 'عام گاہک سے $1 کے نام'],
  [/^Moved from (.+) to (.+)$/, '$1 se $2 ke naam', '$1 سے $2 کے نام'],
  [/^Seller corrected$/, 'Bechne wala durust kiya gaya', 'بیچنے والا درست کیا گیا'],
  [/^Paid amount corrected$/, 'Ada raqam durust ki gayi', 'ادا رقم درست کی گئی'],
  [/^Purchase price corrected$/, 'Khareed qeemat durust ki gayi', 'قیمتِ خرید درست کی گئی'],
  [/^Opening balance$/, 'Ibtidai balance', 'ابتدائی بیلنس'],
]

/** Translates the memo of a journal entry if the program wrote it. What a user typed stays as typed. */
export function translateMemo(memo: string): BilingualText & { roman: string }
export function translateMemo(memo: string | null): (BilingualText & { roman: string }) | null
export function translateMemo(memo: string | null) {
  return memo ? translateStored(memoTranslations, memo) : null
}

/** The names of payment methods and of kinds of money accounts. */
export const paymentMethodWords: Record<PaymentMethod | CashAccountKind, BilingualText> = {
  cash: { en: 'Cash', ur: 'نقد' },
  online: { en: 'Online', ur: 'آن لائن' },
  cheque: { en: 'Cheque', ur: 'چیک' },
  remittance: { en: 'From abroad', ur: 'بیرونِ ملک سے' },
  bank: { en: 'Bank', ur: 'بینک' },
  easypaisa: { en: 'Easypaisa', ur: 'ایزی پیسہ' },
  jazzcash: { en: 'JazzCash', ur: 'جاز کیش' },
}
