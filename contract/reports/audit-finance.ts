import { z } from 'zod'
import { date, money, secret, strictObject } from '../answers.ts'
import { CashAccountKind } from '../money/accounts.ts'
import { remittanceStatuses } from '../money/books.ts'
import { Direction, PaymentMethod } from '../money/payments.ts'
import { AuditQuery, Granularity } from './periods.ts'

const count = z.number()
const textOrNull = z.string().nullable()
/** Sentences in English that explain the figures. */
const notes = z.array(z.string())
const secretMoney = secret(money.nullable())

const Statement = strictObject({
  gross_sales: money,
  discounts: money,
  sales_returns: money,
  net_sales: money,
  cogs: secretMoney,
  gross_profit: secretMoney,
  operating_expenses: secretMoney,
  operating_profit: secretMoney,
  repair_income: secretMoney,
  other_income: secretMoney,
  net_profit: secretMoney,
  tax_collected: money,
  owner_drawing: secretMoney,
})

export const AuditPnl = strictObject({
  current: Statement,
  previous: Statement,
  series: z.array(strictObject({ bucket: date, net_sales: money, net_profit: secretMoney })),
  granularity: Granularity,
  notes,
})
export type AuditPnl = z.output<typeof AuditPnl>

const byReason = z.record(z.string(), money)

/** In the totals, a transfer between the shop's own accounts counts as money in and as money out. */
export const AuditCash = strictObject({
  opening: money,
  in_total: money,
  out_total: money,
  in_keys: z.array(z.string()),
  out_keys: z.array(z.string()),
  in: byReason,
  out: byReason,
  closing: money,
  as_of: money,
  current: money,
  accounts: z.array(
    strictObject({
      cash_account_id: z.string(),
      name: z.string(),
      name_ur: textOrNull,
      kind: CashAccountKind,
      opening: money,
      cash_in: money,
      cash_out: money,
      closing: money,
      transfers_in: money,
      transfers_out: money,
      in: byReason,
      out: byReason,
    }),
  ),
  by_kind: z.array(strictObject({ kind: CashAccountKind, in: money, out: money, closing: money })),
  /** The payments by method, without those that were entered together with a bill. */
  payments_by_method: z.array(strictObject({ method: PaymentMethod, in: money, out: money, count })),
  notes,
})
export type AuditCash = z.output<typeof AuditCash>

export const AuditInternational = strictObject({
  rows: z.array(
    strictObject({
      document_type: z.enum(['sale', 'purchase', 'payment']),
      document_id: z.string(),
      document_no: z.string(),
      party_name: textOrNull,
      sender_name: textOrNull,
      direction: Direction,
      pkr_amount: money,
      date,
      currency: z.string(),
      foreign_amount: z.number(),
      rate: z.number(),
      service: textOrNull,
      country: textOrNull,
      reference: textOrNull,
      fee: money.nullable(),
      net: money,
      status: z.enum(remittanceStatuses),
    }),
  ),
  /** Money received from abroad, minus money sent abroad. */
  by_currency: z.array(
    strictObject({
      currency: z.string(),
      foreign_amount: z.number(),
      pkr_amount: money,
      fees: money,
      net: money,
      count,
    }),
  ),
  notes,
})
export type AuditInternational = z.output<typeof AuditInternational>

/** `total`, `count` and `series` leave out the owner's drawings and the sales tax that was paid to the government. */
export const AuditExpenses = strictObject({
  total: money,
  previous_total: money,
  count,
  owner_drawing: money,
  tax_paid: money,
  series: z.array(strictObject({ bucket: date, amount: money })),
  granularity: Granularity,
  by_category: z.array(
    strictObject({ key: z.string(), name: z.string(), name_ur: textOrNull, count, amount: money }),
  ),
  previous_by_category: z.array(strictObject({ key: z.string(), amount: money })),
  largest: z.array(
    strictObject({
      id: z.string(),
      category_name: z.string(),
      category_name_ur: textOrNull,
      description: textOrNull,
      date,
      no: z.string(),
      user_name: textOrNull,
      account: textOrNull,
      amount: money,
    }),
  ),
  by_user: z.array(strictObject({ user_name: textOrNull, amount: money, count })),
  by_account: z.array(strictObject({ name: z.string(), kind: CashAccountKind, amount: money })),
  notes,
})
export type AuditExpenses = z.output<typeof AuditExpenses>

export const AuditTax = strictObject({
  invoices: count,
  taxed_invoices: count,
  taxable_sales: money,
  tax_on_invoices: money,
  tax_net_of_returns: money,
  rows: z.array(
    strictObject({
      invoice_id: z.string(),
      party_name: textOrNull,
      no: z.string(),
      date,
      taxable: money,
      tax_rate: z.number(),
      tax_inclusive: z.boolean(),
      returned_total: money,
      tax_amount: money,
    }),
  ),
  notes,
})
export type AuditTax = z.output<typeof AuditTax>

export const auditFinanceApi = {
  'GET /shop-audit/pnl': { query: AuditQuery, answer: AuditPnl },
  'GET /shop-audit/cash': { query: AuditQuery, answer: AuditCash },
  'GET /shop-audit/international': { query: AuditQuery, answer: AuditInternational },
  'GET /shop-audit/expenses': { query: AuditQuery, answer: AuditExpenses },
  'GET /shop-audit/tax': { query: AuditQuery, answer: AuditTax },
} as const
