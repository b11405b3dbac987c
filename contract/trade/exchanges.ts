import { z } from 'zod'
import { money, record } from '../answers.ts'
import { DeleteCheck, VoidRequest } from '../corrections.ts'
import { id, rupees } from '../fields.ts'
import { PaymentDetails } from '../ledger/payments.ts'
import { DeviceLine } from '../stock/devices.ts'
import { SaleDeviceLine } from './sales.ts'

const ExchangeRequest = z.object({
  party_id: id,
  /** The old phone. Its `cost` is the trade-in value. */
  trade_in: z.array(DeviceLine).length(1),
  /** The new phone. */
  devices: z.array(SaleDeviceLine.pick({ device_id: true, price: true })).length(1),
  /** Of the difference: what the customer pays now, or what the shop does. The rest goes on his khata. */
  paid: rupees.default(0),
  refund: rupees.default(0),
  /** Absent: cash. */
  payment: PaymentDetails.nullish(),
})

export const SavedExchange = record({
  id: z.string(),
  no: z.string(),
  invoice_id: z.string(),
  invoice_no: z.string(),
  /** Above 0 the customer owes the shop. */
  new_balance: money,
  /** The bill on which this shop once sold the old phone. */
  original_invoice_no: z.string().nullable(),
})
export type SavedExchange = z.output<typeof SavedExchange>

export const exchangesApi = {
  'POST /exchanges': { body: ExchangeRequest, answer: SavedExchange },
  'POST /exchanges/:id/void': { body: VoidRequest },
  'GET /delete-check/exchange/:id': { answer: DeleteCheck },
} as const
