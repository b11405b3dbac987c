/**
 * All calculations use whole paisa. Rupees, with at most two decimals, are only for input and output. Both are plain numbers, but
 * the type check doesn't accept one for the other.
 */
export type Paisa = number & { readonly unit?: 'paisa' }
export type Rupees = number & { readonly unit?: 'rupees' }

// Round the decimal text, not the product: 1.005 * 100 is 100.49999999999999.
export const toPaisa = (rupees: Rupees): Paisa => Math.round(Number(`${Number(rupees).toFixed(8)}e2`))
export const toRupees = (paisa: Paisa): Rupees => paisa / 100
export const toRupeesOrNull = (paisa: Paisa | null) => (paisa === null ? null : toRupees(paisa))

/** Adds the minus sign in the same way on screens and on paper, with or without a currency: − 1,200, − Rs. 1,200. */
export const withSign = (isNegative: boolean, text: string) => (isNegative ? `− ${text}` : text)

export const sumOf = <Row>(rows: readonly Row[], amountOf: (row: Row) => number): number =>
  rows.reduce((sum, row) => sum + amountOf(row), 0)

/** Adds in paisa: a sum of rupees would not be exact. */
export const sumRupees = (amounts: Rupees[]): Rupees => toRupees(sumOf(amounts, toPaisa))

/** Subtracts exactly. The result is never negative. */
export const subtractRupees = (amount: Rupees, subtracted: Rupees): Rupees =>
  toRupees(Math.max(0, toPaisa(amount) - toPaisa(subtracted)))

/** Rounds up to whole rupees, for money that the shop receives: nobody has paisa in cash. */
export const roundUpRupees = (amount: Rupees): Rupees => Math.ceil(toRupees(toPaisa(amount)))
/** Rounds down to whole rupees, for money that the shop pays, or that a customer already has on his khata. */
export const roundDownRupees = (amount: Rupees): Rupees => Math.floor(toRupees(toPaisa(amount)))

/** Splits an amount in proportion to the weights, or evenly if all weights are 0. The last part gets the rounding difference. */
export function splitByWeight(amount: Paisa, weights: number[]): Paisa[] {
  const totalWeight = sumOf(weights, (weight) => weight)
  let remainingAmount = amount
  return weights.map((weight, index) => {
    const share = Math.round(totalWeight ? (amount * weight) / totalWeight : amount / weights.length)
    const part = index === weights.length - 1 ? remainingAmount : Math.min(share, remainingAmount)
    remainingAmount -= part
    return part
  })
}

/**
 * Splits an amount in proportion to the weights. If all amounts are whole rupees, the parts are whole rupees, too: nobody can pay
 * 80 paisa in cash.
 */
export function splitInWholeRupees(amount: Paisa, weights: Paisa[]): Paisa[] {
  const smallestUnit = [amount, ...weights].every((paisa) => paisa % 100 === 0) ? 100 : 1
  let remainingAmount = amount
  let remainingWeight = weights.reduce((sum, weight) => sum + weight, 0)
  return weights.map((weight) => {
    // Use BigInt, because the product of two amounts is too large for a number.
    const exactShare = weight && Number((BigInt(remainingAmount) * BigInt(weight)) / BigInt(remainingWeight))
    const share = exactShare - (exactShare % smallestUnit)
    remainingAmount -= share
    remainingWeight -= weight
    return share
  })
}
