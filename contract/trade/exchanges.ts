import { z } from 'zod'
import { money, strictObject } from '../answers.ts'
import { DeleteCheck, VoidRequest } from '../corrections.ts'
import { id, rupees } from '../fields.ts'
import { PaymentDetails } from '../money/payments.ts'
import { DeviceLine } from '../stock/devices.ts'
import { SaleDeviceLine } from './sales.ts'

const ExchangeRequest = z.object({
  party_id: id,
  /** The old phone. Its `cost` is the trade-in value. */
  trade_in: z.array(DeviceLine).length(1),
  /** The new phone. */
  devices: z.array(SaleDeviceLine.pick({ device_id: true, price: true })).length(1),
  /** The price difference can be paid now: `paid` by the customer, or `refund` by the shop. The rest goes to his khata. */
  paid: rupees.default(0),
  refund: rupees.default(0),
  /** As in `SaleRequest`: the part of the price difference that the customer's money on his khata pays. */
  from_khata: rupees.nullish(),
  /** Default: cash. */
  payment: PaymentDetails.nullish(),
})

export const SavedExchange = strictObject({
  id: z.string(),
  no: z.string(),
  invoice_id: z.string(),
  invoice_no: z.string(),
  /** Positive: the customer owes the shop. */
  new_balance: money,
  /** The bill with which this shop once sold the old phone. */
  original_invoice_no: z.string().nullable(),
})
export type SavedExchange = z.output<typeof SavedExchange>

export const exchangesApi = {
  'POST /exchanges': { body: ExchangeRequest, answer: SavedExchange },
  'POST /exchanges/:id/void': { body: VoidRequest },
  'GET /delete-check/exchange/:id': { answer: DeleteCheck },
} as const
