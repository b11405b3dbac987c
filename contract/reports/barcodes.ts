import { z } from 'zod'
import { strictObject } from '../answers.ts'
import { text } from '../fields.ts'

const BarcodeQuestion = z.object({ code: text(500) })

/** The record that a scanned code belongs to. Only the field of its kind is filled in. */
export const BarcodeLookup = strictObject({
  /** `items`: several items have the code, such as the colours of a cover. The user then picks the right one. */
  kind: z.enum(['device', 'item', 'items', 'repair', 'sale', 'none']),
  code: z.string(),
  /** What the code matched, in a few words, for example "IMEI 2". */
  matched: z.string(),
  device: strictObject({
    id: z.string(),
    brand_name: z.string(),
    model_name: z.string(),
    imei1: z.string(),
  }).nullable(),
  item: strictObject({
    id: z.string(),
    name: z.string(),
    name_ur: z.string().nullable(),
    /** The item's colour or size. */
    variant: z.string().nullable(),
    sku: z.string(),
    qty: z.number(),
    price: z.number(),
  }).nullable(),
  repair: strictObject({ id: z.string() }).nullable(),
  /** The bill, if the code is on its receipt. */
  sale: strictObject({ id: z.string(), no: z.string() }).nullable(),
  /** Whether the unit or item can be sold now. */
  sellable: z.boolean(),
  /** The status of a unit that can't be sold. `written_off`: it was lost. */
  status: z.string().optional(),
  /** The name of another branch, if the phone, receipt or repair belongs there. */
  in_branch: z.string().optional(),
})
export type BarcodeLookup = z.output<typeof BarcodeLookup>

export const barcodesApi = {
  'GET /barcodes/lookup': { query: BarcodeQuestion, answer: BarcodeLookup },
} as const
