import type { BilingualText } from '../../core/documents/paper.ts'

/** The labels of a profit statement, from sales down to net profit. */
export const profitWords = {
  gross_sales: { en: 'Sales before discounts', ur: 'رعایت سے پہلے کی فروخت' },
  discounts: { en: 'Discounts given', ur: 'دی گئی رعایت' },
  sales_returns: { en: 'Returned by customers', ur: 'گاہکوں کی واپسی' },
  net_sales: { en: 'Net sales', ur: 'خالص فروخت' },
  cogs: { en: 'Buying price of what was sold', ur: 'بکے مال کی قیمتِ خرید' },
  gross_profit: { en: 'Profit on sales', ur: 'فروخت پر منافع' },
  operating_expenses: { en: 'Expenses', ur: 'خرچے' },
  operating_profit: { en: 'Profit after expenses', ur: 'خرچوں کے بعد منافع' },
  repair_income: { en: 'Repair profit', ur: 'مرمت کا منافع' },
  other_income: { en: 'Other income', ur: 'دیگر آمدنی' },
  net_profit: { en: 'Real profit (after expenses)', ur: 'اصل منافع (خرچوں کے بعد)' },
} satisfies Record<string, BilingualText>
