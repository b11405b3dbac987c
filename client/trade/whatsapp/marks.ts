import { type Facts, laterMeanings } from './facts.ts'
import type { Field } from './labels.ts'
import type { Line } from './lines.ts'
import { baseOf, type EntryKind, type EntryValues, isTrade, restOf } from './message.ts'
import { has, hasOnly, type Meaning, speaksOfMoney, type Word } from './words.ts'

/*
 * Decides whether the screen warns of the lines that weren't understood: only if one of them may change the person, the amount or
 * the direction of the entry. Nobody would look at a warning that always appears.
 */

/** Fields that can't change the person, the amount or the direction, unless their text is about money. */
const sideFields: Field[] = ['condition', 'battery', 'storage', 'ram', 'due', 'date', 'sent', 'note']

/** Whether a note, or a line that wasn't understood, may change the entry. `told`: the facts that the other lines contain. */
export function mayChangeEntry({ field, words }: Line, kind: EntryKind | null, told: Facts): boolean {
  if (field && !sideFields.includes(field)) return true
  const isPaymentTold = (told.amount ?? told.hasPaid ?? told.owes) !== undefined
  const said: Word[] = field === 'due' ? [{ means: 'later' }, ...words] : words
  // A note may contain any words. In a sentence, an unknown word may be the name of another person.
  const hasUnknown = !field && has(said, 'unknown')
  if (speaksOfMoney(said) || has(said, 'number'))
    return !isPaymentTold || hasUnknown || !isAboutRest(said, kind, told)
  if (field) return false
  // A sentence about the phone is harmless, unless the phone is a part of the payment: "purana phone liya" (took the old phone).
  const isAboutPhone = has(said, 'chatter') && !has(said, kind === 'purchase' ? 'gave' : 'took')
  return !isAboutPhone || (!isPaymentTold && hasUnknown)
}

/** What words can mean in a line about money that is still owed. */
const restMeanings: Meaning[] = ['rest', 'old', 'money', 'all', 'clear', 'to', 'chatter', 'unknown']

/** Whether a line is only about money that is still owed, and agrees with what the other lines say about the payment. */
function isAboutRest(words: Word[], kind: EntryKind | null, told: Facts): boolean {
  // "10,000 baqi" (10,000 left): in a message about a payment, this is what is left on the khata.
  if (kind === 'received' || kind === 'paid' || has(words, 'old'))
    return has(words, 'rest', 'old', 'clear') && hasOnly(words, ...restMeanings, 'sum')
  // In a purchase, the shop owes the money. "Kal dega" (he will give it tomorrow) contradicts that.
  if ((kind === 'purchase' || told.lendDir === 'in') && has(words, 'promised')) return false
  // "Baqi juma ko" (the rest on Friday) only says when the rest will be paid.
  const unpaid = restOf(baseOf(kind, told as EntryValues), told.paid) ?? told.udhaar
  const rest = isTrade(kind) ? unpaid : told.amount
  const others = words.filter(({ amount }) => !amount || amount !== rest)
  return !!rest && has(words, ...laterMeanings) && hasOnly(others, ...restMeanings, ...laterMeanings)
}
