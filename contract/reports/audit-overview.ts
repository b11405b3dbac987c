import { z } from 'zod'
import { date, money, record, secret } from '../answers.ts'
import { CashAccountKind } from '../ledger/accounts.ts'
import { AuditAlertKind } from './audit-goods.ts'
import { AuditQuery } from './periods.ts'

const count = z.number()

/** The end of the day before the period, of its last day and of the asked day; and now. */
const onFourDays = <Figure extends z.ZodType>(figure: Figure) => ({
  opening: figure,
  closing: figure,
  as_of: figure,
  current: figure,
})

/** One side of all khatas. `parties`: how many people stood on it on the as-of day. */
export const KhataSide = record({ ...onFourDays(money), parties: count })
export type KhataSide = z.output<typeof KhataSide>

/** The first page of the shop audit; the home screen reads a few of its figures. Sales and purchases are by book. */
export const AuditOverview = record({
  period: record({ date_from: date, date_to: date }),
  sales: record({
    net_sales: money,
    invoices: count,
    phones_sold: count,
    discounts: money,
    sales_returns: money,
  }),
  profit: secret(record({ net_profit: money, gross_profit: money, cogs: money, operating_expenses: money })),
  /** As many days just before. */
  previous: record({
    net_sales: money,
    net_profit: secret(money),
    total_expenses: money,
    inflows: money,
    outflows: money,
  }),
  /** As it stands now. */
  attention: record({
    verification_pending: count,
    verification_flagged: count,
    alerts_total: count,
    /** Units by the kind of alert, most serious first, without the kinds that have none. */
    alerts: z.partialRecord(AuditAlertKind, count),
    installments_overdue: count,
    installments_late_amount: money,
    installments_due_today: count,
    lending_late: count,
    lending_late_amount: money,
    lending_we_owe_due: count,
    lending_we_owe_amount: money,
  }),
  purchases: record({ purchases_net: money, sent_back: money, purchases: count, phones_bought: count }),
  expenses: record({ total: money }),
  money: record({
    /** Without the moves between own accounts, which are `transfers`. */
    inflows: money,
    outflows: money,
    transfers: money,
    ...onFourDays(money),
    accounts: z.array(
      record({
        cash_account_id: z.string(),
        name: z.string(),
        name_ur: z.string().nullable(),
        closing: money,
        as_of: money,
      }),
    ),
    /** At the period's end. */
    by_kind: z.partialRecord(CashAccountKind, money),
  }),
  stock: record(onFourDays(record({ count, cost_value: secret(money), asking_value: money }))),
  debt: record({
    receivable: KhataSide,
    payable: KhataSide,
    received_in_period: money,
    paid_in_period: money,
  }),
  /** Null: nothing was ever entered. */
  coverage: record({ first_day: date.nullable() }),
})
export type AuditOverview = z.output<typeof AuditOverview>

export const auditOverviewApi = {
  'GET /shop-audit/overview': { query: AuditQuery, answer: AuditOverview },
} as const
