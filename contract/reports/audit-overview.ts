import { z } from 'zod'
import { date, money, secret, strictObject } from '../answers.ts'
import { CashAccountKind } from '../money/accounts.ts'
import { AuditAlertKind } from './audit-goods.ts'
import { AuditQuery } from './periods.ts'

const count = z.number()

/** The same figure at four moments: before the period, at its end, at the end of the `as_of` day, and now. */
const atFourMoments = <Figure extends z.ZodType>(figure: Figure) => ({
  opening: figure,
  closing: figure,
  as_of: figure,
  current: figure,
})

/** What all parties together owe the shop, or what the shop owes them. `parties`: their number on the `as_of` day. */
export const KhataSide = strictObject({ ...atFourMoments(money), parties: count })
export type KhataSide = z.output<typeof KhataSide>

/** The first page of the audit. A return lowers the sales of its own day, not those of the bill's day (`docs/figures.md`). */
export const AuditOverview = strictObject({
  period: strictObject({ date_from: date, date_to: date }),
  sales: strictObject({
    net_sales: money,
    invoices: count,
    phones_sold: count,
    discounts: money,
    sales_returns: money,
  }),
  profit: secret(
    strictObject({ net_profit: money, gross_profit: money, cogs: money, operating_expenses: money }),
  ),
  /** The same figures for the period before, which has the same number of days. */
  previous: strictObject({
    net_sales: money,
    net_profit: secret(money),
    total_expenses: money,
    inflows: money,
    outflows: money,
  }),
  attention: strictObject({
    verification_pending: count,
    verification_flagged: count,
    alerts_total: count,
    /** The number of units by alert, most serious first. Alerts without units are left out. */
    alerts: z.partialRecord(AuditAlertKind, count),
    installments_overdue: count,
    installments_late_amount: money,
    installments_due_today: count,
    lending_late: count,
    lending_late_amount: money,
    lending_we_owe_due: count,
    lending_we_owe_amount: money,
  }),
  purchases: strictObject({
    purchases_net: secret(money),
    purchases: count,
    phones_bought: count,
  }),
  expenses: strictObject({ total: money }),
  money: strictObject({
    /**
     * `inflows` and `outflows` leave out money that moved between the shop's own accounts. `transfers` is the sum of that money.
     */
    inflows: money,
    outflows: money,
    transfers: money,
    ...atFourMoments(money),
    accounts: z.array(
      strictObject({
        cash_account_id: z.string(),
        name: z.string(),
        name_ur: z.string().nullable(),
        closing: money,
        as_of: money,
      }),
    ),
    /** The balances at the end of the period. */
    by_kind: z.partialRecord(CashAccountKind, money),
  }),
  stock: strictObject(atFourMoments(strictObject({ count, cost_value: secret(money), asking_value: money }))),
  debt: strictObject({
    receivable: KhataSide,
    payable: KhataSide,
    received_in_period: money,
    paid_in_period: money,
  }),
  /** `first_day`: the day of the shop's first entry. `null`: it has no entries yet. */
  coverage: strictObject({ first_day: date.nullable() }),
})
export type AuditOverview = z.output<typeof AuditOverview>

export const auditOverviewApi = {
  'GET /shop-audit/overview': { query: AuditQuery, answer: AuditOverview },
} as const
