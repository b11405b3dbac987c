import { z } from 'zod'
import { date, record } from '../answers.ts'
import { rupees } from '../fields.ts'
import { Device, OpeningStockRequest } from './devices.ts'
import { accessoryKinds } from './values.ts'

/* Where units meet the accessory screens. */

/** A thing of a unit's box that has not changed hands yet. */
export const PendingBoxItem = record({
  item_id: z.string(),
  kind: z.enum(accessoryKinds),
  device_label: z.string(),
  /** The seller owes it to the shop, or the shop to the buyer. */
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
  /** Where both owe it and neither is named, it is the seller who has delivered. */
  'POST /accessories/pending/:id/deliver': {
    body: z.object({ pending_from: z.enum(['vendor', 'shop']).optional() }),
  },
  /** One counted watch or tablet becomes a unit. Without `cost` it costs what the piece was worth. */
  'POST /devices/from-item/:id': {
    body: z.object({ identity: OpeningStockRequest, cost: rupees.nullish() }),
    answer: Device,
  },
} as const
