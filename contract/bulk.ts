import { z } from 'zod'
import { file, money, strictObject, timestamp } from './answers.ts'
import { ExportQuery } from './documents.ts'
import { queryFlag } from './fields.ts'

export const BulkKind = z.enum(['stock', 'people', 'items', 'sales', 'expenses'])
export type BulkKind = z.output<typeof BulkKind>

/** The options of an import. They are sent with the file, each as "true" or "false". */
const BulkOptions = z.object({
  create_catalogue: queryFlag,
  allow_below_cost: queryFlag,
  skip_errors: queryFlag,
})
export type BulkOptions = z.output<typeof BulkOptions>

/** Rows with `ok` and `warn` are imported. `skip` is a sample row or an empty row. */
const status = z.enum(['ok', 'warn', 'error', 'skip'])
const counts = z.record(status, z.number())

export const BulkPreviewRow = strictObject({
  /** The row number in the spreadsheet. */
  row: z.number(),
  status,
  /** The cells by column key. */
  values: z.record(z.string(), z.string()),
  messages: z.array(z.string()),
})
export type BulkPreviewRow = z.output<typeof BulkPreviewRow>

export const BulkPreview = strictObject({
  file_name: z.string(),
  /** The name of the tab that was read. Empty for a CSV file. */
  tabs: z.array(z.string()),
  counts,
  already_imported_at: timestamp.nullable(),
  /** What the shop will owe its suppliers for the imported purchases. */
  unpaid: money,
  rows: z.array(BulkPreviewRow),
  columns: z.array(strictObject({ key: z.string(), label: z.string() })),
  can_import: z.boolean(),
})
export type BulkPreview = z.output<typeof BulkPreview>

// biome-ignore format: a list of words
export const createdRecordKinds = [
  'devices', 'purchases', 'parties', 'brands', 'models', 'items', 'invoices', 'expenses', 'opening_balances',
] as const
const created = z.record(z.enum(createdRecordKinds), z.number())

export const BulkImportResult = strictObject({ created, counts })
export type BulkImportResult = z.output<typeof BulkImportResult>

/** How many rows of the sheet have been checked or imported so far. */
const BulkProgress = strictObject({
  step: z.enum(['preview', 'import']),
  done: z.number(),
  total: z.number(),
})
export type BulkProgress = z.output<typeof BulkProgress>

export const BulkImportRecord = strictObject({
  id: z.string(),
  kind: BulkKind,
  file_name: z.string(),
  at: timestamp,
  by: z.string().nullable(),
  created,
  rows_ok: z.number(),
  /** The import was interrupted. If the same file is imported again, only the missing rows are added. */
  is_cut_off: z.boolean(),
  taken_back_at: timestamp.nullable(),
  /** Whether the import can be undone. */
  can_take_back: z.boolean(),
})
export type BulkImportRecord = z.output<typeof BulkImportRecord>

/** `kept`: why some records were not removed, one sentence for each. */
export const BulkUndoResult = strictObject({ taken_back: z.number(), kept: z.array(z.string()) })
export type BulkUndoResult = z.output<typeof BulkUndoResult>

const query = ExportQuery.pick({ lang: true })

export const bulkApi = {
  'GET /bulk/template/:kind': { query, answer: file },
  'GET /bulk/export/:kind': {
    query: query.extend({ format: z.enum(['xlsx', 'csv']).default('xlsx') }),
    answer: file,
  },
  'POST /bulk/preview/:kind': { query, body: BulkOptions, answer: BulkPreview },
  'POST /bulk/import/:kind': { query, body: BulkOptions, answer: BulkImportResult },
  'GET /bulk/progress': { answer: BulkProgress.nullable() },
  'GET /bulk/imports': { answer: z.array(BulkImportRecord) },
  'POST /bulk/imports/:id/undo': { query, answer: BulkUndoResult },
} as const
