import { z } from 'zod'
import { date, money, record, secret } from '../answers.ts'
import { id, optionalText } from '../fields.ts'
import { AuditQuery, Granularity } from './periods.ts'

/** How a bill stands today. */
export const AuditPayStatus = z.enum(['paid', 'partial', 'unpaid', 'returned'])
export type AuditPayStatus = z.output<typeof AuditPayStatus>

/** They narrow everything, except that `by_status` keeps every status and `by_user` every user: one can switch. */
const TradeFilters = z.object({
  status: AuditPayStatus.optional(),
  user_id: id.optional(),
  q: optionalText(200),
})
export type TradeFilters = Partial<z.output<typeof TradeFilters>>

const count = z.number()
const text = z.string().nullable()
const profit = secret(money.nullable())
const byStatus = z.array(record({ status: AuditPayStatus, count, amount: money, due: money }))
const bill = {
  id: z.string(),
  no: z.string(),
  party_name: text,
  date,
  user_name: text,
  pay_status: AuditPayStatus,
}

/** `at_counter` and `on_credit` are as the bills were written. */
const paid = {
  change_pct: z.number().nullable(),
  bills: count,
  at_counter: money,
  /** Of `at_counter`, with the other phone of an exchange. */
  exchanged: money,
  cash_bills: count,
  on_credit: money,
  credit_bills: count,
}

/** `billed` is the bills as written: returns are not taken off. `profit` is that of what the customers kept. */
export const AuditSales = record({
  totals: record({
    ...paid,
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
  series: z.array(record({ bucket: date, billed: money, on_credit: money })),
  granularity: Granularity,
  by_user: z.array(
    record({
      user_id: text,
      user_name: text,
      bills: count,
      discount: money,
      on_credit: money,
      returns: count,
      profit,
      billed: money,
    }),
  ),
  by_party: z.array(record({ party_id: text, name: text, bills: count, due: money, billed: money })),
  rows_total: count,
  /** The newest. */
  rows: z.array(record({ ...bill, due: money, billed: money })),
})
export type AuditSales = z.output<typeof AuditSales>

export const AuditPurchases = record({
  totals: record({
    ...paid,
    /** Of `at_counter`, to customers whose phone was worth more than the one they took: a refund in the books of money. */
    to_exchangers: money,
    total: money,
    phones: count,
    items: count,
    owed: money,
    returns: count,
    returns_amount: money,
  }),
  by_status: byStatus,
  series: z.array(record({ bucket: date, total: money, phones: count })),
  granularity: Granularity,
  by_party: z.array(
    record({ party_id: text, name: text, bills: count, phones: count, owed: money, total: money }),
  ),
  by_user: z.array(record({ user_id: text, user_name: text, bills: count, phones: count, total: money })),
  rows_total: count,
  rows: z.array(record({ ...bill, supplier_invoice_no: text, owed: money, total: money })),
})
export type AuditPurchases = z.output<typeof AuditPurchases>

const query = AuditQuery.extend(TradeFilters.shape)

export const auditTradeApi = {
  'GET /shop-audit/sales': { query, answer: AuditSales },
  'GET /shop-audit/purchases': { query, answer: AuditPurchases },
} as const
