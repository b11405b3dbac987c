import type { BulkOptions } from '../../contract/bulk.ts'
import type { Paisa } from '../../contract/money.ts'
import type { Database, Transaction } from '../core/database/database.ts'
import type { Text, Words } from '../core/documents/paper.ts'
import type { Asker } from '../core/http/requests.ts'
import type { Step } from './chunks.ts'
import type { Cell, Column, Lists } from './columns.ts'
import type { Row } from './row.ts'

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
  /** The shop's own rows under the keys of the columns, a choice as its `value`, several as a list. */
  listExported(tx: Transaction, shop: string): Promise<Record<string, Cell | string[]>[]>
}

export interface Planning {
  database: Database
  asker: Asker
  options: BulkOptions
  /** An import of this very file that was cut off. */
  continues: string | null
  /** Rs. 45,000, as the shop writes amounts. */
  money(paisa: Paisa): string
}
