import { z } from 'zod'
import { money, strictObject } from '../answers.ts'
import { correctionReason, day, id, reason, rupees, stateToken, text } from '../fields.ts'
import { PaymentDetails } from '../money/payments.ts'
import { Purchase, PurchaseRequest } from './purchases.ts'

const clearableText = (maxLength: number) => text(maxLength, 0).nullish()

/** The whole corrected bill. Missing notes and dates keep their values, and `null` removes them. */
export const PurchaseReplacement = PurchaseRequest.extend({
  reason,
  bill_token: stateToken,
  reference: clearableText(120),
  supplier_invoice_no: clearableText(40),
  extra_costs_note: clearableText(120),
})
export type PurchaseReplacement = z.input<typeof PurchaseReplacement>

export const PurchasePaidInfo = strictObject({
  paid_at_purchase: money,
  /** The highest amount to which `paid_at_purchase` can be corrected. The purchase is then fully paid. */
  max_at_purchase: money,
  paid_later: money,
})
export type PurchasePaidInfo = z.output<typeof PurchasePaidInfo>

const PaidCorrection = z.object({
  paid_now: rupees,
  /** How the additional amount was paid. Default: cash. */
  payment: PaymentDetails.nullish(),
  due_date: day.nullish(),
  reason: correctionReason,
})

export const purchaseCorrectionsApi = {
  'POST /purchases/:id/replace': { body: PurchaseReplacement, answer: Purchase },
  'POST /purchases/:id/party': { body: z.object({ party_id: id, reason: correctionReason }) },
  'GET /purchases/:id/paid': { answer: PurchasePaidInfo },
  'POST /purchases/:id/paid': { body: PaidCorrection },
  /** Corrects the price of one unit. `mode`: the difference was `paid` with the bill, or is owed on the `khata`. */
  'POST /purchases/cost': {
    body: z.object({
      device_id: id,
      cost: rupees,
      mode: z.enum(['paid', 'khata']),
      reason: correctionReason,
    }),
  },
} as const
