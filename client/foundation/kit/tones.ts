/** Light backgrounds with a text colour that is readable on them in every theme. */
export const tints = {
  ok: 'bg-emerald-tint text-emerald-deep',
  /** For things that need attention. */
  gold: 'bg-gold-tint text-gold',
  receivable: 'bg-receivable-tint text-receivable',
  /** Money to pay, and errors. */
  payable: 'bg-payable-tint text-payable',
  plain: 'bg-ground text-ink',
  sell: 'bg-sell-tint text-sell',
  buy: 'bg-buy-tint text-buy',
  khata: 'bg-khata-tint text-khata',
  stock: 'bg-stock-tint text-stock',
  repair: 'bg-repair-tint text-repair',
  return: 'bg-return-tint text-return',
  expense: 'bg-expense-tint text-expense',
}
export type Tone = keyof typeof tints
