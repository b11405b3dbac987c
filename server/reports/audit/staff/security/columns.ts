import { joinSql, rawSql, type Sql, sql } from '../../../../core/database/database.ts'
import { unitLabel } from '../../../../stock/unit-sql.ts'
import { happenedIn, type Period } from '../../../figures/periods.ts'

/* What the sources of the security list are written with. */

const fieldTypes = {
  user_id: 'uuid',
  at: 'timestamptz',
  label: 'text',
  ref: 'text',
  before: 'float8',
  after: 'float8',
  // In their place where no figure has changed.
  was: 'text',
  becomes: 'text',
  reason: 'text',
  approved_by: 'text',
  amount_paisa: 'bigint',
  link: 'json',
  logged: 'json',
}
export type Fields = Partial<Record<keyof typeof fieldTypes, Sql>>

/** The same columns for every source. Who and when are the table's own unless named; all else is empty. */
export function columns(given: Fields): Sql {
  const fields: Fields = { user_id: sql`user_id`, at: sql`at`, ...given }
  return joinSql(
    Object.entries(fieldTypes).map(
      ([name, type]) =>
        sql`(${fields[name as keyof Fields] ?? sql`null`})::${rawSql(type)} as ${rawSql(name)}`,
    ),
  )
}

export const dayFirst = (day: Sql) => sql`to_char(${day}, 'DD-MM-YYYY')`

/** The screen to which a row leads. */
export const link = (type: string, id: Sql) => sql`json_build_object('type', ${type}::text, 'id', ${id})`

/** Of a group: the name of the one that it is about, or of the first and the last. */
export const firstAndLast = (name: Sql) =>
  sql`concat_ws(' … ', min(${name}), nullif(max(${name}), min(${name})))`

export const partyName = (shop: string, id: Sql) =>
  sql`(select name from party where shop_id = ${shop} and id = ${id})`

export const ofUnit = (shop: string, id: Sql) => ({
  label: sql`(select ${unitLabel} from device where shop_id = ${shop} and id = ${id})`,
  ref: sql`(select imei1 from device where shop_id = ${shop} and id = ${id})`,
  link: link('device', id),
})

/** Of the lines of a row named `entry` of the ledger. */
export const ofEntry = (what: Sql, where = sql`true`) => sql`(
  select ${what} from journal_line line
  where line.shop_id = entry.shop_id and line.entry_id = entry.id and ${where}
)`

/** Who is debited comes last: money goes from the first to the second. */
export const accountsOfEntry = ofEntry(
  sql`string_agg((select name from cash_account where shop_id = line.shop_id and id = cash_account_id), ' → ' order by debit_paisa)`,
)

/** What a row of the activity log is about: its screen, and what the shop calls it. */
export const paperOfActivity = sql`case when paper_id is not null then json_build_object('type', entity, 'id', paper_id) end`
export const nameOfActivity = (shop: string) => sql`coalesce((
  select concat_ws(' · ', (select name from expense_category where id = category_id), description) from expense
  where shop_id = ${shop} and id = paper_id
), (
  select concat_ws(' · ', ${partyName(shop, sql`job.party_id`)}, device_desc) from repair_job job where job.shop_id = ${shop} and job.id = paper_id
), ref)`

/** The rows of the activity log that say it all themselves. */
export const logged = (shop: string, period: Period, where: Sql, fields: Fields = {}) => sql`
  select ${columns({
    ...fields,
    label: sql`coalesce(ref, '')`,
    logged: sql`json_build_object('action', action, 'entity', entity)`,
  })}
  from activity where shop_id = ${shop} and ${happenedIn(period, 'at')} and (${where})`
