import { rawSql, sql, type Transaction } from '../../server/core/database/database.ts'

/** The tables that get rows when the shop trades. `repeatStretch` copies these rows. */
const tradeTables = `
  party item own_barcode item_batch item_movement item_price_change device device_event device_accessory id_check_skip
  purchase purchase_line sale sale_line bill_model bill_return bill_return_line installment_plan repair_job repair_part repair_log
  lab_trip payment debt settlement expense day_close journal_entry journal_line ledger_day activity message attendance`
  .trim()
  .split(/\s+/)

const permanentTables =
  'business shop app_user cash_account expense_category brand model storage colour party item'.split(' ')

/**
 * Saves the ids of all records that exist before two weeks of trade are simulated. `repeatStretch` copies only the two weeks, so
 * that the copies use the same dealers, users and accounts.
 */
export const savePermanentIds = (tx: Transaction) =>
  tx.script(
    `create temp table permanent_row as ${permanentTables.map((table) => `select id from ${table}`).join(' union ')}`,
  )

/** Copies the simulated weeks of trade `copies` times, one after the other. Each copy has its own ids, numbers and IMEIs. */
export async function repeatStretch(tx: Transaction, days: number, copies: number) {
  // Switch off the triggers, which would run for every row. The sums that they calculate are copied, too.
  await tx.script('set local session_replication_role = replica')
  const numberedTables = ['purchase', 'sale', 'bill_return', 'repair_job', 'payment', 'expense']
  const numberSeries = await tx.list<{ prefix: string; last: number }>(sql`
    select left(no, -6) as prefix, max(right(no, 6)::int) as last
    from (${rawSql(numberedTables.map((table) => `select no from ${table}`).join(' union '))} union select document_no from journal_entry) given
    where no is not null group by 1`)

  const copiedColumnSql = (table: string, { name, type }: Column) => {
    const column = `"${name}"`
    if (type === 'uuid')
      return `case when "${name} is_permanent" then ${column} else ${uuidSql(`${column}::text || copy`)} end`
    if (type === 'date') return `${column} + copy * ${days}`
    if (type.startsWith('timestamp')) return `${column} + make_interval(hours => copy * ${days * 24})`
    if (['no', 'document_no', 'ref'].includes(name)) {
      const renumber = ({ prefix, last }: (typeof numberSeries)[number]) =>
        `when '${prefix}' then '${prefix}' || lpad((right(${column}, 6)::int + copy * ${last})::text, 6, '0')`
      return `case left(${column}, -6) ${numberSeries.map(renumber).join(' ')} else ${column} end`
    }
    if (name === 'imei1' || name === 'imei2')
      return `'35' || lpad((abs(hashtextextended(${column}, copy)) % 10000000000000)::text, 13, '0')`
    if (name === 'phone') return `'038' || lpad(copy::text, 3, '0') || right(phone, 5)`
    if (name.endsWith('_token')) return `md5(${column} || copy)`
    if (['barcode', 'sku', 'code'].includes(name) || (table === 'item' && name === 'name'))
      return `${column} || '-' || copy`
    return column
  }

  for (const table of tradeTables) {
    const allColumns = await tx.list<Column>(sql`
      select attname as name, atttypid::regtype::text as type, attidentity <> '' as is_identity from pg_attribute
      where attrelid = ${table}::regclass and attnum > 0 and not attisdropped and attgenerated = '' order by attnum`)
    const columns = allColumns.filter(({ is_identity }) => !is_identity)
    const permanentFlagColumns = columns
      .filter(({ type }) => type === 'uuid')
      .map(({ name }) => `"${name}" in (select id from permanent_row) as "${name} is_permanent"`)
    // Insert the rows in the order in which they were written, so that they are in the same order on the disk as in a real shop.
    await tx.script(`
      with stretch as materialized (
        select *, ${permanentFlagColumns} from ${table} ${permanentTables.includes(table) ? 'where id not in (select id from permanent_row)' : ''}
        order by ${allColumns.find(({ is_identity }) => is_identity)?.name ?? 'ctid'}
      )
      insert into ${table} (${columns.map(({ name }) => `"${name}"`)})
      select copied.* from generate_series(1, ${copies}) copy,
        lateral (select ${columns.map((column) => copiedColumnSql(table, column))} from stretch offset 0) copied`)
  }
  await tx.script(`
    update number_series set last_number = last_number * ${copies + 1};
    update cash_account set balance_paisa = balance_paisa * ${copies + 1}`)
}

/** Creates a UUID from a text. The server refuses ids that aren't random UUIDs, and two digits mark a UUID as random. */
const uuidSql = (text: string) =>
  `overlay(overlay(md5(${text}) placing '4' from 13) placing '8' from 17)::uuid`

interface Column {
  name: string
  type: string
  is_identity: boolean
}
