import { z } from 'zod'
import { date, money, strictObject } from '../answers.ts'
import { day, isPeriodInOrder, optionalText } from '../fields.ts'
import { invoiceGroups } from './values.ts'

/** `open`: a repair that isn't finished. */
const state = z.enum(['paid', 'due', 'open', 'returned', 'void'])

export const InvoiceRow = strictObject({
  id: z.string(),
  kind: z.enum(['sale', 'purchase', 'sale_return', 'purchase_return', 'repair']),
  no: z.string(),
  date,
  party_name: z.string().nullable(),
  items: z.string(),
  /** Only for a return: the number and id of the bill of the returned goods. */
  ref_no: z.string().nullable(),
  ref_id: z.string().nullable(),
  total: money,
  due: money,
  state,
})
export type InvoiceRow = z.output<typeof InvoiceRow>

export const invoicesApi = {
  'GET /invoices': {
    query: z
      .object({
        /** A document number, a name, a phone number or an IMEI. The search ignores the dates. */
        q: optionalText(200),
        date_from: day.optional(),
        date_to: day.optional(),
        kind: z.enum(invoiceGroups).optional(),
        state: state.optional(),
        limit: z.coerce.number().int().min(1).max(500).default(200),
      })
      .refine(isPeriodInOrder, 'period'),
    /** The sums include all matching documents, even if `rows` doesn't contain all of them. */
    answer: strictObject({ rows: z.array(InvoiceRow), to_get: money, to_give: money }),
  },
} as const
