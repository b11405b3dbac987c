/**
 * Money is whole paisa in every sum; rupees, with at most two decimals, exist only at the edges. Both are plain numbers,
 * but the type check takes neither for the other.
 */
export type Paisa = number & { readonly unit?: 'paisa' }
export type Rupees = number & { readonly unit?: 'rupees' }

// Rounding comes last and from the decimal text: 1.005 * 100 is 100.49999999999999 in binary.
export const toPaisa = (rupees: Rupees): Paisa => Math.round(Number(`${Number(rupees).toFixed(8)}e2`))
export const toRupees = (paisa: Paisa): Rupees => paisa / 100
