/*
 * Shows how long the units in stock today have been there. The units come from `listShelf` and the
 * settings of the shop give the age limits, while one query on `device` finds the ids that match
 * each alert. The ids are then joined to the units in memory, so an alert shows the same label,
 * age and cost as the list.
 */
import { toRupeesOrNull } from '../../../../contract/money.ts'
import {
  type AuditAgeing,
  type AuditAlertKind,
  StockAgeBand,
} from '../../../../contract/reports/audit-goods.ts'
import { joinSql, rawSql, sql, type Transaction } from '../../../core/database/database.ts'
import { type Asker, canManage, defineRoutes, shopStaff } from '../../../core/http/requests.ts'
import { readShopSettings } from '../../../core/shop-settings.ts'
import { isOnShelfSql } from '../../../stock/unit-sql.ts'
import { stockAlertConditions, timesReturnedSql } from '../../figures/stock.ts'
import { describeUnit, listShelf, type ShelfUnit, sumWorth } from './shelf.ts'

export const auditAgeing = defineRoutes((on) => {
  on.get('/shop-audit/inventory/ageing', { who: shopStaff }, readAgeing)
})

/** Groups the units in stock by their age, and lists those that need attention. */
export async function readAgeing(tx: Transaction, asker: Asker): Promise<AuditAgeing> {
  const { audit_prefs } = await readShopSettings(tx, asker.shop)
  const units = await listShelf(tx, asker, asker.day)
  const bandEdges = audit_prefs.age_bands
  // Counts the limits that the age has passed and uses that as the index of the band. With limits
  // 30, 60 and 90, a unit of 45 days has passed one and gets the second band; at exactly 30 days
  // it is still in the first. There must be fewer limits than bands.
  const findAgeBand = ({ days }: ShelfUnit) =>
    StockAgeBand.options[bandEdges.filter((edge) => days > edge).length]!

  // Builds one column per alert, so that a single pass over the stock answers all of them. Except
  // for `repeat_returns` only the ids matter, and the 0 just fills the value.
  const alertColumns = Object.entries(stockAlertConditions(audit_prefs, asker.day, canManage(asker))).map(
    ([kind, condition]) =>
      sql`json_object_agg(id, ${kind === 'repeat_returns' ? timesReturnedSql : sql`0`}) filter (where ${condition}) as ${rawSql(kind)}`,
  )
  // For each alert, read the ids of the units that match it. For `repeat_returns`, also read how often each unit was returned.
  const unitsByAlert = await tx.one<Record<AuditAlertKind, Record<string, number> | null>>(
    sql`select ${joinSql(alertColumns)} from device where shop_id = ${asker.shop} and ${isOnShelfSql}`,
  )
  return {
    band_edges: [...bandEdges],
    bands: StockAgeBand.options.map((band) => ({
      band,
      ...sumWorth(units.filter((unit) => findAgeBand(unit) === band)),
    })),
    alerts: (Object.keys(unitsByAlert) as AuditAlertKind[]).flatMap((kind) =>
      units.flatMap((unit) => {
        // The column is `null` if no unit matches. Compare with `undefined`, not for truth: 0 is
        // the normal value of a match.
        const times = unitsByAlert[kind]?.[unit.device_id]
        return times === undefined ? [] : { kind, ...describeUnit(unit), supplier: unit.supplier, times }
      }),
    ),
    rows: units.map((unit) => {
      const { supplier, condition, pta_status, verification_status, intake_date } = unit
      return {
        ...describeUnit(unit),
        supplier,
        condition,
        pta_status,
        verification_status,
        intake_date,
        band: findAgeBand(unit),
        asking: toRupeesOrNull(unit.asking_paisa),
      }
    }),
  }
}
