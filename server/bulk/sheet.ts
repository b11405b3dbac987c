import type { BulkOptions } from '../../contract/bulk.ts'
import type { Database, Transaction } from '../core/database/database.ts'
import type { Text, Words } from '../core/documents/paper.ts'
import type { Asker } from '../core/http/requests.ts'
import type { Step } from './pieces.ts'
import type { Row } from './row.ts'

export const mostRows = 2000

/** One kind of sheet: its template, its import and its export are all made from this. */
export interface Sheet {
  title: Words
  columns: Column[]
  /** In the order of the columns. They are known again by what they say, so each says somewhere that it is a sample. */
  samples: (Text | number | null)[][]
  /** What the drop-downs offer, by the key of their column. */
  listChoices(tx: Transaction, shop: string): Promise<Lists>
  /** Reads the rows, and says how the sound ones are saved: through the same doors as the screens. */
  plan(work: Planning, rows: Row[]): Promise<Step[]>
  /** The shop's own rows under the keys of the columns, a choice as its `value`. */
  listExported(tx: Transaction, shop: string): Promise<Record<string, Cell>[]>
}

export interface Planning {
  database: Database
  asker: Asker
  options: BulkOptions
}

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

/** A cell may hold its value or its name in either language. */
export interface Choice {
  value: string
  name: Words
}
export type Lists = Record<string, Choice[]>

export const choicesOf = (names: Record<string, Words>): Choice[] =>
  Object.entries(names).map(([value, name]) => ({ value, name }))

export const namedChoice = (row: { id: string; name: string; name_ur?: string | null }): Choice => ({
  value: row.id,
  name: words(row.name, row.name_ur || row.name),
})

/** So many at a time, as keep no till waiting. */
export const inParts = <One>(all: One[], most: number): One[][] =>
  Array.from({ length: Math.ceil(all.length / most) }, (_, part) => all.slice(part * most, (part + 1) * most))

export const say = (text: Text, lang: keyof Words) => (typeof text === 'string' ? text : text[lang])

/** Neither case, blanks nor signs make another word of it. */
export const plain = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '')

export const inList = words('Choose from the list.', 'فہرست میں سے چنیں۔')
export const freeText = words('Optional.', 'ضروری نہیں۔')
export const sample = words('Sample row', 'نمونے کی قطار')
export const notesColumn = optional('notes', 'text', words('Notes', 'نوٹ'), freeText)
export const dateHelp = words(
  'Day first: 25-03-2025. Empty means today.',
  'پہلے دن، پھر مہینہ، پھر سال۔ خالی ہو تو آج کی تاریخ۔',
)
