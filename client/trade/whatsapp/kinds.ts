import { type EntryKind, entryKinds } from './message.ts'
import { has, type Word } from './words.ts'

/* Finds out what kind of entry a line announces. */

/**
 * Each pattern tests the meanings of a line's words in their order: "paid to Ali" is a payment by the shop, but "Ali paid" isn't.
 */
const patterns: Record<EntryKind, RegExp> = {
  lending: /lending/,
  purchase: /^((sum|few|phone|chatter) )*purchase(?! money)|purchase from/,
  sale: /^((sum|few|phone|chatter) )*sale(?! money)|sale to/,
  received: /^(?!.*to)((money|sum|method) )*received|from .*received/,
  paid: /^money paid(?! sum)|to .*paid|paid .*to/,
}

export function detectEntryKind(words: Word[]): EntryKind | null {
  const [kind, anotherKind] = entryKinds.filter((kind) => has(words, kind))
  // "Ali ne becha" (Ali has sold): a sale by Ali, not by the shop.
  const isByOther = has(words, 'by') && has(words, 'unknown')
  if (!kind || anotherKind || isByOther || has(words, 'not', 'doubtful')) return null
  return patterns[kind].test(words.map(({ meaning }) => meaning).join(' ')) ? kind : null
}
