import { buildTextKey, type TextValue } from './translator.ts'

/** Accounts that have another text than the one in `books.line`. */
const specialNames: Record<string, TextValue> = {
  // This account contains goods that never enter the stock, such as a purchase that was only described in words.
  purchases: 'books.smallPurchases',
}

/** The name of one of the ledger's own accounts. */
export const builtInAccountName = (key: string): TextValue =>
  specialNames[key] ?? buildTextKey('books.line.', key)
