import { type Paisa, splitByWeight, splitInWholeRupees, sumOf } from '../money.ts'

interface PurchaseTotals {
  subtotal: Paisa
  /** The discount, limited to the subtotal. */
  discount: Paisa
  total: Paisa
  lines: {
    /** The line's value minus its share of the discount. The seller pays back this amount for returned goods. */
    net: Paisa
    /** The line's value in stock: `net` plus its share of the freight. */
    landed: Paisa
  }[]
}

/** Calculates a purchase from the values of its lines. Discount and freight are split in proportion to the values. */
export function calculatePurchaseTotals(values: Paisa[], discount: Paisa, freight: Paisa): PurchaseTotals {
  const subtotal = sumOf(values, (value) => value)
  const discountedTotal = Math.max(0, subtotal - discount)
  // If all goods cost nothing, the freight is split evenly.
  const freights = subtotal ? splitInWholeRupees(freight, values) : splitByWeight(freight, values)
  return {
    subtotal,
    discount: subtotal - discountedTotal,
    total: discountedTotal + freight,
    lines: splitInWholeRupees(discountedTotal, values).map((part, index) => ({
      net: part,
      landed: part + freights[index]!,
    })),
  }
}
