import { type Paisa, splitByWeight, splitInWholeRupees, sumOf } from '../money.ts'

interface PurchaseTotals {
  subtotal: Paisa
  /** Never more than the subtotal. */
  discount: Paisa
  total: Paisa
  lines: {
    /** Less its share of the discount: what a return to the seller counts. */
    net: Paisa
    /** With its share of the freight: what it is worth in stock. These add up to the total. */
    landed: Paisa
  }[]
}

/** A purchase's sums from the values of its lines. Discount and freight are shared by value. */
export function purchaseTotals(values: Paisa[], discount: Paisa, freight: Paisa): PurchaseTotals {
  const subtotal = sumOf(values, (value) => value)
  const net = Math.max(0, subtotal - discount)
  // Goods that cost nothing share their freight evenly.
  const freights = subtotal ? splitInWholeRupees(freight, values) : splitByWeight(freight, values)
  return {
    subtotal,
    discount: subtotal - net,
    total: net + freight,
    lines: splitInWholeRupees(net, values).map((part, index) => ({
      net: part,
      landed: part + freights[index]!,
    })),
  }
}
