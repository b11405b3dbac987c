import { Readable } from 'node:stream'
import { logActivity } from '../core/activity.ts'
import {
  type Database,
  emptySql,
  joinSql,
  pauseForRequests,
  rawSql,
  type Sql,
  sql,
  type Transaction,
} from '../core/database/database.ts'
import type { FileStore } from '../core/files.ts'
import { DeferredAnswer, FileAnswer } from '../core/http/answers.ts'
import { type Asker, defineRoutes, owner } from '../core/http/requests.ts'
import { type ZipEntry, zip } from '../core/zip.ts'
import { referencedPicturesSql } from '../stock/id-check/pictures.ts'
import { listShopIds } from '../users/businesses.ts'

/**
 * The whole shop as one zip archive: a JSON file for each table, and the pictures. The download starts while the tables are still
 * being read.
 */
export const backup = defineRoutes((on) => {
  on.get(
    '/plan/backup',
    { who: owner, needsMuchMemory: true, ownTransactions: true },
    async (database, asker) => {
      const tables = await database.snapshot(async (tx) => {
        const allTables = await listTables(tx)
        await logActivity(tx, asker, { action: 'export', entity: 'backup' })
        return allTables
      })
      return new DeferredAnswer(
        async (files) =>
          new FileAnswer(
            'application/zip',
            Readable.from(zip(listZipEntries(database, asker, tables, files))),
            `veltora-backup-${asker.day}.zip`,
          ),
      )
    },
  )
})

async function* listZipEntries(
  database: Database,
  asker: Asker,
  tables: Table[],
  files: FileStore,
): AsyncGenerator<ZipEntry> {
  const rowCounts: Record<string, number> = {}
  for (const table of tables) {
    const filter = rowFilterSql(table, asker)
    if (filter)
      yield {
        path: `tables/${table.name}.json`,
        content: readTable(database, table, filter, (count) => {
          rowCounts[table.name] = count
        }),
      }
  }
  const backupInfo = {
    shop_id: asker.shop,
    made_at: asker.at,
    read_until: new Date(),
    amounts: 'Columns that end in _paisa hold hundredths of a rupee.',
    rows: rowCounts,
    tables_left_out: tables.filter((table) => !rowFilterSql(table, asker)).map(({ name }) => name),
  }
  yield { path: 'about.json', content: [JSON.stringify(backupInfo, null, 2)] }
  // Search the other branches, too: a picture for one of this shop's ID checks may have been taken there.
  const shopIds = await database.snapshot((tx) => listShopIds(tx, asker))
  const pictureRows = await database.snapshot((tx) =>
    tx.list<{ path: string | null }>(referencedPicturesSql(sql`(${asker.shop})`)),
  )
  for (const path of new Set([
    ...(await files.list(asker.shop)),
    ...pictureRows.flatMap((row) => row.path ?? []),
  ])) {
    const picture = await files.find([asker.shop, ...shopIds], path)
    if (picture) yield { path: `pictures/${path}`, content: [picture.bytes], isAlreadyCompressed: true }
  }
}

/*
 * Every table with a `shop_id` is in the backup, unless `excludedTables` names it. A table without one must be in `tableFilters`
 * or `excludedTables`.
 */

const isOfBusinessSql = ({ business }: Asker) => sql`business_id = ${business}`
const isOwnOrBuiltInSql = ({ shop }: Asker) => sql`shop_id = ${shop} or shop_id is null`

export const tableFilters: Record<string, (asker: Asker) => Sql> = {
  business: ({ business }) => sql`id = ${business}`,
  shop: ({ shop }) => sql`id = ${shop}`,
  app_user: isOfBusinessSql,
  barcode_series: isOfBusinessSql,
  own_barcode: isOfBusinessSql,
  // Include the built-in rows: the shop's records refer to them.
  brand: isOwnOrBuiltInSql,
  model: isOwnOrBuiltInSql,
  storage: isOwnOrBuiltInSql,
  colour: isOwnOrBuiltInSql,
  expense_category: isOwnOrBuiltInSql,
}

// biome-ignore format: lists of names
export const excludedTables = [
  // Sign-ins, and the data that protects them.
  'sign_in', 'sign_in_token', 'fingerprint_key', 'passkey_challenge', 'known_device', 'attempt', 'one_time_code',
  'password_request', 'credential_event',
  // Sums that triggers compute again when the other tables are restored.
  'ledger_day', 'bill_model',
  // Internal data of the server, and data of the provider.
  'answered_request', 'later_job', 'upload_tally', 'message_tally', 'missing_backup', 'assistant_use', 'catalogue_list', 'message_channel',
  'migration', 'shop_request',
]

/**
 * Secrets are left out: hashes of passwords and PINs, the tax authority's token, and the tokens in the public links to bills and
 * repairs.
 */
const isSecretColumn = (column: string) => /(^|_)(hash|token|secret|password|pin)(_|$)/.test(column)

interface Table {
  name: string
  columns: string[]
  /** The columns of the table's primary key. */
  key: string[] | null
}

/**
 * Lists the tables, each before those to which its foreign keys refer (`names`): `sale_line` before `sale`. If a sale is saved
 * during the backup, no line in the backup lacks its sale.
 */
export async function listTables(tx: Transaction): Promise<Table[]> {
  const unsortedTables = await tx.list<Table & { names: string[] }>(sql`
    select relname as name, array_agg(attname::text order by attnum) as columns, (
        select array_agg(attribute.attname::text order by array_position(indkey::int2[], attribute.attnum))
        from pg_index join pg_attribute attribute on attribute.attrelid = indrelid and attribute.attnum = any(indkey)
        where indrelid = pg_class.oid and indisprimary
      ) as key, array(
        select target.relname::text from pg_constraint join pg_class target on target.oid = confrelid
        where conrelid = pg_class.oid and contype = 'f' and confrelid <> conrelid
      ) as names
    from pg_class join pg_attribute on attrelid = pg_class.oid
    where relnamespace = current_schema()::regnamespace and relkind = 'r' and attnum > 0 and not attisdropped and attgenerated = ''
    group by pg_class.oid, relname order by relname`)
  const sortedTables: Table[] = []
  while (unsortedTables.length) {
    const nextIndex = unsortedTables.findIndex(
      ({ name }) => !unsortedTables.some(({ names }) => names.includes(name)),
    )
    // If the remaining tables refer to each other, there is no right order: take the first one.
    const [{ names, ...table }] = unsortedTables.splice(Math.max(0, nextIndex), 1) as [
      (typeof unsortedTables)[number],
    ]
    sortedTables.push(table)
  }
  return sortedTables
}

function rowFilterSql({ name, columns }: Table, asker: Asker): Sql | undefined {
  if (excludedTables.includes(name)) return undefined
  return (
    tableFilters[name]?.(asker) ?? (columns.includes('shop_id') ? sql`shop_id = ${asker.shop}` : undefined)
  )
}

/**
 * Reads a table in chunks, so that other requests get their turn. The names are safe as SQL, because they come from the database
 * itself.
 */
async function* readTable(
  database: Database,
  { name, columns, key }: Table,
  filter: Sql,
  onDone: (count: number) => void,
) {
  const columnListSql = (names: string[], tablePrefix = '') =>
    rawSql(names.map((column) => `${tablePrefix}"${column}"`).join(', '))
  const publicColumnsSql = columnListSql(
    columns.filter((column) => !isSecretColumn(column)),
    'source_row.',
  )
  const keyColumnsSql = columnListSql(key!)
  const keyTextsSql = rawSql(key!.map((column) => `source_row."${column}"::text`).join(', '))
  let rowCount = 0
  let lastKey: string[] | undefined
  yield '['
  for (;;) {
    await pauseForRequests()
    const afterLastKeySql = lastKey ? sql`and (${keyColumnsSql}) > (${joinSql(lastKey)})` : emptySql
    const rows = await database.snapshot((tx) =>
      tx.list<{ text: string; key_values: string[] }>(sql`
        select to_json(public_row)::text as text, array[${keyTextsSql}] as key_values
        from (select * from "${rawSql(name)}" where (${filter}) ${afterLastKeySql} order by ${keyColumnsSql} limit 500) source_row,
          lateral (select ${publicColumnsSql}) public_row`),
    )
    if (!rows.length) break
    const json = `${rowCount ? ',' : ''}\n${rows.map(({ text }) => text).join(',\n')}`
    // Remove the tokens from messages: a message to a customer contains the link to his bill or repair.
    yield name === 'message' ? json.replace(/(\/[br]\/)[\w-]{16,}/g, '$1…') : json
    rowCount += rows.length
    lastKey = rows.at(-1)!.key_values
  }
  yield '\n]\n'
  onDone(rowCount)
}
