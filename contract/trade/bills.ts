import { z } from 'zod'
import { date, file, money, strictObject } from '../answers.ts'
import { PeriodExportQuery, PrintQuery } from '../documents.ts'
import { correctionReason, id } from '../fields.ts'
import { CurrencySettings } from '../users/users.ts'

export const PublicShop = strictObject({
  name: z.string(),
  name_ur: z.string().nullable(),
  city: z.string().nullable(),
  phone: z.string().nullable(),
  locale: z.string(),
})

/** The page for everybody who scans the bill's QR code. It contains nothing about the customer, and only the end of each IMEI. */
export const PublicBill = strictObject({
  shop: PublicShop,
  currency: CurrencySettings,
  no: z.string(),
  /** The bill's earlier numbers, if it was edited. The customer's paper may show one of them. */
  corrects: z.array(z.string()),
  date,
  state: z.enum(['paid', 'partial', 'unpaid', 'void', 'returned']),
  lines: z.array(
    strictObject({
      label: z.string(),
      qty: z.number(),
      unit_price: money,
      line_total: money,
      imei_last4: z.string().nullable(),
      warranty_days: z.number().nullable(),
    }),
  ),
  subtotal: money,
  discount: money,
  tax: money,
  total: money,
  returned: money,
  paid: money,
  /** Free money on the customer's khata, which pays a part of the bill. `due` is the rest, which he still has to pay. */
  held: money,
  due: money,
  fbr_invoice_no: z.string().nullable(),
})
export type PublicBill = z.output<typeof PublicBill>

export const billsApi = {
  'GET /sales/:id/receipt': { query: PrintQuery, answer: file },
  'GET /exports/sales': { query: PeriodExportQuery, answer: file },
  'POST /sales/:id/customer': { body: z.object({ party_id: id, reason: correctionReason }) },
  'GET /public/bill/:token': { answer: PublicBill },
} as const
