import { Readable } from 'node:stream'
import { setImmediate as letOthersCome } from 'node:timers/promises'
import { Zip, ZipDeflate, ZipPassThrough } from 'fflate'
import { logActivity } from '../core/activity.ts'
import { rawSql, type Sql, sql, type Transaction } from '../core/database/database.ts'
import type { FileStore } from '../core/files.ts'
import { FileAnswer, LateAnswer } from '../core/http/answers.ts'
import { type Asker, owner, subject } from '../core/http/requests.ts'

/** The whole shop as one archive: a JSON file for each table, all of one moment, and its pictures. */
export const backup = subject((on) => {
  on.get('/plan/backup', { who: owner, heavy: true }, async (tx, asker) => {
    const tables = await listTables(tx)
    const contents = []
    for (const table of tables) {
      const rows = whichRows(table, asker)
      if (rows) contents.push(await readTable(tx, table, rows))
    }
    await logActivity(tx, asker, { action: 'export', entity: 'backup' })
    const about = {
      shop_id: asker.shop,
      made_at: asker.at,
      amounts: 'Columns that end in _paisa hold hundredths of a rupee.',
      rows: Object.fromEntries(contents.map(({ name, rows }) => [name, rows])),
      tables_left_out: tables.filter((table) => !whichRows(table, asker)).map(({ name }) => name),
    }
    const texts = [
      { path: 'about.json', pieces: [JSON.stringify(about, null, 2)] },
      ...contents.map(({ name, pieces }) => ({ path: `tables/${name}.json`, pieces })),
    ]
    return new LateAnswer(
      async (files) =>
        new FileAnswer(
          'application/zip',
          Readable.from(pack(texts, files, asker.shop)),
          `veltora-backup-${asker.day}.zip`,
        ),
    )
  })
})

/*
 * A table with a `shop_id` is in the backup without being named here. Any other must stand in one of these two lists: a test
 * fails until it does.
 */

const ofBusiness = ({ business }: Asker) => sql`business_id = ${business}`
const ownAndBuiltIn = ({ shop }: Asker) => sql`shop_id = ${shop} or shop_id is null`

export const chosenRows: Record<string, (asker: Asker) => Sql> = {
  business: ({ business }) => sql`id = ${business}`,
  shop: ({ shop }) => sql`id = ${shop}`,
  app_user: ofBusiness,
  barcode_series: ofBusiness,
  own_barcode: ofBusiness,
  // The shop's records name the built-in rows too.
  brand: ownAndBuiltIn,
  model: ownAndBuiltIn,
  storage: ownAndBuiltIn,
  colour: ownAndBuiltIn,
  expense_category: ownAndBuiltIn,
}

// biome-ignore format: lists of names
export const leftOut = [
  // Ways in, and what guards them.
  'sign_in', 'sign_in_token', 'fingerprint_key', 'passkey_challenge', 'known_device', 'attempt', 'one_time_code',
  'password_request', 'credential_event',
  // Summed up from the journal by a trigger: restored beside it, everything would count twice.
  'ledger_day',
  // The server's own housekeeping, and the provider's.
  'answered_request', 'later_job', 'upload_tally', 'assistant_use', 'catalogue_list', 'message_channel', 'migration',
  'shop_request',
]

/** Hashes of passwords and PINs, the tax authority's token, and the tokens of bills' and repairs' public pages. */
const isSecret = (column: string) => /(^|_)(hash|token|secret|password|pin)(_|$)/.test(column)

interface Table {
  name: string
  columns: string[]
}

/** Without the columns that the database works out by itself. */
export const listTables = (tx: Transaction) =>
  tx.list<Table>(sql`
    select relname as name, array_agg(attname::text order by attnum) as columns
    from pg_class join pg_attribute on attrelid = pg_class.oid
    where relnamespace = current_schema()::regnamespace and relkind = 'r' and attnum > 0 and not attisdropped and attgenerated = ''
    group by relname order by relname`)

function whichRows({ name, columns }: Table, asker: Asker): Sql | undefined {
  if (leftOut.includes(name)) return undefined
  return chosenRows[name]?.(asker) ?? (columns.includes('shop_id') ? sql`shop_id = ${asker.shop}` : undefined)
}

/** In pieces: years of a journal are more than one text can hold. The names are the database's own. */
async function readTable(tx: Transaction, { name, columns }: Table, which: Sql) {
  const kept = columns.filter((column) => !isSecret(column)).map((column) => `"${column}"`)
  await tx.run(sql`
    declare backup_rows no scroll cursor for
    select to_json(kept)::text as text from (select ${rawSql(kept.join(', '))} from "${rawSql(name)}" where ${which}) kept`)
  const pieces = ['[']
  let rows = 0
  for (;;) {
    const next = await tx.list<{ text: string }>(sql`fetch 2000 from backup_rows`)
    if (!next.length) break
    const piece = `${rows ? ',' : ''}\n${next.map(({ text }) => text).join(',\n')}`
    // A message to a customer holds the link to his bill or repair, and that is its token.
    pieces.push(name === 'message' ? piece.replace(/(\/[br]\/)[\w-]{16,}/g, '$1…') : piece)
    rows += next.length
    await letOthersCome()
  }
  await tx.run(sql`close backup_rows`)
  return { name, rows, pieces: [...pieces, '\n]\n'] }
}

/** Packed while it is sent: the pictures of a shop need not fit into memory. */
async function* pack(texts: { path: string; pieces: string[] }[], files: FileStore, shop: string) {
  const packed: Uint8Array[] = []
  const zip = new Zip((error, bytes) => {
    if (error) throw error
    if (bytes.length) packed.push(bytes)
  })
  for (const { path, pieces } of texts) {
    const entry = new ZipDeflate(path)
    zip.add(entry)
    for (const [at, piece] of pieces.entries()) {
      entry.push(Buffer.from(piece), at === pieces.length - 1)
      yield* packed.splice(0)
      await letOthersCome()
    }
  }
  for (const path of await files.list(shop)) {
    const picture = await files.find(shop, path)
    if (!picture) continue
    const entry = new ZipPassThrough(`pictures/${path}`)
    zip.add(entry)
    entry.push(picture.bytes, true)
    yield* packed.splice(0)
  }
  zip.end()
  yield* packed
}
