import { keyOf, type TextValue } from './translator.ts'

/** In place of its own text among `books.line`. */
const otherwise: Record<string, TextValue> = {
  // Items that are counted are no part of it: they are stock. The expense of this kind is booked here too.
  purchases: 'books.smallPurchases',
}

/** What one of the books' own accounts is called. */
export const builtInAccountName = (key: string): TextValue => otherwise[key] ?? keyOf('books.line.', key)
