import { z } from 'zod'
import { date, money, secret, strictObject, timestamp } from '../answers.ts'
import { deviceConditions, deviceStatuses, ptaStatuses, verificationStatuses } from '../stock/values.ts'
import { AsOfQuery, AuditQuery, Granularity } from './periods.ts'

const count = z.number()
const textOrNull = z.string().nullable()
const secretMoney = secret(money.nullable())
/** In percent of the cost, with one decimal. */
const marginPct = secret(z.number().nullable())
const CheckStatus = z.enum(verificationStatuses)
const unitFields = { device_id: z.string(), label: z.string(), imei1: z.string() }

const Dimension = z.array(strictObject({ key: z.string(), count, cost: secretMoney, asking: money }))
const FiveUnits = z.array(
  strictObject({
    ...unitFields,
    days: count,
    cost: secretMoney,
    asking: money.nullable(),
    margin: secretMoney,
    margin_pct: marginPct,
  }),
)

/** The units on the shelf, today or at the end of a past day. */
export const AuditInventory = strictObject({
  count,
  unpriced: count,
  cost_value: secretMoney,
  asking_value: money,
  /** Counts only units that have both a cost and an asking price. */
  expected_margin: secretMoney,
  expected_margin_pct: marginPct,
  by_condition: Dimension,
  by_pta: Dimension,
  by_verification: Dimension,
  by_category: Dimension,
  by_brand: z.array(strictObject({ brand: z.string(), count, asking: money })),
  /** Units that weren't bought from a supplier are in one row without a party, for example trade-ins and old stock. */
  by_supplier: z.array(strictObject({ party_id: textOrNull, name: textOrNull, count, cost: secretMoney })),
  /** All units that the shop ever had, by their present status. `written_off`: lost units. */
  status_counts: z.partialRecord(z.enum([...deviceStatuses, 'written_off']), count),
  // Secret as a whole, because the order alone reveals which units cost the most.
  most_expensive_cost: secret(FiveUnits),
  most_expensive_asking: FiveUnits,
  highest_margin: secret(FiveUnits),
  lowest_margin: secret(FiveUnits),
})
export type AuditInventory = z.output<typeof AuditInventory>

export const StockAgeBand = z.enum(['fresh', 'normal', 'slow', 'attention', 'dead'])
export type StockAgeBand = z.output<typeof StockAgeBand>

export const AuditAlertKind = z.enum([
  'verification_flagged',
  'dead_stock',
  'high_value_slow',
  'verification_pending',
  'missing_cost',
  'missing_asking',
  'low_margin',
  'repeat_returns',
])
export type AuditAlertKind = z.output<typeof AuditAlertKind>

const agedUnit = {
  ...unitFields,
  days: count,
  cost: secretMoney,
  margin_pct: marginPct,
  supplier: textOrNull,
}

/** The age of today's stock, whatever the period. */
export const AuditAgeing = strictObject({
  band_edges: z.array(count),
  bands: z.array(strictObject({ band: StockAgeBand, count, cost: secretMoney, asking: money })),
  /** Most serious first. `times`: how often customers returned the unit. Only alerts about returns fill it in. */
  alerts: z.array(strictObject({ kind: AuditAlertKind, ...agedUnit, times: count })),
  /** Oldest first. */
  rows: z.array(
    strictObject({
      ...agedUnit,
      band: StockAgeBand,
      condition: z.enum(deviceConditions),
      pta_status: z.enum(ptaStatuses),
      verification_status: CheckStatus,
      intake_date: date,
      asking: money.nullable(),
    }),
  ),
})
export type AuditAgeing = z.output<typeof AuditAgeing>

const CountsByCheck = z.partialRecord(CheckStatus, count)

export const AuditVerification = strictObject({
  in_stock: CountsByCheck,
  all_devices: CountsByCheck,
  checks_in_period: CountsByCheck,
  bypasses: count,
  /** The users who skipped ID checks. `share`: in percent of the units that the user bought. */
  by_user: z.array(
    strictObject({
      user_name: z.string(),
      bypasses: count,
      flagged_bypassed: count,
      intakes: count,
      share: z.number().nullable(),
      unusual: z.boolean(),
    }),
  ),
  rows: z.array(
    strictObject({
      ...unitFields,
      user_name: z.string(),
      at: timestamp,
      party_name: textOrNull,
      reason: textOrNull,
      previous: CheckStatus,
    }),
  ),
})
export type AuditVerification = z.output<typeof AuditVerification>

export const ProductGroup = z.enum(['model', 'brand', 'category'])
export type ProductGroup = z.output<typeof ProductGroup>

export const ProductClass = z.enum(['top', 'average', 'low'])
export type ProductClass = z.output<typeof ProductClass>

/** Goods that were sold in the period and not returned, without tax. The lists by brand and type contain only units. */
export const AuditProducts = strictObject({
  total_units: count,
  total_revenue: money,
  total_profit: secretMoney,
  classes: z.record(ProductClass, count),
  granularity: Granularity,
  /** `units`: how many units and pieces were sold. `bought_units`: how many were bought. */
  series: z.array(strictObject({ bucket: date, units: count, bought_units: count, revenue: money })),
  thresholds: strictObject({ top_share: z.number(), low_units: count }),
  rows: z.array(
    strictObject({
      /** For units, the id of their brand. For items, the name of their type. */
      key: z.string(),
      label: z.string(),
      kind: z.enum(['device', 'item']),
      model_id: textOrNull,
      performance: ProductClass,
      units: count,
      revenue: money,
      share: z.number(),
      profit: secretMoney,
      margin_pct: marginPct,
      avg_price: money,
      avg_holding_days: count.nullable(),
      returns: count,
      in_stock: count,
    }),
  ),
})
export type AuditProducts = z.output<typeof AuditProducts>

export const auditGoodsApi = {
  'GET /shop-audit/inventory': { query: AsOfQuery, answer: AuditInventory },
  'GET /shop-audit/inventory/ageing': { answer: AuditAgeing },
  'GET /shop-audit/verification': { query: AuditQuery, answer: AuditVerification },
  'GET /shop-audit/products': {
    query: AuditQuery.extend({ group: ProductGroup.default('model') }),
    answer: AuditProducts,
  },
} as const
