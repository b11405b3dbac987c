/*
 * Values the stock of a shop on a given day. `readInventory` reads the units once with `listShelf`
 * and works out all sums, groups and top lists from that array in memory. Only the counts by
 * status come from queries of their own, and they show the present state even when the day is in
 * the past.
 */
import type { Day } from '../../../../contract/days.ts'
import { sumOf, toRupees, toRupeesOrNull } from '../../../../contract/money.ts'
import type { AuditInventory } from '../../../../contract/reports/audit-goods.ts'
import {
  deviceCategories,
  deviceConditions,
  deviceStatuses,
  ptaStatuses,
  verificationStatuses,
} from '../../../../contract/stock/values.ts'
import { sql, type Transaction } from '../../../core/database/database.ts'
import { type Asker, defineRoutes, shopStaff } from '../../../core/http/requests.ts'
import { isWrittenOffSql } from '../../../stock/unit-sql.ts'
import { allowedAsOfDay } from '../../figures/periods.ts'
import { marginPct } from '../../figures/shares.ts'
import { describeUnit, listShelf, marginOf, type ShelfUnit, sumWorth } from './shelf.ts'

export const auditInventory = defineRoutes((on) => {
  on.get('/shop-audit/inventory', { who: shopStaff }, (tx, asker, { as_of }) =>
    readInventory(tx, asker, allowedAsOfDay(asker, as_of)),
  )
})

export async function readInventory(tx: Transaction, asker: Asker, day: Day) {
  const units = await listShelf(tx, asker, day)
  const { count, cost, asking } = sumWorth(units)
  // Only units with both a cost and an asking price count towards the margin. Take one unit with
  // cost 80 and asking 100, and one without a cost at asking 50: the margin is 20 on a cost of 80.
  // So it may differ from `asking_value` minus `cost_value`, here 70.
  const pricedUnits = units.filter((unit) => marginOf(unit) !== null)
  const margin = sumOf(pricedUnits, (unit) => marginOf(unit) ?? 0)
  // Returns a row for each listed value in the given order, also when no unit has it.
  const sumWorthBy = <Name extends keyof ShelfUnit>(field: Name, fieldValues: readonly ShelfUnit[Name][]) =>
    fieldValues.map((key) => ({ key, ...sumWorth(units.filter((unit) => unit[field] === key)) }))
  // `topFive` picks the highest values, so `lowest_margin` passes the negated margin: 200 and 50
  // become -200 and -50, and 50 comes first. A cost of 0 means that none was recorded, so `||
  // null` keeps that unit out of the list by cost.
  return {
    count,
    unpriced: units.filter((unit) => !unit.asking_paisa).length,
    cost_value: cost,
    asking_value: asking,
    expected_margin: toRupees(margin),
    expected_margin_pct: marginPct(
      margin,
      sumOf(pricedUnits, (unit) => unit.cost_paisa),
    ),
    by_condition: sumWorthBy('condition', deviceConditions),
    by_pta: sumWorthBy('pta_status', ptaStatuses),
    by_verification: sumWorthBy('verification_status', verificationStatuses),
    by_category: sumWorthBy('category', deviceCategories),
    by_brand: groupUnits(units, 'brand').map((group) => {
      const { count, asking } = sumWorth(group)
      return { brand: group[0].brand, count, asking }
    }),
    by_supplier: groupUnits(units, 'supplier_id').map((group) => {
      const { count, cost } = sumWorth(group)
      return { party_id: group[0].supplier_id, name: group[0].supplier, count, cost }
    }),
    status_counts: await countStatuses(tx, asker.shop),
    most_expensive_cost: topFive(units, (unit) => unit.cost_paisa || null),
    most_expensive_asking: topFive(units, (unit) => unit.asking_paisa),
    highest_margin: topFive(pricedUnits, marginOf),
    lowest_margin: topFive(pricedUnits, (unit) => -marginOf(unit)!),
  } satisfies AuditInventory
}

/** Groups the units by brand or supplier, the largest group first. */
function groupUnits(units: ShelfUnit[], field: 'brand' | 'supplier_id') {
  // `null` is a key like any other here, so the units without a supplier form one group. The tuple
  // type promises at least one unit, which lets the callers read `group[0]`.
  const groups = new Map<string | null, [ShelfUnit, ...ShelfUnit[]]>()
  // `push` returns the new length, never `null`, so `set` runs only for a key that has no group
  // yet.
  for (const unit of units) groups.get(unit[field])?.push(unit) ?? groups.set(unit[field], [unit])
  return [...groups.values()].sort((a, b) => b.length - a.length)
}

/** Returns the five units with the highest value of `measure`. Units for which it is `null` are left out. */
const topFive = (units: ShelfUnit[], measure: (unit: ShelfUnit) => number | null) =>
  units
    .filter((unit) => measure(unit) !== null)
    .sort((a, b) => measure(b)! - measure(a)!)
    .slice(0, 5)
    .map((unit) => ({
      ...describeUnit(unit),
      asking: toRupeesOrNull(unit.asking_paisa),
      margin: toRupeesOrNull(marginOf(unit)),
    }))

async function countStatuses(tx: Transaction, shop: string): Promise<AuditInventory['status_counts']> {
  const rows = await tx.list<{ status: string; count: number }>(
    sql`select status, count(*) as count from device where shop_id = ${shop} group by status`,
  )
  // Statuses that no device has are missing from the query, so add them with 0.
  const counts = Object.fromEntries(
    deviceStatuses.map((status) => [status, rows.find((row) => row.status === status)?.count ?? 0]),
  )
  const { written_off } = await tx.one<{ written_off: number }>(
    sql`select count(*) as written_off from device where shop_id = ${shop} and ${isWrittenOffSql}`,
  )
  // Written-off units are stored as `used_for_parts`, so take them out there to avoid counting
  // them twice. If 7 units have that status and 2 are written off, the result is 5 and 2.
  return { ...counts, used_for_parts: counts.used_for_parts! - written_off, written_off }
}
