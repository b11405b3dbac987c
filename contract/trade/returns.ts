import { z } from 'zod'
import { money, record } from '../answers.ts'
import { id, optionalText, rupees } from '../fields.ts'

/** What becomes of the money that was paid: it is handed back, kept by the shop, or stays on the khata. */
export const ReturnSettlement = z.enum(['refund', 'income', 'credit'])
export type ReturnSettlement = z.output<typeof ReturnSettlement>

export const SaleReturnRequest = z.object({
  invoice_id: id,
  line_ids: z.array(id).min(1).max(1000),
  /** Of a walk-in bill: who brought the goods. */
  party_id: id.nullish(),
  settlement: ReturnSettlement,
  /** Without the two amounts the settlement decides. */
  refund_amount: rupees.nullish(),
  kept_amount: rupees.nullish(),
  cash_account_id: id.nullish(),
  reason: optionalText(300),
  reason_code: z.enum(['changed_mind', 'fault', 'not_as_told', 'price', 'another_phone', 'other']).nullish(),
  item_condition: z.enum(['ok', 'damaged']).nullish(),
  /** The undone return that it corrects. */
  replaces_id: id.nullish(),
  preview_token: z.string().nullish(),
})
export type SaleReturnRequest = z.input<typeof SaleReturnRequest>

export const returnsApi = {
  'POST /returns/sale': {
    body: SaleReturnRequest,
    answer: record({ no: z.string(), refund_amount: money, kept_amount: money }),
  },
} as const
