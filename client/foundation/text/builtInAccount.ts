import { keyOf, type TextValue } from './translator.ts'

/** These the dictionary names otherwise. */
const otherwise: Record<string, TextValue> = {
  // Items that are counted are no part of it: they are stock. The expense of this kind is booked here too.
  purchases: {
    en: 'Small purchases, not in stock',
    roman: 'Chhoti khareedari, stock ke baghair',
    ur: 'چھوٹی خریداری، اسٹاک کے بغیر',
  },
}

/** What one of the books' own accounts is called. */
export const builtInAccount = (key: string): TextValue => otherwise[key] ?? keyOf('books.line.', key)
