/*
 * Defines the answers of the audit's sales and purchases routes, and the query that both take. The
 * two answers are built from the same pieces for payment figures, status sums and bill rows, so a
 * change to a shared piece reaches both routes. Only the sales answer contains profit.
 */
import { z } from 'zod'
import { date, money, secret, strictObject } from '../answers.ts'
import { id, optionalText } from '../fields.ts'
import { AuditQuery, Granularity } from './periods.ts'

/** The present status of a bill. */
export const AuditPayStatus = z.enum(['paid', 'partial', 'unpaid', 'returned'])
export type AuditPayStatus = z.output<typeof AuditPayStatus>

/**
 * Filters for the bills. The sums in `by_status` ignore `status`, and those in `by_user` ignore `user_id`, so that the reader can
 * switch to another status or user.
 */
const TradeFilters = z.object({
  status: AuditPayStatus.optional(),
  user_id: id.optional(),
  q: optionalText(200),
})
/**
 * Describes the filters after parsing. `Partial` lets callers leave out any key, whatever its own
 * schema yields.
 */
export type TradeFilters = Partial<z.output<typeof TradeFilters>>

const count = z.number()
const textOrNull = z.string().nullable()
/**
 * Used as a shorthand property in `totals` and `by_user`, so renaming this constant would rename
 * the field in the answer.
 */
const profit = secret(money.nullable())
/**
 * The open amount is called `due` here for both routes, although the other purchase figures call
 * it `owed`.
 */
const byStatus = z.array(strictObject({ status: AuditPayStatus, count, amount: money, due: money }))
/**
 * `pay_status` is the present status, while `on_credit` is fixed at the time of the bill. A bill
 * of 1000 with 400 paid at once and 600 later is now `paid`, but still counts 600 in `on_credit`.
 */
const billFields = {
  id: z.string(),
  no: z.string(),
  party_name: textOrNull,
  date,
  user_name: textOrNull,
  pay_status: AuditPayStatus,
}

/** `at_counter` was paid immediately, `on_credit` was left for later. Payments that were made later change neither. */
const paymentFigures = {
  change_pct: z.number().nullable(),
  bills: count,
  at_counter: money,
  cash_bills: count,
  on_credit: money,
  credit_bills: count,
}

/** `billed` includes returned goods, `profit` doesn't. */
export const AuditSales = strictObject({
  totals: strictObject({
    ...paymentFigures,
    billed: money,
    units: count,
    profit,
    margin_pct: secret(z.number().nullable()),
    due: money,
    discount: money,
    tax: money,
    returned: money,
    avg_bill: money,
  }),
  by_status: byStatus,
  series: z.array(strictObject({ bucket: date, billed: money, on_credit: money })),
  granularity: Granularity,
  by_user: z.array(
    strictObject({
      user_id: textOrNull,
      user_name: textOrNull,
      bills: count,
      discount: money,
      on_credit: money,
      returns: count,
      profit,
      billed: money,
    }),
  ),
  by_party: z.array(
    strictObject({ party_id: textOrNull, name: textOrNull, bills: count, due: money, billed: money }),
  ),
  rows_total: count,
  /** The newest bills. */
  rows: z.array(strictObject({ ...billFields, due: money, billed: money })),
})
export type AuditSales = z.output<typeof AuditSales>

/**
 * `party_id` and `user_id` may be null in the grouped rows, so a reader can't rely on them as a
 * text key.
 */
export const AuditPurchases = strictObject({
  totals: strictObject({
    ...paymentFigures,
    total: money,
    phones: count,
    items: count,
    owed: money,
    returns: count,
    returns_amount: money,
  }),
  by_status: byStatus,
  series: z.array(strictObject({ bucket: date, total: money, phones: count })),
  granularity: Granularity,
  by_party: z.array(
    strictObject({
      party_id: textOrNull,
      name: textOrNull,
      bills: count,
      phones: count,
      owed: money,
      total: money,
    }),
  ),
  by_user: z.array(
    strictObject({ user_id: textOrNull, user_name: textOrNull, bills: count, phones: count, total: money }),
  ),
  rows_total: count,
  rows: z.array(strictObject({ ...billFields, supplier_invoice_no: textOrNull, owed: money, total: money })),
})
export type AuditPurchases = z.output<typeof AuditPurchases>

/**
 * `extend` takes over only the fields, and a filter named like a field of `AuditQuery` would
 * replace it.
 */
const query = AuditQuery.extend(TradeFilters.shape)

export const auditTradeApi = {
  'GET /shop-audit/sales': { query, answer: AuditSales },
  'GET /shop-audit/purchases': { query, answer: AuditPurchases },
} as const
