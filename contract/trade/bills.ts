import { z } from 'zod'
import { date, file, money, record } from '../answers.ts'
import { PeriodExportQuery, PrintQuery } from '../documents.ts'
import { fixReason, id } from '../fields.ts'
import { CurrencySettings } from '../users/users.ts'

export const PublicShop = record({
  name: z.string(),
  name_ur: z.string().nullable(),
  city: z.string().nullable(),
  phone: z.string().nullable(),
  locale: z.string(),
})

const parts = z.array(
  record({ name: record({ en: z.string(), roman: z.string(), ur: z.string() }), amount: money }),
)

/** What anybody may see who holds the bill's QR code: nothing of the customer, and of an IMEI only its end. */
export const PublicBill = record({
  shop: PublicShop,
  currency: CurrencySettings,
  no: z.string(),
  /** The numbers that it had before it was corrected: one of them may be on his paper. */
  corrects: z.array(z.string()),
  date,
  state: z.enum(['paid', 'partial', 'unpaid', 'void', 'returned']),
  lines: z.array(
    record({
      label: z.string(),
      qty: z.number(),
      unit_price: money,
      line_total: money,
      imei_last4: z.string().nullable(),
      warranty_days: z.number().nullable(),
      warranty_until: date.nullable(),
      warranty_terms: z.string().nullable(),
      returned: z.boolean(),
    }),
  ),
  subtotal: money,
  discount: money,
  tax: money,
  total: money,
  returned: money,
  /** Where the money for what came back is. */
  refund: parts,
  paid: money,
  /** How it came, where that was not all with the bill. */
  paid_in: parts,
  /** Money of his that the shop holds for the rest: of it only `due` is left to pay. */
  held: money,
  due: money,
  due_date: date.nullable(),
  installments: z.array(record({ due_date: date, amount: money, paid: money, left: money })),
  fbr_invoice_no: z.string().nullable(),
})
export type PublicBill = z.output<typeof PublicBill>

/** A sale once it is saved: on paper, in a list, in the customer's hand, under another name. */
export const billsApi = {
  'GET /sales/:id/receipt': { query: PrintQuery, answer: file },
  'GET /exports/sales': { query: PeriodExportQuery, answer: file },
  'POST /sales/:id/customer': { body: z.object({ party_id: id, reason: fixReason }) },
  'GET /public/bill/:token': { answer: PublicBill },
} as const
