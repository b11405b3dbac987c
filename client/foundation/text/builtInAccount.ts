import { keyOf, type TextValue } from './translator.ts'

/** Accounts that have another text than the one in `books.line`. */
const otherwise: Record<string, TextValue> = {
  // This account contains small purchases and the expense category of the same name. Items that are kept by count belong to the
  // stock instead.
  purchases: 'books.smallPurchases',
}

/** The name of one of the ledger's own accounts. */
export const builtInAccountName = (key: string): TextValue => otherwise[key] ?? keyOf('books.line.', key)
