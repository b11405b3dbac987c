import { folded } from '../../contract/search.ts'
import type { Text, Words } from '../core/documents/paper.ts'

export const maxRows = 2000

export type Cell = string | number | null

export interface Column {
  key: string
  label: Words
  help: Words
  /** A `code` is digits that are no number: an IMEI, a phone. */
  kind: 'text' | 'code' | 'number' | 'day'
  required: boolean
}

export const words = (en: string, ur: string): Words => ({ en, ur })

export const optional = (key: string, kind: Column['kind'], label: Words, help: Words): Column => ({
  key,
  kind,
  label,
  help,
  required: false,
})
export const required: typeof optional = (...column) => ({ ...optional(...column), required: true })

/** A cell may hold its value, its name in either language, or what else registers call it. */
export interface Choice {
  value: string
  name: Words
  also?: string[]
}
export type Lists = Record<string, Choice[]>

export const choicesOf = (names: Record<string, Words>, others: Record<string, string[]> = {}): Choice[] =>
  Object.entries(names).map(([value, name]) => ({ value, name, also: others[value] }))

export const namedChoice = (row: { id: string; name: string; name_ur?: string | null }): Choice => ({
  value: row.id,
  name: words(row.name, row.name_ur || row.name),
})

export const say = (text: Text, lang: keyof Words) => (typeof text === 'string' ? text : text[lang])

/** Neither case, blanks, signs nor the keyboard make another word of it. */
export const normalizeCell = (text: string) => folded(text).replace(/[^\p{L}\p{N}]/gu, '')

/** A plain CSV writes علی as ???, or on an Urdu Windows as عل?. "PTA??" is somebody's own doubt. */
export const hasLostLetters = (text: string) =>
  /(^|[^\p{L}\p{N}?])\?{2,}(?![\p{L}\p{N}?])|\p{Script=Arabic}\?|\?\p{Script=Arabic}/u.test(text)

export const inList = words('Choose from the list.', 'فہرست میں سے چنیں۔')
export const freeText = words('Optional.', 'ضروری نہیں۔')
export const sample = words('Sample row', 'نمونے کی قطار')
export const notesColumn = optional('notes', 'text', words('Notes', 'نوٹ'), freeText)
export const dateHelp = words(
  'Day first: 25-03-2025. Where no row has one, it is today.',
  'پہلے دن، پھر مہینہ، پھر سال۔ کسی قطار میں نہ ہو تو آج کی تاریخ۔',
)
