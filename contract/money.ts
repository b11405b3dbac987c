/** Money is whole paisa in every sum; rupees, with at most two decimals, exist only at the edges. */
export type Paisa = number
export type Rupees = number

// Rounding comes last and from the decimal text: 1.005 * 100 is 100.49999999999999 in binary.
export const toPaisa = (rupees: Rupees): Paisa => Math.round(Number(`${rupees}e2`))
export const toRupees = (paisa: Paisa): Rupees => paisa / 100
