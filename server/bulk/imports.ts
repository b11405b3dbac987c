import { createHash } from 'node:crypto'
import { setImmediate as letOthersCome } from 'node:timers/promises'
import { ZodError } from 'zod'
import { type BulkImportRecord, type BulkPreview, createdNames } from '../../contract/bulk.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { cleanTexts } from '../core/http/content.ts'
import { refusalFor } from '../core/http/problems.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, ownerOrManager, type RequestTo, subject, type Upload } from '../core/http/requests.ts'
import type { Import } from './sheet.ts'
import { readSheet } from './sheets/index.ts'
import { readTable, type Table, toRows } from './upload.ts'

type Request = RequestTo<'POST /bulk/import/:kind'> & { file: Upload }

export const imports = subject((on) => {
  const upload = {
    who: ownerOrManager,
    uploadMegabytes: 5,
    heavy: true,
    before: (_: unknown, __: Asker, { kind, file }: Request) => readTable(readSheet(kind), file.bytes),
  } as const
  on.post(
    '/bulk/preview/:kind',
    { ...upload, preview: true },
    async (...given) => (await bookSheet(...given)).check,
  )
  on.post('/bulk/import/:kind', { ...upload, once: true }, importSheet)
  on.get('/bulk/imports', { who: ownerOrManager }, (tx, asker) =>
    tx.list<BulkImportRecord>(sql`
      select bulk_import.id, kind, file_name, moment(at) as at, app_user.name as by, created, rows_ok
      from bulk_import join app_user on app_user.id = user_id
      where shop_id = ${asker.shop} order by bulk_import.at desc`),
  )
})

async function importSheet(tx: Transaction, asker: Asker, request: Request, table: Table) {
  const { check, created } = await bookSheet(tx, asker, request, table)
  const { counts, file_name } = check
  if (!check.can_import)
    throw counts.error ? new Refusal('bulk_has_errors', {}, check) : new Refusal('bulk_empty')
  await tx.run(sql`
    insert into bulk_import (shop_id, kind, file_name, digest, created, rows_ok, user_id, at)
    values (${asker.shop}, ${request.kind}, ${file_name}, ${digestOf(request.file)}, ${JSON.stringify(created)},
      ${counts.ok + counts.warn}, ${asker.user.id}, ${asker.at})`)
  await logActivity(tx, asker, { action: 'import', entity: 'bulk_import', ref: file_name })
  return { created, counts }
}

/** Saves every sound row, and tells what became of each. Whether that is kept is the caller's to say. */
async function bookSheet(tx: Transaction, asker: Asker, request: Request, table: Table) {
  const { kind, file, lang } = request
  const sheet = readSheet(kind)
  const rows = toRows(sheet, table, await sheet.listChoices(tx, asker.shop))
  const work = startImport(tx, asker, request)
  await sheet.book(
    work,
    rows.filter((row) => row.isSound),
  )

  const counts = { ok: 0, warn: 0, error: 0, skip: 0 }
  for (const { status } of rows) counts[status]++
  const earlier = await tx.one<{ at: string | null }>(sql`
    select moment(max(at)) as at from bulk_import
    where shop_id = ${asker.shop} and kind = ${kind} and digest = ${digestOf(file)}`)
  const check: BulkPreview = {
    file_name: String(cleanTexts((file.name ?? '').slice(-200))),
    counts,
    already_imported_at: earlier.at,
    rows: rows.map(({ no, status, values, messages }) => ({
      row: no,
      status,
      values,
      messages: messages.map((message) => message[lang]),
    })),
    columns: sheet.columns.map(({ key, label }) => ({ key, label: label[lang] })),
    can_import: counts.ok + counts.warn > 0 && (!counts.error || request.skip_errors),
  }
  return { check, created: work.created }
}

const digestOf = ({ bytes }: Upload) => createHash('sha256').update(bytes).digest('hex')

function startImport(tx: Transaction, asker: Asker, options: Request): Import {
  const created = Object.fromEntries(createdNames.map((name) => [name, 0])) as Import['created']
  return {
    tx,
    // Nobody wants two thousand WhatsApp messages about last year's bills.
    asker: { ...asker, tellsNobody: true },
    options,
    created,
    async save(rows, work) {
      if (!rows.length || !rows.every((row) => row.isSound)) return
      // The embedded database never pauses by itself, and phones are waiting for the app's files.
      await letOthersCome()
      const before = { ...created }
      await tx.run(sql`savepoint sheet_rows`)
      try {
        await work()
      } catch (error) {
        const refusal = error instanceof ZodError ? refusalFor(error) : error
        if (!(refusal instanceof Refusal)) throw error
        for (const row of rows) row.refuse(refusal)
      }
      if (!rows.every((row) => row.isSound)) {
        await tx.run(sql`rollback to savepoint sheet_rows`)
        Object.assign(created, before)
      }
      await tx.run(sql`release savepoint sheet_rows`)
    },
  }
}
