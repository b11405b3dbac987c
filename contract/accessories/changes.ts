import { z } from 'zod'
import { date, money, secret, strictObject, timestamp } from '../answers.ts'
import { correctionReason, maxPieces, maxRupees, optionalText, reason, rupees } from '../fields.ts'
import { AccessoryItem, ItemChanges } from './items.ts'
import { bulkPriceFields, packUnits } from './values.ts'

/* Requests that change an item's details, count or prices, and the item's history. */

const textOrNull = z.string().nullable()

export const ItemBatch = strictObject({
  id: z.string(),
  source: z.string(),
  party_name: textOrNull,
  batch_ref: textOrNull,
  date,
  pack_unit: z.enum(packUnits).nullable(),
  pack_qty: z.number().nullable(),
  qty_in: z.number(),
  qty_left: z.number(),
  unit_cost: secret(money),
})
export type ItemBatch = z.output<typeof ItemBatch>

const changedPrice = secret(money.nullable(), ({ field }) => field === 'avg_cost' || field === 'min_price')
const PriceChange = strictObject({
  kind: z.literal('price'),
  at: timestamp,
  field: z.string(),
  old: changedPrice,
  new: changedPrice,
})

/** All users may see the amount of a sale. The amounts of all other documents are secret, because they reveal costs. */
const documentAmount = secret(money.nullable(), ({ document_type }) => document_type !== 'invoice')
const ItemMovement = strictObject({
  kind: z.literal('move'),
  at: timestamp,
  /** `null`: an adjustment that the user can't undo here, for example a transfer to a branch. */
  id: textOrNull,
  reason: z.enum(['purchase', 'sale', 'return', 'adjust', 'void', 'repair']),
  qty_delta: z.number(),
  qty_after: z.number(),
  unit_cost: secret(money.nullable()),
  party_name: textOrNull,
  doc_no: textOrNull,
  /** `adjust_undo`: the movement undoes another one, whose id is `document_id`. */
  document_type: textOrNull,
  document_id: textOrNull,
  amount: documentAmount,
  remaining: documentAmount,
})

export const ItemTimelineEntry = z.discriminatedUnion('kind', [PriceChange, ItemMovement])
export type ItemTimelineEntry = z.output<typeof ItemTimelineEntry>

const AdjustRequest = z.object({
  qty_delta: z.number().int().min(-maxPieces).max(maxPieces),
  /** The cost of one added piece. Default: the average cost. */
  unit_cost: rupees.nullish(),
  note: correctionReason,
})

/** Changes the prices of many items: first by `pct` percent, then by `amount` rupees. Negative values lower them. */
const BulkPriceRequest = z.object({
  field: z.enum(bulkPriceFields),
  pct: z.number().min(-100).max(1000).nullish(),
  amount: z.number().min(-maxRupees).max(maxRupees).nullish(),
  category: optionalText(20),
})

export const itemChangesApi = {
  'PATCH /accessories/:id': { body: ItemChanges, answer: AccessoryItem },
  'DELETE /accessories/:id': {},
  'POST /accessories/:id/adjust': { body: AdjustRequest, answer: AccessoryItem },
  'POST /accessories/:id/movements/:movement_id/undo': { body: z.object({ reason }), answer: AccessoryItem },
  'POST /accessories/bulk-price': { body: BulkPriceRequest, answer: strictObject({ updated: z.number() }) },
  'GET /accessories/:id/batches': { answer: z.array(ItemBatch) },
  'GET /accessories/:id/timeline': { answer: z.array(ItemTimelineEntry) },
} as const
