import { z } from 'zod'
import { file, money, record, timestamp } from './answers.ts'
import { ExportQuery } from './documents.ts'
import { queryFlag, stateToken } from './fields.ts'

export const BulkKind = z.enum(['stock', 'people', 'items', 'sales', 'expenses'])
export type BulkKind = z.output<typeof BulkKind>

/** Sent beside the file, each as "true" or "false". */
const BulkOptions = z.object({
  create_catalogue: queryFlag,
  allow_below_cost: queryFlag,
  skip_errors: queryFlag,
})
export type BulkOptions = z.output<typeof BulkOptions>

/** `ok` and `warn` are saved; `skip` is a sample or an empty row. */
const status = z.enum(['ok', 'warn', 'error', 'skip'])
const counts = z.record(status, z.number())

export const BulkPreviewRow = record({
  /** Its number in the sheet. */
  row: z.number(),
  /** The name of its tab, where several were read. */
  tab: z.string().nullable(),
  status,
  /** By the key of their column. */
  values: z.record(z.string(), z.string()),
  messages: z.array(z.string()),
})
export type BulkPreviewRow = z.output<typeof BulkPreviewRow>

export const BulkPreview = record({
  file_name: z.string(),
  /** The tabs of the workbook that were read: those with the columns of this kind. */
  tabs: z.array(z.string()),
  counts,
  already_imported_at: timestamp.nullable(),
  /** Sent back with the import: another may have brought the same file in since. */
  import_token: z.string(),
  /** What its purchase bills will add to what the shop has to give. */
  unpaid: money,
  rows: z.array(BulkPreviewRow),
  columns: z.array(record({ key: z.string(), label: z.string() })),
  can_import: z.boolean(),
})
export type BulkPreview = z.output<typeof BulkPreview>

// biome-ignore format: a list of words
export const createdNames = [
  'devices', 'purchases', 'parties', 'brands', 'models', 'items', 'invoices', 'expenses', 'opening_balances',
] as const
const created = z.record(z.enum(createdNames), z.number())

export const BulkImportResult = record({ created, counts })
export type BulkImportResult = z.output<typeof BulkImportResult>

/** How many rows of a sheet are checked, or in. */
const BulkProgress = record({ step: z.enum(['preview', 'import']), done: z.number(), total: z.number() })
export type BulkProgress = z.output<typeof BulkProgress>

export const BulkImportRecord = record({
  id: z.string(),
  kind: BulkKind,
  file_name: z.string(),
  at: timestamp,
  by: z.string().nullable(),
  created,
  rows_ok: z.number(),
  /** It was cut off: the same file brings the other rows. */
  is_cut_off: z.boolean(),
  taken_back_at: timestamp.nullable(),
  /** Something that it made is still there, and known to be its own. */
  can_take_back: z.boolean(),
})
export type BulkImportRecord = z.output<typeof BulkImportRecord>

/** `kept`: why some of it stays, in sentences. */
export const BulkTakenBack = record({ taken_back: z.number(), kept: z.array(z.string()) })
export type BulkTakenBack = z.output<typeof BulkTakenBack>

const query = ExportQuery.pick({ lang: true })

export const bulkApi = {
  'GET /bulk/template/:kind': { query, answer: file },
  'GET /bulk/export/:kind': {
    query: query.extend({ format: z.enum(['xlsx', 'csv']).default('xlsx') }),
    answer: file,
  },
  'POST /bulk/preview/:kind': { query, body: BulkOptions, answer: BulkPreview },
  'POST /bulk/import/:kind': {
    query,
    body: BulkOptions.extend({ import_token: stateToken }),
    answer: BulkImportResult,
  },
  'GET /bulk/progress': { answer: BulkProgress.nullable() },
  'GET /bulk/imports': { answer: z.array(BulkImportRecord) },
  'POST /bulk/imports/:id/undo': { query, answer: BulkTakenBack },
} as const
