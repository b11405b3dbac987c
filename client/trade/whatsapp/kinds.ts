import { type Field, type Line, normaliseKey } from './lines.ts'
import { type EntryKind, isTrade } from './message.ts'
import { findNumberOfPerson, isOneOf, type Word, wordsOf } from './words.ts'

/* What an entry is, and what its labels mean then. */

/** What a label means in an entry of another kind. Null: it has no place there. */
const meantIn: Record<EntryKind, Partial<Record<Field, Field | null>>> = {
  sale: { amount: 'price', liya: 'paid', asking: null, diya: null, cost: null },
  purchase: { amount: 'cost', price: 'cost', diya: 'paid', liya: null },
  received: { paid: 'amount', liya: 'amount', diya: null, udhaar: null },
  paid: { paid: 'amount', diya: 'amount', liya: null, udhaar: null },
  lending: { paid: 'amount', udhaar: null, mobile: null, imeis: null },
}
/** Whom a message names on the shop's own side. */
const ofShop: Record<EntryKind, RegExp> = {
  sale: /^(seller|from|bought ?from|bech)/i,
  purchase: /^(buyer|khar.*dar|to$|sold ?to)/i,
  received: /^(paid ?|given ?)?to$/i,
  paid: /^(received ?)?from$/i,
  lending: /^$/,
}

export function fieldMeant({ field, label, value }: Line, kind: EntryKind | null): Field | undefined | null {
  // "Mobile" also asks for his number.
  if (field === 'mobile' && findNumberOfPerson(value)) return 'phone'
  if (!field || !kind) return field
  // "Diye" is what a customer gave, but in a len-den what the shop did.
  if (kind === 'lending' && /^diye/i.test(label)) return 'diya'
  // "Sale price" is what a phone is to bring, until it is sold.
  if (kind === 'sale' && field === 'asking' && /^s/i.test(label)) return 'price'
  if (field === 'person' && ofShop[kind].test(label)) return 'by'
  return field in meantIn[kind] ? meantIn[kind][field] : field
}

/** What the first line tells that tells a kind. Whoever gives two headings is asked. */
export function findKind(lines: Line[], isChat: boolean): EntryKind | null {
  const first = lines.findIndex(({ field }) => field && field !== 'sent')
  const isOfGoods = lines.some(
    ({ field, label }) =>
      field === 'cost' || field === 'imeis' || (field === 'price' && !/total|bill/i.test(label)),
  )
  const namesPhone = lines.some(({ field, value }) => field === 'mobile' && !findNumberOfPerson(value))
  const told = lines.flatMap(({ line, field, words }, at) => {
    const kind = !field || tellsKind.has(field) ? kindOf(wordsOf(line)) : null
    // "Paise mil gaye" among a phone and its price is said of these, and in a chat it is an answer.
    const isMeant =
      isTrade(kind) ||
      kind === 'lending' ||
      !(
        isOfGoods ||
        (namesPhone && at > first) ||
        (isChat && lines.slice(0, at).some(({ field }) => field !== 'sent'))
      )
    return kind && isMeant
      ? [{ kind, isHeading: !field && isHeading(words) && (first < 0 || at < first) }]
      : []
  })
  const headings = told.filter(({ isHeading }) => isHeading)
  const kinds = new Set((headings.length ? headings : told.slice(0, 1)).map(({ kind }) => kind))
  return kinds.size === 1 ? [...kinds][0]! : null
}

/** "Received from: Ali", "Received 5,000" */
const tellsKind = new Set<Field>(['person', 'paid', 'diya', 'liya'])

const kinds = ['lending', 'purchase', 'sale', 'received', 'paid'] as const

/** It says what the entry is, and nothing more. */
export const isHeading = (words: Word[]) =>
  kindOf(words) !== null && words.every(isOneOf(...kinds, 'pay', 'filler'))

const shapeOf = (words: Word[]) => words.flatMap(({ means }) => (means === 'filler' ? [] : means)).join(' ')

/** The kind that a sentence tells, where it is sure who did it: "Ali paid 5000" is money that the shop got. */
export function kindOf(words: Word[]): EntryKind | null {
  const [kind, another] = kinds.filter((kind) => words.some(isOneOf(kind)))
  if (kind === 'lending') return kind
  if (!kind || another || words.some(isOneOf('by', 'back', 'ofPhone', 'not'))) return null
  const isSure = {
    sale: /^((few|sum) )*sale(?! pay)|sale to/,
    purchase: /^((few|sum) )*purchase(?! pay)|purchase from/,
    received: /^((pay|sum|few|way) )*received|from .*received/,
    paid: /^pay paid|to .*paid|paid .*to/,
  }
  return isSure[kind].test(shapeOf(words)) ? kind : null
}

/** Of a len-den: whether the shop gave or took. "Ali ne 5,000 liye" was he. */
export function lendDirOf(words: Word[]): 'in' | 'out' | undefined {
  const shape = shapeOf(words)
  if (words.some(isOneOf('by'))) return
  if (/^((sum|few) )*took|from .*took|took from/.test(shape)) return 'in'
  return /^((sum|few) )*gave|to .*gave|gave to/.test(shape) ? 'out' : undefined
}

/** Where another message begins that was copied with it: at a second heading, or where the same labels come again for somebody else. */
export function lengthOfFirst(lines: Line[]): number {
  const seen = new Map<string, string>()
  const again: number[] = []
  let hasHeading = false
  let isForAnother = false
  for (const [at, { field, label, value, words }] of lines.entries()) {
    const isAnother = !field && isHeading(words)
    if (isAnother && hasHeading && seen.size && lines.slice(at).some((later) => startsEntry.has(later.field)))
      return at
    hasHeading ||= isAnother
    if (!field || field === 'sent') continue
    const key = normaliseKey(label)
    if (seen.has(key)) again.push(at)
    isForAnother ||= field === 'person' && seen.has(key) && seen.get(key) !== value
    seen.set(key, value)
  }
  return isForAnother && again.length > 1 ? again[0]! : lines.length
}
const startsEntry = new Set<Field | undefined>(['amount', 'price', 'cost', 'diya', 'liya'])
