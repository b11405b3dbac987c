import { z } from 'zod'
import { record } from '../answers.ts'
import { text } from '../fields.ts'

const BarcodeQuestion = z.object({ code: text(500) })

/** What a scanned code belongs to. Only the record of its kind is filled. */
export const BarcodeLookup = record({
  kind: z.enum(['device', 'item', 'repair', 'sale', 'none']),
  code: z.string(),
  /** Short words for what the code matched, such as "IMEI 2". */
  matched: z.string(),
  device: record({
    id: z.string(),
    brand_name: z.string(),
    model_name: z.string(),
    imei1: z.string(),
  }).nullable(),
  item: record({
    id: z.string(),
    name: z.string(),
    name_ur: z.string().nullable(),
    /** Its colour or size. */
    variant: z.string().nullable(),
    sku: z.string(),
    qty: z.number(),
    price: z.number(),
  }).nullable(),
  repair: record({ id: z.string() }).nullable(),
  /** The bill whose receipt it stands on. */
  sale: record({ id: z.string(), no: z.string() }).nullable(),
  /** Whether the device or item may be sold now. */
  sellable: z.boolean(),
  /** The device's status when it may not; `written_off` when it was missing. */
  status: z.string().optional(),
  /** Nothing of this shop: the other branch that has or has sold the phone, or whose receipt or repair slip it is. */
  in_branch: z.string().optional(),
})
export type BarcodeLookup = z.output<typeof BarcodeLookup>

export const barcodesApi = {
  'GET /barcodes/lookup': { query: BarcodeQuestion, answer: BarcodeLookup },
} as const
