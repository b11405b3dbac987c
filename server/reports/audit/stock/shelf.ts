import type { Day } from '../../../../contract/days.ts'
import { type Paisa, sumOf, toRupees, toRupeesOrNull } from '../../../../contract/money.ts'
import type {
  DeviceCategory,
  DeviceCondition,
  PtaStatus,
  VerificationStatus,
} from '../../../../contract/stock/values.ts'
import { listViaJson, sql, type Transaction } from '../../../core/database/database.ts'
import type { Asker } from '../../../core/http/requests.ts'
import { joinedUnitLabelSql, withNames } from '../../../stock/unit-sql.ts'
import { marginPct } from '../../figures/shares.ts'
import { shelfOnDaySql } from '../../figures/stock.ts'

/** A unit that was in stock on a certain day, with the prices, age and seller that it had then. */
export interface ShelfUnit {
  device_id: string
  label: string
  imei1: string
  brand: string
  category: DeviceCategory
  condition: DeviceCondition
  pta_status: PtaStatus
  verification_status: VerificationStatus
  intake_date: Day
  days: number
  /** 0: no cost was recorded. */
  cost_paisa: Paisa
  asking_paisa: Paisa | null
  supplier_id: string | null
  supplier: string | null
}

/** Lists the units that were in stock on a day, the oldest first. */
export function listShelf(tx: Transaction, asker: Asker, day: Day) {
  const { shop } = asker
  // A unit may have been sold and bought again after `day`, so find its last purchase up to that day.
  const purchaseIdSql =
    day >= asker.day
      ? sql`device.source_id`
      : sql`(
        select purchase_id from purchase_line where shop_id = ${shop} and device_id = device.id and round = (
          select max(seq) from device_event arrival
          where shop_id = ${shop} and device_id = device.id and seq = round and day <= ${day} and not exists (
            select from device_event where shop_id = ${shop} and device_id = device.id and undoes_seq = arrival.seq and day <= ${day}
          )
        ))`
  return listViaJson<ShelfUnit>(
    tx,
    sql`
    select device.id as device_id, ${joinedUnitLabelSql} as label, imei1, brand.name as brand,
      device.category, condition, pta_status, verification_status, came_in_on as intake_date,
      greatest(${day}::date - came_in_on, 0) as days, unit_then.cost_paisa, unit_then.asking_paisa,
      party.id as supplier_id, party.name as supplier
    from ${shelfOnDaySql(asker, day)} unit_then
    join device on device.shop_id = ${shop} and device.id = unit_then.id
    ${withNames}
    left join purchase on purchase.shop_id = ${shop} and purchase.id = ${purchaseIdSql} and purchase.kind <> 'trade_in'
    left join party on party.shop_id = ${shop} and party.id = purchase.party_id
    order by came_in_on, imei1`,
  )
}

/** Returns the asking price minus the cost, or `null` if the unit lacks one of them. */
export const marginOf = ({ cost_paisa, asking_paisa }: ShelfUnit): Paisa | null =>
  cost_paisa && asking_paisa ? asking_paisa - cost_paisa : null

export function describeUnit(unit: ShelfUnit) {
  const { device_id, label, imei1, days, cost_paisa } = unit
  const margin = marginOf(unit)
  return {
    device_id,
    label,
    imei1,
    days,
    cost: toRupeesOrNull(cost_paisa || null),
    margin_pct: margin === null ? null : marginPct(margin, cost_paisa),
  }
}

export const sumWorth = (units: ShelfUnit[]) => ({
  count: units.length,
  cost: toRupees(sumOf(units, (unit) => unit.cost_paisa)),
  asking: toRupees(sumOf(units, (unit) => unit.asking_paisa ?? 0)),
})
