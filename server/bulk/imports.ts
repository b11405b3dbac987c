import { createHash, randomUUID } from 'node:crypto'
import {
  type BulkImportRecord,
  type BulkImportResult,
  type BulkPreview,
  createdRecordKinds,
} from '../../contract/bulk.ts'
import { type Paisa, sumOf, toRupees } from '../../contract/money.ts'
import { formatMoney } from '../../contract/money-text.ts'
import { logActivity } from '../core/activity.ts'
import { type Database, sql, type Transaction } from '../core/database/database.ts'
import { cleanTexts } from '../core/http/content.ts'
import { Refusal } from '../core/http/refusal.ts'
import {
  type Asker,
  defineRoutes,
  ownerOrManager,
  type RequestTo,
  type Upload,
} from '../core/http/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import { checkStateToken, createStateToken } from '../core/state-tokens.ts'
import { type Chunk, emptyCounts, findProgress, processInChunks, type Step } from './chunks.ts'
import type { Row } from './row.ts'
import { findSheetDefinition } from './sheets/index.ts'
import { findSheetTable, parseRows, type SheetTable } from './upload.ts'

type ImportRequest = RequestTo<'POST /bulk/import/:kind'> & { file: Upload }

export const imports = defineRoutes((on) => {
  const importRouteOptions = {
    who: ownerOrManager,
    uploadMegabytes: 5,
    needsMuchMemory: true,
    ownTransactions: true,
    prepare: (_: unknown, __: Asker, { kind, file }: ImportRequest) =>
      findSheetTable(findSheetDefinition(kind), file.bytes),
  } as const
  on.post(
    '/bulk/preview/:kind',
    { ...importRouteOptions, unlogged: true },
    async (database, asker, request, sheetTable) => {
      const plan = await planImport(database, asker, request, sheetTable)
      await processInChunks(database, { asker, options: request, steps: plan.steps })
      return createPreview(plan, request)
    },
  )
  on.post('/bulk/import/:kind', { ...importRouteOptions, idempotent: true }, importSheet)
  on.get('/bulk/progress', { who: ownerOrManager }, async (_, { shop }) => findProgress(shop))
  on.get('/bulk/imports', { who: ownerOrManager }, async (tx, asker) => {
    const rows = await tx.list<BulkImportRecord & { is_under_way: boolean }>(sql`
      select bulk_import.id, kind, file_name, moment(at) as at, app_user.name as by, created, rows_ok, not is_complete as is_cut_off, ${isUnderWaySql} as is_under_way,
        moment(taken_back_at) as taken_back_at, exists (
          select from bulk_import_record record
          where record.shop_id = bulk_import.shop_id and import_id = bulk_import.id and record.kind <> 'known_party'
        ) as can_take_back
      from bulk_import join app_user on app_user.id = user_id
      where shop_id = ${asker.shop} order by bulk_import.at desc`)
    return rows.flatMap(({ is_under_way, ...record }) => (is_under_way ? [] : [record]))
  })
})

/** True while a server works on the import, and for a minute after a server has died. */
const isUnderWaySql = sql`not is_complete and run_id is not null and last_saved_at > now() - interval '1 minute'`

/** Goes through the whole sheet twice: the first time as a check, so that every error is reported before any row is saved. */
async function importSheet(database: Database, asker: Asker, request: ImportRequest, sheetTable: SheetTable) {
  const plan = await planImport(database, asker, request, sheetTable)
  const { steps, unfinishedImport } = plan
  await processInChunks(database, { asker, options: request, steps })
  const preview = createPreview(plan, request)
  if (!preview.can_import)
    throw preview.counts.error ? new Refusal('bulk_has_errors', {}, preview) : new Refusal('bulk_empty')

  const runId = await database.transaction((tx) => startImportRun(tx, asker, request, plan))
  let result: BulkImportResult | undefined
  const finishChunk = async (chunk: Chunk, rows: Row[], isLast: boolean) => {
    const createdInAllRuns = { ...chunk.createdCounts }
    for (const kind of createdRecordKinds) createdInAllRuns[kind] += unfinishedImport?.created[kind] ?? 0
    await saveProgress(chunk, runId, { rows, created: createdInAllRuns, isLast })
    if (!isLast) return
    const { counts } = createPreview(plan, request)
    // This run has skipped the rows that were saved before the import was cut off. Count them as imported.
    const previousRowCount = unfinishedImport?.saved_rows.length ?? 0
    result = {
      created: createdInAllRuns,
      counts: { ...counts, ok: counts.ok + previousRowCount, skip: counts.skip - previousRowCount },
    }
    await asker.saveAnswer?.(chunk.tx, result)
  }
  try {
    await processInChunks(database, { asker, options: request, steps, finishChunk })
  } catch (error) {
    await database.transaction((tx) =>
      tx.run(sql`update bulk_import set run_id = null where shop_id = ${asker.shop} and run_id = ${runId}`),
    )
    throw error
  }
  return result!
}

/**
 * Saves which rows were imported, and which records they created: an import that is cut off can continue, and a finished one can
 * be undone.
 */
async function saveProgress(
  { tx, asker, createdRecords }: Chunk,
  runId: string,
  { rows, created, isLast }: { rows: Row[]; created: BulkImportResult['created']; isLast: boolean },
) {
  const savedRowNumbers = rows.filter((row) => row.isValid).map((row) => row.rowNumber)
  const isCurrentRun = await tx.run(sql`
    update bulk_import set saved_rows = saved_rows || ${savedRowNumbers}::int[], rows_ok = rows_ok + ${savedRowNumbers.length}, last_saved_at = now(), is_complete = ${isLast},
      created = ${JSON.stringify(created)}, at = ${asker.at}
    where shop_id = ${asker.shop} and run_id = ${runId}`)
  // Stop if somebody has continued or undone this import in the meantime.
  if (!isCurrentRun) throw new Refusal('in_progress')
  await tx.run(sql`
    insert into bulk_import_record (shop_id, import_id, kind, record_id, sheet_values)
    select shop_id, bulk_import.id, made.kind, made.id, made.sheet_values
    from bulk_import, json_to_recordset(${JSON.stringify([...createdRecords])})
      as made (id uuid, kind text, sheet_values jsonb)
    where shop_id = ${asker.shop} and run_id = ${runId}`)
}

/** Creates the record of the import. An import that was cut off continues with its old record. */
async function startImportRun(
  tx: Transaction,
  asker: Asker,
  request: ImportRequest,
  { unfinishedImport, importedStateToken }: PreviousImports,
) {
  const runId = randomUUID()
  const fileName = cleanFileName(request)
  const latestImports = await findPreviousImports(tx, asker, request)
  // Refuse the import if somebody else has imported the same file since the check: his rows would be saved twice.
  checkStateToken(importedStateToken, latestImports.importedStateToken)
  if (latestImports.unfinishedImport?.is_under_way) throw new Refusal('in_progress')
  if (unfinishedImport)
    await tx.run(
      sql`update bulk_import set run_id = ${runId} where shop_id = ${asker.shop} and id = ${unfinishedImport.id} and not is_complete`,
    )
  else
    await tx.run(sql`
      insert into bulk_import (shop_id, kind, file_name, digest, created, rows_ok, user_id, at, saved_rows, is_complete, run_id)
      values (${asker.shop}, ${request.kind}, ${fileName}, ${hashFile(request.file)}, ${JSON.stringify(emptyCounts())}, 0, ${asker.user.id}, ${asker.at},
        '{}', false, ${runId})`)
  await logActivity(tx, asker, { action: 'import', entity: 'bulk_import', ref: fileName })
  return runId
}

interface UnfinishedImport {
  id: string
  saved_rows: number[]
  created: BulkImportResult['created']
  is_under_way: boolean
}

/** What the shop has already imported from the same file. */
interface PreviousImports {
  /** An import of this file that was cut off or is still running. */
  unfinishedImport: UnfinishedImport | undefined
  already_imported_at: string | null
  /** Changes with every import of this file. */
  importedStateToken: string
}

async function findPreviousImports(
  tx: Transaction,
  { shop }: Asker,
  { kind, file }: Pick<ImportRequest, 'kind' | 'file'>,
): Promise<PreviousImports> {
  const filter = sql`shop_id = ${shop} and kind = ${kind} and digest = ${hashFile(file)}`
  const { at } = await tx.one<{ at: string | null }>(
    sql`select moment(max(at)) as at from bulk_import where ${filter} and is_complete and taken_back_at is null`,
  )
  const unfinishedImport = await tx.find<UnfinishedImport>(
    sql`select id, saved_rows, created, ${isUnderWaySql} as is_under_way from bulk_import where ${filter} and not is_complete`,
  )
  return {
    unfinishedImport,
    already_imported_at: at,
    importedStateToken: createStateToken(at, unfinishedImport?.saved_rows),
  }
}

interface ImportPlan extends PreviousImports {
  rows: Row[]
  steps: Step[]
  tabs: string[]
}

async function planImport(
  database: Database,
  asker: Asker,
  request: ImportRequest,
  sheetTable: SheetTable,
): Promise<ImportPlan> {
  // Send no messages: nobody wants two thousand of them about last year's bills.
  asker.isImporting = true
  const definition = findSheetDefinition(request.kind)
  const { columnChoices, currency, ...previousImports } = await database.transaction(async (tx) => ({
    columnChoices: await definition.listChoices(tx, asker.shop),
    currency: (await readShopSettings(tx, asker.shop)).currency,
    ...(await findPreviousImports(tx, asker, request)),
  }))
  const { unfinishedImport } = previousImports
  const rows = await parseRows(definition, sheetTable, columnChoices)
  const savedRowNumbers = new Set(unfinishedImport?.saved_rows)
  for (const row of rows)
    if (savedRowNumbers.has(row.rowNumber))
      row.skip(
        'In already: an import of this file has not come to its end.',
        'یہ پہلے سے محفوظ ہے: اس فائل کا ایک امپورٹ پورا نہیں ہوا۔',
      )
  const validRows = rows.filter((row) => row.isValid)
  const context = {
    database,
    asker,
    options: request,
    continuedImportId: unfinishedImport?.id ?? null,
    formatMoney: (paisa: Paisa) => formatMoney(paisa, currency),
  }
  const steps = await definition.planSteps(context, validRows)
  // The errors up to here stay. Errors that are added while a row is being saved are removed before the next try.
  for (const row of rows) row.endReading()
  return {
    rows,
    steps,
    tabs: sheetTable.name ? [sheetTable.name] : [],
    ...previousImports,
  }
}

/** The result of the check, for the whole sheet and for each row. */
function createPreview({ rows, tabs, already_imported_at }: ImportPlan, request: ImportRequest): BulkPreview {
  const { lang } = request
  const counts = { ok: 0, warn: 0, error: 0, skip: 0 }
  for (const { status } of rows) counts[status]++
  return {
    file_name: cleanFileName(request),
    tabs,
    counts,
    already_imported_at,
    unpaid: toRupees(sumOf(rows, (row) => (row.isValid ? row.unpaid_paisa : 0))),
    rows: rows.map((row) => ({
      row: row.rowNumber,
      status: row.status,
      values: row.formatValues(lang),
      messages: row.messages.map((message) => message[lang]),
    })),
    columns: findSheetDefinition(request.kind).columns.map(({ key, label }) => ({ key, label: label[lang] })),
    can_import: counts.ok + counts.warn > 0 && (!counts.error || request.skip_errors),
  }
}

const hashFile = ({ bytes }: Upload) => createHash('sha256').update(bytes).digest('hex')
const cleanFileName = ({ file }: ImportRequest) => String(cleanTexts((file.name ?? '').slice(-200)))
