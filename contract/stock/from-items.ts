import { z } from 'zod'
import { date, strictObject } from '../answers.ts'
import { rupees } from '../fields.ts'
import { Device, OpeningStockRequest } from './devices.ts'
import { boxItemKinds } from './values.ts'

/** A box item that was not handed over yet. */
export const PendingBoxItem = strictObject({
  item_id: z.string(),
  kind: z.enum(boxItemKinds),
  device_label: z.string(),
  /** Who owes the box item. `vendor`: the seller owes it to the shop. `shop`: the shop owes it to the buyer. */
  pending_from: z.enum(['vendor', 'shop']),
  party_name: z.string().nullable(),
  party_phone: z.string().nullable(),
  promised_to_customer_at: date.nullable(),
  expected_at: date.nullable(),
  overdue: z.boolean(),
})
export type PendingBoxItem = z.output<typeof PendingBoxItem>

export const fromItemsApi = {
  'GET /accessories/pending': { answer: z.array(PendingBoxItem) },
  /**
   * Records that an owed box item, such as a charger, was handed over: by the seller to the shop (`vendor`), or by the shop to
   * the buyer (`shop`). Default: the one who owes it now.
   */
  'POST /accessories/pending/:id/deliver': {
    body: z.object({ pending_from: z.enum(['vendor', 'shop']).optional() }),
  },
  /** Turns one piece of an item into a unit. Default cost: the cost of the piece. */
  'POST /devices/from-item/:id': {
    body: z.object({ identity: OpeningStockRequest, cost: rupees.nullish() }),
    answer: Device,
  },
} as const
