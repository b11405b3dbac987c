import type { Day } from '../../../contract/days.ts'
import { type Paisa, toPaisa } from '../../../contract/money.ts'
import type { ShopSettings } from '../../../contract/settings/settings.ts'
import { shelfStatuses } from '../../../contract/stock/values.ts'
import { rawSql, type Sql, sql, type Transaction } from '../../core/database/database.ts'
import type { Asker } from '../../core/http/requests.ts'
import { cameInOnSql, isOnShelfSql } from '../../stock/unit-sql.ts'
import { mapDays } from './periods.ts'

/* A unit is in stock while it is on the shelf. The stock of a past day is today's stock without the moves since that day. */

type ShopAndDay = Pick<Asker, 'shop' | 'day'>

const shelfStatusesSql = `('${shelfStatuses.join("', '")}')`
/** For a row of `device_event`: 1 if the unit came onto the shelf, -1 if it left the shelf, otherwise 0. */
export const shelfMoveSql = rawSql(
  `((to_status in ${shelfStatusesSql})::int - (from_status in ${shelfStatusesSql})::int)`,
)

/**
 * Builds SQL for `from ${shelfOnDaySql(asker, day)} unit_then join device …`: the `id` of each unit that was on the shelf at the
 * end of a day, with the `cost_paisa`, `asking_paisa` and `came_in_on` that it had then.
 */
export function shelfOnDaySql({ shop, day: today }: ShopAndDay, day: Day): Sql {
  if (day >= today)
    return sql`(
      select id, cost_paisa, asking_paisa, ${cameInOnSql} as came_in_on from device where shop_id = ${shop} and ${isOnShelfSql}
    )`
  // Take a unit's value on `day` from the first later event that changed it. Without such an event, today's value is right.
  const valueOnDaySql = (column: 'asking_paisa' | 'came_in_at', type: string) => sql`(coalesce((
    select before -> '${rawSql(column)}' from device_event
    where shop_id = ${shop} and device_id = shelf_unit.id and day > ${day} and before ? '${rawSql(column)}' order by seq limit 1
  ), (select to_jsonb(${rawSql(column)}) from device where shop_id = ${shop} and id = shelf_unit.id)) #>> '{}')::${rawSql(type)}`
  return sql`(
    select id, cost_paisa, asking_paisa, ${cameInOnSql} as came_in_on from (
      select id, (
        select coalesce(sum(debit_paisa - credit_paisa) filter (where day <= ${day}), 0)::bigint from journal_line
        where shop_id = ${shop} and device_id = shelf_unit.id
      ) as cost_paisa, ${valueOnDaySql('asking_paisa', 'bigint')} as asking_paisa, ${valueOnDaySql('came_in_at', 'timestamptz')} as came_in_at
      from (
        select id from (
          select id, 1 as move from device where shop_id = ${shop} and ${isOnShelfSql}
          union all
          select device_id, -${shelfMoveSql} from device_event where shop_id = ${shop} and day > ${day} and from_status <> to_status
        ) moves group by id having sum(move) > 0
      ) shelf_unit
    ) device
  )`
}

interface StockSums {
  count: number
  cost_value_paisa: Paisa
  asking_value_paisa: Paisa
}

/** Sums the units that were in stock at the end of each given day. */
export async function sumStockOn<Name extends string>(
  tx: Transaction,
  asker: ShopAndDay,
  days: Record<Name, Day>,
) {
  const sums = new Map<Day, StockSums>()
  for (const day of new Set(Object.values<Day>(days)))
    sums.set(
      day,
      await tx.one<StockSums>(sql`
        select count(*) as count, coalesce(sum(cost_paisa), 0)::bigint as cost_value_paisa,
          coalesce(sum(asking_paisa), 0)::bigint as asking_value_paisa
        from ${shelfOnDaySql(asker, day)} unit_then`),
    )
  return mapDays(days, (day) => sums.get(day)!)
}

/** The alerts about units in stock, the most serious first. Each is an SQL condition on a row named `device`. */
export function stockAlertConditions(
  prefs: ShopSettings['audit_prefs'],
  today: Day,
  showCost: boolean,
): Record<string, Sql> {
  const [, normalDays, , deadStockDays] = prefs.age_bands
  const ageSql = sql`(${today}::date - ${cameInOnSql})`
  const ifCostShown = (alert: Record<string, Sql>) => (showCost ? alert : {})
  return {
    verification_flagged: sql`device.verification_status = 'flagged'`,
    dead_stock: sql`${ageSql} > ${deadStockDays}`,
    ...ifCostShown({
      high_value_slow: sql`(device.cost_paisa >= ${toPaisa(prefs.high_value)} and ${ageSql} > ${normalDays} and ${ageSql} <= ${deadStockDays})`,
    }),
    verification_pending: sql`device.verification_status = 'pending'`,
    ...ifCostShown({ missing_cost: sql`device.cost_paisa = 0` }),
    missing_asking: sql`device.asking_paisa is null`,
    ...ifCostShown({
      low_margin: sql`(device.cost_paisa > 0
        and (device.asking_paisa - device.cost_paisa) * 100 < ${prefs.low_margin_pct}::numeric * device.cost_paisa)`,
    }),
    // Test `last_seq` first, because this is fast: a unit that was returned twice has at least five events.
    repeat_returns: sql`(device.last_seq > 4 and ${timesReturnedSql} >= 2)`,
  }
}

export const timesReturnedSql = sql`(
  select count(*) from device_event event
  where event.shop_id = device.shop_id and event.device_id = device.id and event.type = 'sale_returned' and not event.reversed
)`
