import { normalizeText } from '../../contract/search.ts'
import type { BilingualText, Text } from '../core/documents/paper.ts'

export const maxRows = 2000

export type Cell = string | number | null

export interface Column {
  key: string
  label: BilingualText
  help: BilingualText
  /** A `code` consists of digits, but is saved as text: an IMEI or a phone number. */
  kind: 'text' | 'code' | 'number' | 'day'
  required: boolean
}

export const bilingual = (en: string, ur: string): BilingualText => ({ en, ur })

export const optionalColumn = (
  key: string,
  kind: Column['kind'],
  label: BilingualText,
  help: BilingualText,
): Column => ({
  key,
  kind,
  label,
  help,
  required: false,
})
export const requiredColumn: typeof optionalColumn = (...column) => ({
  ...optionalColumn(...column),
  required: true,
})

/** An option for a cell. A user can write its value, or its name in either language. */
export interface Choice {
  value: string
  name: BilingualText
}
export type ColumnChoices = Record<string, Choice[]>

export const toChoices = (names: Record<string, BilingualText>): Choice[] =>
  Object.entries(names).map(([value, name]) => ({ value, name }))

export const toChoice = (row: { id: string; name: string; name_ur?: string | null }): Choice => ({
  value: row.id,
  name: bilingual(row.name, row.name_ur || row.name),
})

export const localizeText = (text: Text, lang: keyof BilingualText) =>
  typeof text === 'string' ? text : text[lang]

/** Makes two texts equal that differ only in case, spaces, punctuation or the keyboard with which they were typed. */
export const normalizeCell = (text: string) => normalizeText(text).replace(/[^\p{L}\p{N}]/gu, '')

export const listHelp = bilingual('Choose from the list.', 'فہرست میں سے چنیں۔')
export const optionalHelp = bilingual('Optional.', 'ضروری نہیں۔')
export const sampleRowText = bilingual('Sample row', 'نمونے کی قطار')
export const notesColumn = optionalColumn('notes', 'text', bilingual('Notes', 'نوٹ'), optionalHelp)
export const dateHelp = bilingual(
  'Day first: 25-03-2025. Where no row has one, it is today.',
  'پہلے دن، پھر مہینہ، پھر سال۔ کسی قطار میں نہ ہو تو آج کی تاریخ۔',
)
