import type { BilingualText } from '../../../core/documents/paper.ts'

const reasonTexts: Record<string, [en: string, ur: string]> = {
  sales_now: ['Sales paid at the counter', 'کاؤنٹر پر وصول بکری'],
  udhaar_received: ['Udhaar received', 'ادھار وصول'],
  borrowed: ['Len-den taken', 'لین دین میں لی'],
  repairs: ['Repairs', 'مرمت'],
  refund_from_supplier: ['Refunds from suppliers', 'سپلائر سے واپسی'],
  transfer_in: ['Moved in from own account', 'اپنے اکاؤنٹ سے آیا'],
  opening: ['Opening', 'ابتدائی'],
  other_in: ['Other in', 'دیگر آمد'],
  stock_now: ['Stock paid at purchase', 'خرید پر ادا سٹاک'],
  paid_to_people: ['Paid to people (udhaar)', 'لوگوں کو ادا (ادھار)'],
  lent: ['Len-den given', 'لین دین میں دی'],
  expenses: ['Expenses', 'خرچے'],
  refunds: ['Refunds to customers', 'گاہکوں کو واپسی'],
  repair_parts: ['Repair parts', 'مرمت کے پرزے'],
  transfer_out: ['Moved to own account', 'اپنے اکاؤنٹ میں گیا'],
  other_out: ['Other out', 'دیگر خرچ'],
}

export function translateMoneyReason(reason: string): BilingualText {
  const baseReason = reason.replace('reversal_of_', '')
  const [en, ur] = reasonTexts[baseReason] ?? [baseReason, baseReason]
  return baseReason === reason ? { en, ur } : { en: `Reversal: ${en}`, ur: `منسوخی: ${ur}` }
}
