import { z } from 'zod'
import { money, strictObject } from '../answers.ts'
import { optionalText, pieces, text } from '../fields.ts'
import { AccessoryItem, NewItemRequest } from './items.ts'
import { variantAttributes } from './values.ts'

const textOrNull = z.string().nullable()

export const ItemVariant = strictObject({
  id: z.string(),
  variant: textOrNull,
  sku: z.string(),
  /** The pieces on the shelf, without those in repaired phones. */
  qty: z.number(),
  price: money,
})
export type ItemVariant = z.output<typeof ItemVariant>

export const VariantsRequest = z.object({
  variant_by: z.enum(variantAttributes),
  variants: z
    .array(z.object({ label: text(60), opening_qty: pieces.default(0) }))
    .min(1)
    .max(100),
})

/** A product of the built-in library. Picking one fills in the item form. */
export const LibraryItem = strictObject({
  name: z.string(),
  kind: z.string(),
  brand: textOrNull,
  variant_by: z.enum(variantAttributes),
  variants: z.array(z.string()),
  details: z.partialRecord(z.enum(['connector', 'wattage', 'capacity', 'size', 'compatible']), z.string()),
  /** The shop already has an item of this name. */
  have: z.boolean(),
})
export type LibraryItem = z.output<typeof LibraryItem>

export const SimilarItem = strictObject({
  id: z.string(),
  name: z.string(),
  brand: textOrNull,
  color: textOrNull,
  sku: z.string(),
  qty: z.number(),
})
export type SimilarItem = z.output<typeof SimilarItem>

export const variantsApi = {
  'GET /accessories/library': {
    query: z.object({ q: text(200, 2), limit: z.coerce.number().int().min(1).max(50).default(12) }),
    answer: z.array(LibraryItem),
  },
  'GET /accessories/similar': {
    query: z.object({ name: text(150, 3), brand: optionalText(80), color: optionalText(40) }),
    answer: z.array(SimilarItem),
  },
  'GET /accessories/:id/variants': { answer: z.array(ItemVariant) },
  'POST /accessories/:id/variants': { body: VariantsRequest, answer: z.array(AccessoryItem) },
  'POST /accessories/with-variants': {
    body: NewItemRequest.safeExtend(VariantsRequest.shape),
    answer: z.array(AccessoryItem),
  },
} as const
