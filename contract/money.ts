/**
 * Money is whole paisa in every sum; rupees, with at most two decimals, exist only at the edges. Both are plain numbers,
 * but the type check takes neither for the other.
 */
export type Paisa = number & { readonly unit?: 'paisa' }
export type Rupees = number & { readonly unit?: 'rupees' }

// Rounding comes last and from the decimal text: 1.005 * 100 is 100.49999999999999 in binary.
export const toPaisa = (rupees: Rupees): Paisa => Math.round(Number(`${Number(rupees).toFixed(8)}e2`))
export const toRupees = (paisa: Paisa): Rupees => paisa / 100
export const toRupeesOrNull = (paisa: Paisa | null) => (paisa === null ? null : toRupees(paisa))

/** Whatever is below zero begins in one way, on screens and on paper, with its currency or without: − 1,200, − Rs. 1,200. */
export const withSign = (isBelowZero: boolean, text: string) => (isBelowZero ? `− ${text}` : text)

export const sumOf = <Row>(rows: readonly Row[], amountOf: (row: Row) => number): number =>
  rows.reduce((sum, row) => sum + amountOf(row), 0)

/** Exact to the paisa, as the sum of rupees alone is not. */
export const sumRupees = (amounts: Rupees[]): Rupees => toRupees(sumOf(amounts, toPaisa))

/** What is left of an amount: exact to the paisa, and never below 0. */
export const remainingRupees = (amount: Rupees, taken: Rupees): Rupees =>
  toRupees(Math.max(0, toPaisa(amount) - toPaisa(taken)))

/** Parts an amount in proportion to the weights, evenly when they are all 0. The last part takes the rounding. */
export function splitByWeight(amount: Paisa, weights: number[]): Paisa[] {
  const whole = sumOf(weights, (weight) => weight)
  let left = amount
  return weights.map((weight, index) => {
    const share = Math.round(whole ? (amount * weight) / whole : amount / weights.length)
    const part = index === weights.length - 1 ? left : Math.min(share, left)
    left -= part
    return part
  })
}

/** Whole rupees are shared in whole rupees: nobody is asked for 80 paisa on one phone of a bill. */
export function splitInWholeRupees(amount: Paisa, weights: Paisa[]): Paisa[] {
  const step = [amount, ...weights].every((paisa) => paisa % 100 === 0) ? 100 : 1
  let left = amount
  let weightLeft = weights.reduce((sum, weight) => sum + weight, 0)
  return weights.map((weight) => {
    // The product of two amounts is too large for a number.
    const exact = weight && Number((BigInt(left) * BigInt(weight)) / BigInt(weightLeft))
    const share = exact - (exact % step)
    left -= share
    weightLeft -= weight
    return share
  })
}
