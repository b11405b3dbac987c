import { z } from 'zod'
import { date, money, openTo, record, secret } from '../answers.ts'
import { KhataSide } from './audit-overview.ts'
import { AuditQuery } from './periods.ts'

/* The audit's people and their udhaar. */

const count = z.number()
const text = z.string().nullable()

export const AuditPeopleMetric = z.enum([
  'customers_sales',
  'customers_bills',
  'customers_profit',
  'suppliers_purchases',
  'suppliers_devices',
  'suppliers_profit',
  'receivable',
  'payable',
])
export type AuditPeopleMetric = z.output<typeof AuditPeopleMetric>

/** On the books at the period's end, added in it, and with a bill in it. */
const PartyCounts = record({ total: count, new: count, active: count })

export const AuditRankings = openTo(
  record({
    metric: AuditPeopleMetric,
    counts: record({ customer: PartyCounts, supplier: PartyCounts, shop: PartyCounts }),
    /** Of all who have a value, not only of the rows. */
    parties: count,
    total: secret(money.nullable()),
    rows: z.array(
      record({
        party_id: z.string(),
        rank: count,
        name: z.string(),
        name_ur: text,
        phone: text,
        value: secret(money.nullable()),
        share: secret(z.number().nullable()),
        /** The bills behind the value; of `suppliers_profit` the phones. */
        count,
      }),
    ),
  }),
  // What was bought from somebody who sold one phone is that phone's cost.
  ({ metric }) => metric !== 'suppliers_purchases' && !metric.endsWith('_profit'),
)
export type AuditRankings = z.output<typeof AuditRankings>

const Bands = z.array(record({ band: z.string(), amount: money, parties: count }))

const Debtors = z.array(
  record({
    party_id: z.string(),
    name: z.string(),
    name_ur: text,
    amount: money,
    overdue_days: count,
    /** The first promise among his unpaid bills. */
    due_date: date.nullable(),
    /** Of his oldest unpaid bill. */
    age_days: count.nullable(),
    last_payment: date.nullable(),
  }),
)

/** The two balances and what moved them are the period's. All else tells how the khatas stand today. */
export const AuditUdhaar = record({
  receivable: KhataSide,
  payable: secret(KhataSide),
  receivable_overdue: money,
  /** Inside the balances, never on top of them. */
  lending: record({ receivable: money, payable: secret(money) }),
  movement: record({
    udhaar_given: money,
    received: money,
    sale_returns: money,
    udhaar_taken: secret(money),
    paid: secret(money),
    purchase_returns: secret(money),
    lent: money,
    borrowed: money,
    repairs: money,
    other: money,
    /** What was deleted or corrected on another day than it was written. Costs of goods may be in it. */
    undone: secret(money),
  }),
  receivable_overdue_bands: Bands,
  payable_overdue_bands: secret(Bands),
  receivable_bands: Bands,
  payable_bands: secret(Bands),
  receivable_rows: Debtors,
  payable_rows: secret(Debtors),
  /** The oldest bill first, and phones alike on one bill as one row. Those of purchases only for who may see cost. */
  phones: z.array(
    record({
      /** With the count of several, which have no page and no number of their own. */
      label: z.string(),
      device_id: text,
      imei1: text,
      bill_id: z.string(),
      party_name: z.string(),
      no: z.string(),
      date,
      age_days: count,
      overdue_days: count,
      due_date: date.nullable(),
      /** Of the whole bill. */
      doc_remaining: money,
      side: z.enum(['receivable', 'payable']),
    }),
  ),
  installments: record({
    open: count,
    remaining: money,
    late_plans: count,
    late_amount: money,
    rows: z.array(
      record({
        id: z.string(),
        party_name: z.string(),
        invoice_no: z.string(),
        item: z.string(),
        next_due: date.nullable(),
        overdue_count: count,
        days_late: count,
        remaining: money,
      }),
    ),
  }),
})
export type AuditUdhaar = z.output<typeof AuditUdhaar>
export type UdhaarMovement = keyof AuditUdhaar['movement']

export const auditPeopleApi = {
  'GET /shop-audit/rankings': {
    query: AuditQuery.extend({
      metric: AuditPeopleMetric.default('customers_sales'),
      limit: z.coerce.number().int().min(1).max(100).default(20),
    }),
    answer: AuditRankings,
  },
  'GET /shop-audit/udhaar': { query: AuditQuery, answer: AuditUdhaar },
} as const
