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
import { readSheet } from './sheets/index.ts'
import { parseRows, readTables, type Table } from './upload.ts'

type Request = RequestTo<'POST /bulk/import/:kind'> & { file: Upload }

export const imports = defineRoutes((on) => {
  const upload = {
    who: ownerOrManager,
    uploadMegabytes: 5,
    heavy: true,
    ownTransactions: true,
    before: (_: unknown, __: Asker, { kind, file }: Request) => readTables(readSheet(kind), file.bytes),
  } as const
  on.post('/bulk/preview/:kind', { ...upload, quiet: true }, async (database, asker, request, tables) => {
    const sheet = await readRows(database, asker, request, tables)
    await processInChunks(database, { asker, options: request, steps: sheet.steps })
    return createPreview(sheet, request)
  })
  on.post('/bulk/import/:kind', { ...upload, once: true }, importSheet)
  on.get('/bulk/progress', { who: ownerOrManager }, async (_, { shop }) => findProgress(shop))
  on.get('/bulk/imports', { who: ownerOrManager }, async (tx, asker) => {
    const all = await tx.list<BulkImportRecord & { is_under_way: boolean }>(sql`
      select bulk_import.id, kind, file_name, moment(at) as at, app_user.name as by, created, rows_ok, not is_whole as is_cut_off, ${isUnderWay} as is_under_way,
        moment(taken_back_at) as taken_back_at, exists (
          select from bulk_import_record record
          where record.shop_id = bulk_import.shop_id and import_id = bulk_import.id and record.kind <> 'known_party'
        ) as can_take_back
      from bulk_import join app_user on app_user.id = user_id
      where shop_id = ${asker.shop} order by bulk_import.at desc`)
    return all.flatMap(({ is_under_way, ...one }) => (is_under_way ? [] : [one]))
  })
})

/** True while a server works on the import, and for a minute after a server has died. */
const isUnderWay = sql`not is_whole and run is not null and moved_at > now() - interval '1 minute'`

/** Goes through the whole sheet twice: the first time as a check, so that every error is reported before any row is saved. */
async function importSheet(database: Database, asker: Asker, request: Request, tables: Table[]) {
  const sheet = await readRows(database, asker, request, tables)
  const { steps, earlier } = sheet
  checkStateToken(request.import_token, sheet.import_token)
  await processInChunks(database, { asker, options: request, steps })
  const check = createPreview(sheet, request)
  if (!check.can_import)
    throw check.counts.error ? new Refusal('bulk_has_errors', {}, check) : new Refusal('bulk_empty')

  const run = await database.transaction((tx) => beginRun(tx, asker, request, sheet))
  let result: BulkImportResult | undefined
  const finishChunk = async ({ tx, created, made }: Chunk, rows: Row[], isLast: boolean) => {
    const sound = rows.filter((row) => row.isSound).map((row) => row.position)
    const all = { ...created }
    for (const name of createdRecordKinds) all[name] += earlier?.created[name] ?? 0
    const isMine = await tx.run(sql`
      update bulk_import set rows_in = rows_in || ${sound}::int[], rows_ok = rows_ok + ${sound.length}, moved_at = now(), is_whole = ${isLast},
        created = ${JSON.stringify(all)}, at = ${asker.at}
      where shop_id = ${asker.shop} and run = ${run}`)
    if (!isMine) throw new Refusal('in_progress')
    await tx.run(sql`
      insert into bulk_import_record (shop_id, import_id, kind, record_id, said)
      select shop_id, bulk_import.id, made.kind, made.id, made.said
      from bulk_import, json_to_recordset(${JSON.stringify([...made])})
        as made (id uuid, kind text, said jsonb)
      where shop_id = ${asker.shop} and run = ${run}`)
    if (!isLast) return
    const { counts } = createPreview(sheet, request)
    const before = earlier?.rows_in.length ?? 0
    result = { created: all, counts: { ...counts, ok: counts.ok + before, skip: counts.skip - before } }
    await asker.keepAnswer?.(tx, result)
  }
  try {
    await processInChunks(database, { asker, options: request, steps, finishChunk })
  } catch (error) {
    await database.transaction((tx) =>
      tx.run(sql`update bulk_import set run = null where shop_id = ${asker.shop} and run = ${run}`),
    )
    throw error
  }
  return result!
}

/** Creates the record of the import. An import that was cut off continues with its old record. */
async function beginRun(tx: Transaction, asker: Asker, request: Request, { earlier, import_token }: Earlier) {
  const run = randomUUID()
  const name = fileNameOf(request)
  const now = await findEarlier(tx, asker, request)
  // Refuse the import if somebody else has imported the same file since the check: his rows would be saved twice.
  checkStateToken(import_token, now.import_token)
  if (now.earlier?.is_under_way) throw new Refusal('in_progress')
  if (earlier)
    await tx.run(
      sql`update bulk_import set run = ${run} where shop_id = ${asker.shop} and id = ${earlier.id} and not is_whole`,
    )
  else
    await tx.run(sql`
      insert into bulk_import (shop_id, kind, file_name, digest, created, rows_ok, user_id, at, rows_in, is_whole, run)
      values (${asker.shop}, ${request.kind}, ${name}, ${digestOf(request.file)}, ${JSON.stringify(emptyCounts())}, 0, ${asker.user.id}, ${asker.at},
        '{}', false, ${run})`)
  await logActivity(tx, asker, { action: 'import', entity: 'bulk_import', ref: name })
  return run
}

interface CutOff {
  id: string
  rows_in: number[]
  created: BulkImportResult['created']
  is_under_way: boolean
}

/** What the shop has already imported from the same file. */
interface Earlier {
  /** An import of this file that was cut off or is still running. */
  earlier: CutOff | undefined
  already_imported_at: string | null
  import_token: string
}

async function findEarlier(
  tx: Transaction,
  { shop }: Asker,
  { kind, file }: Pick<Request, 'kind' | 'file'>,
): Promise<Earlier> {
  const filter = sql`shop_id = ${shop} and kind = ${kind} and digest = ${digestOf(file)}`
  const { at } = await tx.one<{ at: string | null }>(
    sql`select moment(max(at)) as at from bulk_import where ${filter} and is_whole and taken_back_at is null`,
  )
  const earlier = await tx.find<CutOff>(
    sql`select id, rows_in, created, ${isUnderWay} as is_under_way from bulk_import where ${filter} and not is_whole`,
  )
  return { earlier, already_imported_at: at, import_token: createStateToken(at, earlier?.rows_in) }
}

interface ReadSheet extends Earlier {
  rows: Row[]
  steps: Step[]
  tabs: string[]
}

async function readRows(
  database: Database,
  asker: Asker,
  request: Request,
  tables: Table[],
): Promise<ReadSheet> {
  // Send no messages: nobody wants two thousand of them about last year's bills.
  asker.tellsNobody = true
  const sheet = readSheet(request.kind)
  const { lists, currency, ...before } = await database.transaction(async (tx) => ({
    lists: await sheet.listChoices(tx, asker.shop),
    currency: (await readShopSettings(tx, asker.shop)).currency,
    ...(await findEarlier(tx, asker, request)),
  }))
  const { earlier } = before
  const rows = await parseRows(sheet, tables, lists)
  const savedRows = new Set(earlier?.rows_in)
  for (const row of rows)
    if (savedRows.has(row.position))
      row.skip(
        'In already: an import of this file has not come to its end.',
        'یہ پہلے سے محفوظ ہے: اس فائل کا ایک امپورٹ پورا نہیں ہوا۔',
      )
  const sound = rows.filter((row) => row.isSound)
  const planning = {
    database,
    asker,
    options: request,
    continues: earlier?.id ?? null,
    money: (paisa: Paisa) => formatMoney(paisa, currency),
  }
  const steps = await sheet.plan(planning, sound)
  for (const row of rows) row.endReading()
  return {
    rows,
    steps,
    tabs: tables.map(({ name }) => name).filter(Boolean),
    ...before,
  }
}

/** The result of the check, for the whole sheet and for each row. */
function createPreview(
  { rows, tabs, already_imported_at, import_token }: ReadSheet,
  request: Request,
): BulkPreview {
  const { lang } = request
  const counts = { ok: 0, warn: 0, error: 0, skip: 0 }
  for (const { status } of rows) counts[status]++
  return {
    file_name: fileNameOf(request),
    tabs,
    counts,
    already_imported_at,
    import_token,
    unpaid: toRupees(sumOf(rows, (row) => (row.isSound ? row.unpaid_paisa : 0))),
    rows: rows.map((row) => ({
      row: row.no,
      tab: row.tab.name,
      status: row.status,
      values: row.valuesIn(lang),
      messages: row.messages.map((message) => message[lang]),
    })),
    columns: readSheet(request.kind).columns.map(({ key, label }) => ({ key, label: label[lang] })),
    can_import: counts.ok + counts.warn > 0 && (!counts.error || request.skip_errors),
  }
}

const digestOf = ({ bytes }: Upload) => createHash('sha256').update(bytes).digest('hex')
const fileNameOf = ({ file }: Request) => String(cleanTexts((file.name ?? '').slice(-200)))
