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
  // In a sentence, an unknown word may be the name of another person. It is normal in a note, but the form of a sale or purchase
  // has no field for the note, so the user must read it here.
  const hasUnknownWord = (!field || (field === 'note' && isTrade(kind))) && has(effectiveWords, 'unknown')
  const isHarmless =
    !isAboutMoney(effectiveWords) && !has(effectiveWords, 'number', 'few', 'phones', ...laterMeanings)
  if (isHarmless && !hasUnknownWord) return false
  return !isPaymentStated || hasUnknownWord || !isOnlyAboutUnpaid(effectiveWords, kind, facts)
}

/** A line about money that is still owed may contain words with these meanings. */
const restMeanings: Meaning[] = ['rest', 'qist', 'old', 'money', 'all', 'clear', 'to', 'chatter', 'unknown']

/**
 * Whether a line only says what is still owed, such as "10,000 baqi" (10,000 left), and doesn't contradict the other lines of the
 * message.
 */
function isOnlyAboutUnpaid(words: Word[], kind: EntryKind | null, facts: Facts): boolean {
  // "10,000 baqi" (10,000 left): in a message about a payment, this is what is left on the khata.
  if (kind === 'received' || kind === 'paid' || has(words, 'old'))
    return has(words, 'rest', 'qist', 'old', 'clear') && hasOnly(words, ...restMeanings, 'phone', 'sum')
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
