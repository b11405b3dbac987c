import { joinSql, rawSql, type Sql, sql } from '../../../../core/database/database.ts'
import { unitLabelSql } from '../../../../stock/unit-sql.ts'
import { type Period, timestampInPeriodSql } from '../../../figures/periods.ts'

/* Helpers for the queries of the security list. */

const fieldTypes = {
  user_id: 'uuid',
  at: 'timestamptz',
  label: 'text',
  ref: 'text',
  before: 'float8',
  after: 'float8',
  // Used instead of `before` and `after` if a text has changed, not a number.
  was: 'text',
  becomes: 'text',
  reason: 'text',
  approved_by: 'text',
  amount_paisa: 'bigint',
  link: 'json',
  logged: 'json',
}
export type Fields = Partial<Record<keyof typeof fieldTypes, Sql>>

/** Returns the same columns for every kind of record. Columns that aren't given are `null`, except for `user_id` and `at`. */
export function eventColumnsSql(givenFields: Fields): Sql {
  const fields: Fields = { user_id: sql`user_id`, at: sql`at`, ...givenFields }
  return joinSql(
    Object.entries(fieldTypes).map(
      ([name, type]) =>
        sql`(${fields[name as keyof Fields] ?? sql`null`})::${rawSql(type)} as ${rawSql(name)}`,
    ),
  )
}

export const formatDaySql = (day: Sql) => sql`to_char(${day}, 'DD-MM-YYYY')`

/** SQL for the record whose screen opens when the user taps the row. */
export const linkSql = (type: string, id: Sql) => sql`json_build_object('type', ${type}::text, 'id', ${id})`

/** SQL for the name of a group: the name of its only record, or the first and the last name, such as "Cable … Charger". */
export const firstAndLastSql = (name: Sql) =>
  sql`concat_ws(' … ', min(${name}), nullif(max(${name}), min(${name})))`

export const partyNameSql = (shop: string, id: Sql) =>
  sql`(select name from party where shop_id = ${shop} and id = ${id})`

/** The fields of the security list for a record about a unit. */
export const unitFields = (shop: string, id: Sql) => ({
  label: sql`(select ${unitLabelSql} from device where shop_id = ${shop} and id = ${id})`,
  ref: sql`(select imei1 from device where shop_id = ${shop} and id = ${id})`,
  link: linkSql('device', id),
})

/** SQL for a value that is calculated from the journal lines of a row named `entry`. */
export const fromEntryLinesSql = (valueSql: Sql, conditionSql = sql`true`) => sql`(
  select ${valueSql} from journal_line line
  where line.shop_id = entry.shop_id and line.entry_id = entry.id and ${conditionSql}
)`

/**
 * The accounts between which money was moved, such as "Cash → Bank". The debited account comes last, because it received the
 * money.
 */
export const entryAccountsSql = fromEntryLinesSql(
  sql`string_agg((select name from cash_account where shop_id = line.shop_id and id = cash_account_id), ' → ' order by debit_paisa)`,
)

/** The record that a row of the activity log is about. `activityNameSql` returns its name. */
export const activityLinkSql = sql`case when paper_id is not null then json_build_object('type', entity, 'id', paper_id) end`
/**
 * SQL for the name of the record that a row of the activity log is about. `paper_id` is the record's id. Except for expenses and
 * repairs, `ref` is the name.
 */
export const activityNameSql = (shop: string) => sql`coalesce((
  select concat_ws(' · ', (select name from expense_category where id = category_id), description) from expense
  where shop_id = ${shop} and id = paper_id
), (
  select concat_ws(' · ', ${partyNameSql(shop, sql`job.party_id`)}, device_desc) from repair_job job where job.shop_id = ${shop} and job.id = paper_id
), ref)`

/** SQL for those entries of the security list whose data comes only from the activity log. */
export const activityEventsSql = (
  shop: string,
  period: Period,
  conditionSql: Sql,
  fields: Fields = {},
) => sql`
  select ${eventColumnsSql({
    ...fields,
    label: sql`coalesce(ref, '')`,
    logged: sql`json_build_object('action', action, 'entity', entity)`,
  })}
  from activity where shop_id = ${shop} and ${timestampInPeriodSql(period, 'at')} and (${conditionSql})`
