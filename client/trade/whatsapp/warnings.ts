import { type Facts, laterMeanings } from './facts.ts'
import type { Field } from './labels.ts'
import type { Line } from './lines.ts'
import { calculateUnpaid, type EntryKind, type EntryValues, getAgreedAmount, isTrade } from './message.ts'
import { has, hasOnly, isAboutMoney, type Meaning, type Word } from './words.ts'

/*
 * Decides whether the screen warns of the lines that weren't understood: only if one of them may change the person, the amount or
 * the direction of the entry. Nobody would look at a warning that always appears.
 */

/**
 * These fields don't decide who pays whom, or how much. If their text isn't understood, the user is warned only if it is about
 * money.
 */
const sideFields: Field[] = ['condition', 'battery', 'storage', 'ram', 'due', 'date', 'sent', 'note']

/**
 * Whether a line of the message may change the person, the amount or the direction of the entry. The line is a note, or wasn't
 * understood. `facts`: what the other lines say.
 */
export function mayChangeEntry({ field, words }: Line, kind: EntryKind | null, facts: Facts): boolean {
  if (field && !sideFields.includes(field)) return true
  const isPaymentStated = (facts.amount ?? facts.hasPaid ?? facts.owes) !== undefined
  const effectiveWords: Word[] = field === 'due' ? [{ meaning: 'later' }, ...words] : words
  // In a line without a label, an unknown word may be the name of another person. After a label such as "Note:", unknown words
  // are normal.
  const hasUnknownWord = !field && has(effectiveWords, 'unknown')
  if (isAboutMoney(effectiveWords) || has(effectiveWords, 'number'))
    return !isPaymentStated || hasUnknownWord || !isOnlyAboutUnpaid(effectiveWords, kind, facts)
  if (field) return false
  // A sentence about the phone doesn't change the entry, unless a phone is a part of the payment: "purana phone liya" (took the
  // old phone).
  const isAboutPhone =
    has(effectiveWords, 'chatter') && !has(effectiveWords, 'swap', kind === 'purchase' ? 'gave' : 'took')
  return !isAboutPhone || (!isPaymentStated && hasUnknownWord)
}

/** A line about money that is still owed may contain words with these meanings. */
const restMeanings: Meaning[] = ['rest', 'old', 'money', 'all', 'clear', 'to', 'chatter', 'unknown']

/**
 * Whether a line only says what is still owed, such as "10,000 baqi" (10,000 left), and doesn't contradict the other lines of the
 * message.
 */
function isOnlyAboutUnpaid(words: Word[], kind: EntryKind | null, facts: Facts): boolean {
  // "10,000 baqi" (10,000 left): in a message about a payment, this is what is left on the khata.
  if (kind === 'received' || kind === 'paid' || has(words, 'old'))
    return has(words, 'rest', 'old', 'clear') && hasOnly(words, ...restMeanings, 'sum')
  // If the shop owes the money, "kal dega" (he will give it tomorrow) can't be about the unpaid rest.
  if ((kind === 'purchase' || facts.lendDir === 'in') && has(words, 'promised')) return false
  // Return true for a line such as "Baqi juma ko" (the rest on Friday), which only says when the rest will be paid.
  const unpaid = calculateUnpaid(getAgreedAmount(kind, facts as EntryValues), facts.paid) ?? facts.udhaar
  const expectedAmount = isTrade(kind) ? unpaid : facts.amount
  const otherWords = words.filter(({ amount }) => !amount || amount !== expectedAmount)
  return (
    !!expectedAmount && has(words, ...laterMeanings) && hasOnly(otherWords, ...restMeanings, ...laterMeanings)
  )
}
