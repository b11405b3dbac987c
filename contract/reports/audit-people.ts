import { z } from 'zod'
import { date, money, revealSecretsIf, secret, strictObject } from '../answers.ts'
import { KhataSide } from './audit-overview.ts'
import { AuditQuery } from './periods.ts'

const count = z.number()
const textOrNull = z.string().nullable()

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

/** `total`: parties at the end of the period. `new`: added in it. `active`: with a bill in it. */
const PartyCounts = strictObject({ total: count, new: count, active: count })

export const AuditRankings = revealSecretsIf(
  strictObject({
    metric: AuditPeopleMetric,
    counts: strictObject({ customer: PartyCounts, supplier: PartyCounts, shop: PartyCounts }),
    /** The number and total of all parties in the ranking, not only of the listed rows. */
    parties: count,
    total: secret(money.nullable()),
    rows: z.array(
      strictObject({
        party_id: z.string(),
        rank: count,
        name: z.string(),
        name_ur: textOrNull,
        phone: textOrNull,
        value: secret(money.nullable()),
        share: secret(z.number().nullable()),
        /** The number of bills, or for `suppliers_profit` the number of phones. */
        count,
      }),
    ),
  }),
  // Purchase totals are secret: if the shop bought a single phone from a party, the total is the cost of that phone.
  ({ metric }) => metric !== 'suppliers_purchases' && !metric.endsWith('_profit'),
)
export type AuditRankings = z.output<typeof AuditRankings>

const Bands = z.array(strictObject({ band: z.string(), amount: money, parties: count }))

const Debtors = z.array(
  strictObject({
    party_id: z.string(),
    name: z.string(),
    name_ur: textOrNull,
    amount: money,
    overdue_days: count,
    /** The earliest due date of the party's unpaid bills. */
    due_date: date.nullable(),
    /** The age of the oldest unpaid bill. */
    age_days: count.nullable(),
    last_payment: date.nullable(),
  }),
)

/** `receivable`, `payable` and `movement` belong to the period. Everything else shows the khatas as they are today. */
export const AuditUdhaar = strictObject({
  receivable: KhataSide,
  payable: secret(KhataSide),
  receivable_overdue: money,
  /** The part of the balances that is len-den. */
  lending: strictObject({ receivable: money, payable: secret(money) }),
  movement: strictObject({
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
  }),
  receivable_overdue_bands: Bands,
  payable_overdue_bands: secret(Bands),
  receivable_bands: Bands,
  payable_bands: secret(Bands),
  receivable_rows: Debtors,
  payable_rows: secret(Debtors),
  /**
   * The phones on unpaid bills, the oldest bill first. Phones that the shop bought are listed only for users who may see costs.
   */
  phones: z.array(
    strictObject({
      label: z.string(),
      device_id: z.string(),
      imei1: z.string(),
      party_name: z.string(),
      no: z.string(),
      date,
      age_days: count,
      overdue_days: count,
      due_date: date.nullable(),
      /** What is still owed on the whole bill. */
      doc_remaining: money,
      side: z.enum(['receivable', 'payable']),
    }),
  ),
  installments: strictObject({
    open: count,
    remaining: money,
    late_plans: count,
    late_amount: money,
    rows: z.array(
      strictObject({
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
