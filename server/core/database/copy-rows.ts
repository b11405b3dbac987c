import { type Database, joinSql, rawSql, sql, type Transaction } from './database.ts'

/**
 * Copies all rows from one database to another of the same release, in one transaction: if the copy fails, the target is
 * unchanged.
 */
export async function copyRows(from: Database, to: Database): Promise<number> {
  // Don't use `snapshot` for the source. It can end its transaction between two statements, which would close the cursor in
  // `copyTable`.
  return from.transaction((source) =>
    to.transaction(async (target) => {
      const restoreForeignKeys = await dropForeignKeys(target)
      const tables = await listTables(source)
      let copiedRowCount = 0
      // Disable the triggers that add up totals. The copied rows already contain the totals.
      for (const { name } of tables)
        await target.script(`alter table ${name} disable trigger user; truncate ${name}`)
      for (const table of tables) copiedRowCount += await copyTable(source, target, table)
      for (const { name } of tables) await target.script(`alter table ${name} enable trigger user`)
      await restoreForeignKeys()
      await target.script('analyze')
      return copiedRowCount
    }),
  )
}

interface Table {
  name: string
  columns: string[]
  /** The identity column, if the table has one. Its sequence must continue after the highest copied number. */
  counter: string | null
}

// Don't copy the list of missed backups. The new server makes no such backups, so the owner would see the notice about them
// forever.
const excludedTable = 'missing_backup'

const listTables = (tx: Transaction) =>
  tx.list<Table>(sql`
    select oid::regclass::text as name, array(
      select quote_ident(attname) from pg_attribute
      where attrelid = pg_class.oid and attnum > 0 and not attisdropped and attgenerated = '' order by attnum
    ) as columns, (
      select attname from pg_attribute where attrelid = pg_class.oid and attidentity <> ''
    ) as counter
    from pg_class where relkind = 'r' and relnamespace = current_schema()::regnamespace and relname <> ${excludedTable}`)

async function copyTable(source: Transaction, target: Transaction, { name, columns, counter }: Table) {
  const table = rawSql(name)
  const columnList = joinSql(columns.map((column) => rawSql(column)))
  await source.run(
    sql`declare copied cursor for select to_json(row)::text as row from (select ${columnList} from ${table}) row`,
  )
  let copiedRowCount = 0
  for (;;) {
    const rows = await source.list<{ row: string }>(sql`fetch 2000 from copied`)
    if (!rows.length) break
    const rowsJson = `[${rows.map(({ row }) => row).join()}]`
    copiedRowCount += await target.run(sql`
      insert into ${table} (${columnList}) overriding system value
      select ${columnList} from json_populate_recordset(null::${table}, ${rowsJson}::json)`)
  }
  await source.run(sql`close copied`)
  // `counter` is the identity column. Its next number must follow the highest copied one.
  if (counter) {
    const lastNumberSql = sql`(select coalesce(max(${rawSql(`"${counter}"`)}), 0) from ${table})`
    await target.run(
      sql`select setval(pg_get_serial_sequence(${name}, ${counter}), ${lastNumberSql} + 1, false)`,
    )
  }
  return copiedRowCount
}

/** Removes the foreign keys during the copy. Tables refer to each other in circles, so no order of copying would satisfy them. */
async function dropForeignKeys(tx: Transaction) {
  const foreignKeys = await tx.list<{ table: string; name: string; definition: string }>(sql`
    select conrelid::regclass::text as table, quote_ident(conname) as name, pg_get_constraintdef(oid) as definition
    from pg_constraint where contype = 'f' and connamespace = current_schema()::regnamespace`)
  for (const { table, name } of foreignKeys) await tx.script(`alter table ${table} drop constraint ${name}`)
  return async () => {
    for (const { table, name, definition } of foreignKeys)
      await tx.script(`alter table ${table} add constraint ${name} ${definition}`)
  }
}
