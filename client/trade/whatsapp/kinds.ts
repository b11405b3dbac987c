import type { EntryKind } from './message.ts'
import { has, hasOnly, type Word } from './words.ts'

/* What kind of entry a line tells. */

const kinds = ['lending', 'purchase', 'sale', 'received', 'paid'] as const

/** Whether a line tells the kind and nothing more, as "PAYMENT RECEIVED" does. */
export const isHeading = (words: Word[]) => has(words, ...kinds) && hasOnly(words, ...kinds, 'money')

/** How a line has to go to be patterns of who did it: "Ali paid 5,000" is money that the shop received. */
const patterns: Record<EntryKind, RegExp> = {
  lending: /lending/,
  purchase: /^((sum|few|chatter) )*purchase(?! money)|purchase from/,
  sale: /^((sum|few|chatter) )*sale(?! money)|sale to/,
  received: /^(?!.*to)((money|sum|method) )*received|from .*received/,
  paid: /^money paid|to .*paid|paid .*to/,
}

export function detectEntryKind(words: Word[]): EntryKind | null {
  const [kind, another] = kinds.filter((kind) => has(words, kind))
  const isOfAnother = has(words, 'by') && has(words, 'unknown')
  if (!kind || another || isOfAnother || has(words, 'not', 'undone')) return null
  return patterns[kind].test(words.map(({ means }) => means).join(' ')) ? kind : null
}
