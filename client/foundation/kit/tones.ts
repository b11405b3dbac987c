/** A light ground with the text that can be read on it, in every look. */
export const tints = {
  ok: 'bg-emerald-tint text-emerald-deep',
  /** What asks for care. */
  gold: 'bg-gold-tint text-gold',
  /** Money to get. */
  receivable: 'bg-receivable-tint text-receivable',
  /** Money to give, and what went wrong. */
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
