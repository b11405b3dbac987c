import { z } from 'zod'
import { date, file, money, secret, strictObject, timestamp } from '../answers.ts'
import { ExportQuery } from '../documents.ts'
import { deviceCategories } from '../stock/values.ts'
import { PeriodQuery } from './periods.ts'

/** Default: the current month until today. */
export const ReportExportQuery = ExportQuery.extend(PeriodQuery.shape)

const count = z.number()

export const ProfitLoss = strictObject({
  gross_sales: money,
  discounts: money,
  sales_returns: money,
  net_sales: money,
  /** Equal to `net_sales`. */
  sales: money,
  cogs: secret(money),
  gross_profit: secret(money),
  /** The expenses by the key of their category, the largest first. */
  expenses: z.record(z.string(), money),
  total_expenses: money,
  operating_profit: secret(money),
  repair_income: money,
  other_income: money,
  net_profit: secret(money),
  tax_collected: money,
  owner_drawing: money,
})
export type ProfitLoss = z.output<typeof ProfitLoss>

/** Sold goods without returns: units by model, everything else by name. */
export const TopSeller = strictObject({
  kind: z.enum(['device', 'item']),
  name: z.string(),
  qty: count,
  /** What customers paid, including tax. */
  amount: money,
  profit: secret(money.nullable()),
})
export type TopSeller = z.output<typeof TopSeller>

export const Forecast = strictObject({
  next_7_total: money,
  last_7_days: money,
  previous_7_days: money,
  next_7_days: z.array(strictObject({ date, expected: money })),
  models: z.array(
    strictObject({
      model_id: z.string(),
      name: z.string(),
      sold_30_days: count,
      in_stock: count,
      /** `null`: the model didn't sell, so it never runs out. */
      days_left: count.nullable(),
      advice: z.enum(['buy_more', 'slow', 'ok']),
    }),
  ),
})
export type Forecast = z.output<typeof Forecast>

export const AgeBucket = strictObject({
  bucket: z.enum(['0-15', '16-30', '31-60', '60+']),
  count,
  value: secret(money.nullable()),
})
export type AgeBucket = z.output<typeof AgeBucket>

const valueFields = { count, cost: secret(money.nullable()), retail: money }
export const StockByType = strictObject({
  types: z.array(
    strictObject({
      category: z.enum(deviceCategories),
      ...valueFields,
      used: count,
      non_pta: count,
      lock_unchecked: count,
      lock_failed: count,
      slow_60d: count,
    }),
  ),
  total: strictObject(valueFields),
})
export type StockByType = z.output<typeof StockByType>

export const PriceChange = strictObject({
  kind: z.enum(['below_asking', 'asking_changed']),
  /** `checkout`: the price was changed with a sale. */
  source: z.enum(['checkout', 'stock']),
  label: z.string(),
  imei1: z.string(),
  user_name: z.string().nullable(),
  at: timestamp,
  invoice_no: z.string().nullable(),
  old_asking: money.nullable(),
  new_asking: money.nullable(),
  sold_price: money.nullable(),
  diff: money.nullable(),
  profit: secret(money.nullable()),
  reason: z.string().nullable(),
  approved_by: z.string().nullable(),
})
export type PriceChange = z.output<typeof PriceChange>

export const PriceChanges = strictObject({
  /** Counts all changes of the period. `rows` contains only the newest ones. */
  by_user: z.array(
    strictObject({ user_name: z.string(), asking_changed: count, below_asking: count, under_by: money }),
  ),
  rows: z.array(PriceChange),
})
export type PriceChanges = z.output<typeof PriceChanges>

export const reportTabsApi = {
  'GET /reports/profit-loss': { query: PeriodQuery, answer: ProfitLoss },
  'GET /exports/profit-loss': { query: ReportExportQuery, answer: file },
  'GET /reports/top-sellers': { query: PeriodQuery, answer: z.array(TopSeller) },
  'GET /exports/top-sellers': { query: ReportExportQuery, answer: file },
  'GET /reports/forecast': { answer: Forecast },
  'GET /exports/forecast': { query: ExportQuery, answer: file },
  'GET /reports/stock-ageing': { answer: z.array(AgeBucket) },
  'GET /exports/stock-ageing': { query: ExportQuery, answer: file },
  'GET /reports/stock-by-type': { answer: StockByType },
  'GET /reports/price-changes': { query: PeriodQuery, answer: PriceChanges },
  'GET /exports/parties': { query: ExportQuery, answer: file },
} as const
