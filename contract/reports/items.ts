import { z } from 'zod'
import { date, money, secret, strictObject } from '../answers.ts'
import { day } from '../fields.ts'

const textOrNull = z.string().nullable()
const secretMoney = secret(money.nullable())
const itemFields = { id: z.string(), name: z.string(), sku: z.string(), qty: z.number() }

/** The items to order, grouped by the supplier from whom each was last bought. */
export const ItemsToOrder = strictObject({
  count: z.number(),
  groups: z.array(
    strictObject({
      party_id: textOrNull,
      party_name: textOrNull,
      estimated_cost: secretMoney,
      lines: z.array(
        strictObject({
          ...itemFields,
          reorder_level: z.number(),
          suggest_qty: z.number(),
          last_cost: secretMoney,
        }),
      ),
    }),
  ),
})
export type ItemsToOrder = z.output<typeof ItemsToOrder>

const valueFields = { items: z.number(), units: z.number(), cost: secretMoney, retail: money }
export const ItemsValue = strictObject({
  ...valueFields,
  expected_profit: secretMoney,
  by_category: z.array(strictObject({ category: z.string(), ...valueFields })),
})
export type ItemsValue = z.output<typeof ItemsValue>

export const FastAndSlowItems = strictObject({
  fast: z.array(
    strictObject({
      ...itemFields,
      sold: z.number(),
      days_of_cover: z.number().nullable(),
      profit: secretMoney,
    }),
  ),
  slow: z.array(strictObject({ ...itemFields, sold: z.number() })),
})
export type FastAndSlowItems = z.output<typeof FastAndSlowItems>

/** The profit on one category or brand. Items without a brand have an empty `key`. */
export const ItemProfit = strictObject({
  key: z.string(),
  units: z.number(),
  revenue: money,
  profit: secretMoney,
})
export type ItemProfit = z.output<typeof ItemProfit>

export const UnsoldItem = strictObject({ ...itemFields, last_sold: date.nullable(), value: secretMoney })
export type UnsoldItem = z.output<typeof UnsoldItem>

export const ItemSupplier = strictObject({
  party_id: textOrNull,
  party_name: textOrNull,
  bills: z.number(),
  units: z.number(),
  amount: secretMoney,
})
export type ItemSupplier = z.output<typeof ItemSupplier>

const RequiredPeriod = z
  .object({ date_from: day, date_to: day })
  .refine(({ date_from, date_to }) => date_from <= date_to, { message: 'period', path: ['date_to'] })

export const itemReportsApi = {
  'GET /accessories/reports/low-stock': { answer: ItemsToOrder },
  'GET /accessories/reports/valuation': { answer: ItemsValue },
  'GET /accessories/reports/movers': { query: RequiredPeriod, answer: FastAndSlowItems },
  'GET /accessories/reports/profit': {
    query: RequiredPeriod.safeExtend({ group: z.enum(['category', 'brand']).default('category') }),
    answer: z.array(ItemProfit),
  },
  'GET /accessories/reports/dead-stock': {
    query: z.object({ days: z.coerce.number().int().min(7).max(730).default(60) }),
    answer: z.array(UnsoldItem),
  },
  'GET /accessories/reports/suppliers': { query: RequiredPeriod, answer: z.array(ItemSupplier) },
} as const
