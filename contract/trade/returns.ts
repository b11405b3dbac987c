import { z } from 'zod'
import { date, money, noSecret, secret, strictObject } from '../answers.ts'
import { ChangePreview, DeleteCheck, VoidRequest } from '../corrections.ts'
import { correctionReason, id, optionalText, rupees, stateToken } from '../fields.ts'
import { AuditQuery, PeriodQuery } from '../reports/periods.ts'
import { deviceStatuses } from '../stock/values.ts'
import { returnReasons } from './values.ts'

const textOrNull = z.string().nullable()
const lineIds = z.array(id).min(1).max(2500)

/**
 * What happens to the money that the customer had paid for the returned goods: he gets it back (`refund`), the shop keeps it
 * (`income`), or it stays on his khata (`credit`).
 */
export const ReturnSettlement = z.enum(['refund', 'income', 'credit'])
export type ReturnSettlement = z.output<typeof ReturnSettlement>

export const ReturnReason = z.enum([...returnReasons.sale, 'not_selling'])
export type ReturnReason = z.output<typeof ReturnReason>

const ItemCondition = z.enum(['ok', 'damaged'])

export const SaleReturnRequest = z.object({
  invoice_id: id,
  line_ids: lineIds,
  /** Only if the bill has no customer: who returned the goods. */
  party_id: id.nullish(),
  settlement: ReturnSettlement,
  /** `settlement` decides the default of `refund_amount` and `kept_amount`. */
  refund_amount: rupees.nullish(),
  kept_amount: rupees.nullish(),
  cash_account_id: id.nullish(),
  reason: optionalText(300),
  reason_code: z.enum(returnReasons.sale).nullish(),
  item_condition: ItemCondition.nullish(),
  /** The deleted return that this one replaces. */
  replaces_id: id.nullish(),
  preview_token: stateToken,
})
export type SaleReturnRequest = z.input<typeof SaleReturnRequest>

export const PurchaseReturnRequest = z.object({
  purchase_id: id,
  line_ids: lineIds,
  /** What the seller pays back now. */
  refund_amount: rupees.default(0),
  /** What the seller deducts: he pays back less than the price of the returned goods. */
  cut_amount: rupees.default(0),
  cash_account_id: id.nullish(),
  reason: optionalText(300),
  reason_code: z.enum(returnReasons.purchase).nullish(),
  preview_token: stateToken,
})
export type PurchaseReturnRequest = z.input<typeof PurchaseReturnRequest>

const Replacement = z.object({ reason: correctionReason, sale: SaleReturnRequest, preview_token: stateToken })

/** Goods that a customer may bring back: a sold unit or, without `device_id`, a whole bill. */
export const SoldGoods = strictObject({
  bill_id: z.string(),
  no: z.string(),
  date,
  device_id: textOrNull,
  title: z.string(),
  imei: textOrNull,
  /** `null`: a walk-in customer. */
  party_name: textOrNull,
  /** Screens show this text, because several parties can have the same name. */
  party_phone_or_city: textOrNull,
  total: money,
})
export type SoldGoods = z.output<typeof SoldGoods>

export const SavedReturn = strictObject({
  id: z.string(),
  no: z.string(),
  refund_amount: money,
  kept_amount: money,
})
export type SavedReturn = z.output<typeof SavedReturn>

/** `sale`: returned by a customer. `purchase`: returned to the seller. */
const ReturnKind = z.enum(['sale', 'purchase'])
export type ReturnKind = z.output<typeof ReturnKind>

/** The amounts of returns to a seller are secret, because they reveal costs. */
const returnAmount = secret(money, ({ kind }) => kind === 'purchase')

export const ReturnRecord = strictObject({
  id: z.string(),
  kind: ReturnKind,
  status: z.enum(['posted', 'voided']),
  no: z.string(),
  date,
  days_after: z.number().nullable(),
  bill_id: z.string(),
  bill_no: z.string(),
  bill_date: date,
  document_id: z.string(),
  /** What would still be owed on the bill without this return. The form that corrects the return uses it. */
  due_without: returnAmount,
  lines: z.array(strictObject({ invoice_line_id: z.string() })),
  party_id: textOrNull,
  party_name: textOrNull,
  party_phone: textOrNull,
  by: z.string(),
  by_id: z.string(),
  reason_code: ReturnReason.nullable(),
  reason: textOrNull,
  in_warranty: z.boolean(),
  item_condition: ItemCondition.nullable(),
  replaces_no: textOrNull,
  /** The sale, if the customer bought another phone instead. */
  another_bill: strictObject({ id: z.string(), no: z.string(), total: money }).nullable(),
  items: z.array(
    strictObject({
      kind: ReturnKind,
      label: z.string(),
      imei: textOrNull,
      device_id: textOrNull,
      price: returnAmount,
      cost: secret(money.nullable()),
      status_now: z.enum(deviceStatuses).nullable(),
      sold_again: strictObject({ price: money, date, profit: secret(money.nullable()) }).nullable(),
    }),
  ),
  amount: returnAmount,
  refund: returnAmount,
  refund_account: textOrNull,
  refund_account_id: textOrNull,
  kept: returnAmount,
  to_khata: returnAmount,
  profit_undone: secret(money),
  /** The effect on profit. */
  net: secret(money),
})
export type ReturnRecord = z.output<typeof ReturnRecord>

function createReturnsSchema(kind: ReturnKind) {
  const amount = secret(money, () => kind === 'purchase')
  const count = z.number()
  return strictObject({
    totals: strictObject({
      count,
      phones: count,
      amount,
      refund: amount,
      /** The part of the price that wasn't given back. */
      kept: amount,
      to_khata: amount,
      profit_undone: secret(money),
      /** The effect of the returns on profit. */
      net: secret(money),
      /** The number of returns in which the customer bought another phone instead. */
      took_another: count,
      /** The number of returned goods that the shop has sold again. */
      sold_again: count,
      in_warranty: count,
      /** The number of deleted returns. No other figure includes them. */
      voided: count,
      phones_sold: count,
      /** The returned phones, in percent of the sold phones. */
      rate_pct: z.number().nullable(),
    }),
    rows: z.array(ReturnRecord),
    by_reason: z.array(strictObject({ key: ReturnReason.nullable(), count, amount })),
    by_user: z.array(strictObject({ key: z.string(), name: z.string(), count, amount })),
  })
}

export const ReturnsReport = strictObject({
  show_cost: noSecret(z.boolean(), 'says only whether the reader may see cost'),
  sale: createReturnsSchema('sale'),
  purchase: createReturnsSchema('purchase'),
})
export type ReturnsReport = z.output<typeof ReturnsReport>

export const returnsApi = {
  'POST /returns/sale': { body: SaleReturnRequest, answer: SavedReturn },
  'POST /returns/sale/preview': { body: SaleReturnRequest, answer: ChangePreview },
  'POST /returns/purchase': { body: PurchaseReturnRequest, answer: SavedReturn },
  'POST /returns/purchase/preview': { body: PurchaseReturnRequest, answer: ChangePreview },
  'GET /returns/report': { query: PeriodQuery, answer: ReturnsReport },
  'GET /shop-audit/returns': { query: AuditQuery, answer: ReturnsReport },
  /**
   * `q`: an IMEI or its end, the buyer's name or phone number, a model, the name or code of an item, a bill number, or the code on
   * a receipt.
   */
  'GET /returns/sold': { query: z.object({ q: optionalText(500) }), answer: z.array(SoldGoods) },
  'GET /returns/:id': { answer: ReturnRecord },
  'PATCH /returns/:id': {
    body: z.object({ reason: optionalText(300).optional(), reason_code: ReturnReason.nullish() }),
    answer: ReturnRecord,
  },
  'POST /returns/:id/replace': { body: Replacement, answer: SavedReturn },
  'POST /returns/:id/replace/preview': { body: Replacement, answer: ChangePreview },
  'GET /returns/:id/void-preview': { answer: ChangePreview },
  'POST /returns/:id/void': {
    query: z.object({ preview_token: z.string().optional() }),
    body: VoidRequest.extend({ preview_token: z.string().optional() }),
  },
  'GET /delete-check/saleReturn/:id': { answer: DeleteCheck },
  'GET /delete-check/purchaseReturn/:id': { answer: DeleteCheck },
} as const
