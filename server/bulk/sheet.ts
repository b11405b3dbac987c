import type { BulkOptions } from '../../contract/bulk.ts'
import type { Paisa } from '../../contract/money.ts'
import type { Database, Transaction } from '../core/database/database.ts'
import type { BilingualText, Text } from '../core/documents/paper.ts'
import type { Asker } from '../core/http/requests.ts'
import type { Step } from './chunks.ts'
import type { Cell, Column, ColumnChoices } from './columns.ts'
import type { Row } from './row.ts'

/** One kind of sheet, such as sales. Its template, its import and its export are all made from this definition. */
export interface SheetDefinition {
  title: BilingualText
  columns: Column[]
  /**
   * Sample rows for the template. Their texts must say that they are samples, because uploaded rows with these texts are skipped.
   */
  samples: (Text | number | null)[][]
  /** The options of the drop-down lists, by the key of their column. */
  listChoices(tx: Transaction, shop: string): Promise<ColumnChoices>
  /** Checks the rows, and returns the steps that will save the valid ones. Uses the same functions as the screens. */
  planSteps(context: ImportContext, rows: Row[]): Promise<Step[]>
  /** The shop's own records, by the keys of the columns. An option is returned as its `value`, several options as an array. */
  listExportRecords(tx: Transaction, shop: string): Promise<Record<string, Cell | string[]>[]>
}

export interface ImportContext {
  database: Database
  asker: Asker
  options: BulkOptions
  /** The id of an import of the same file that was cut off and is now continued. */
  continuedImportId: string | null
  /** Formats an amount as the shop does, for example Rs. 45,000. */
  formatMoney(paisa: Paisa): string
}
