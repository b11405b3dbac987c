import { z } from 'zod'
import { text } from './fields.ts'

export const BarcodeQuestion = z.object({ code: text(500) })

/** What a scanned code belongs to. Only the record of its kind is filled. */
export interface BarcodeLookup {
  kind: 'device' | 'item' | 'repair' | 'none'
  code: string
  /** Short words for what the code matched, such as "IMEI 2". */
  matched: string
  device: { id: string; brand_name: string; model_name: string; imei1: string } | null
  item: {
    id: string
    name: string
    name_ur: string | null
    sku: string
    qty: number
    price: number
  } | null
  repair: { id: string } | null
  /** Whether the device or item may be sold now. */
  sellable: boolean
  /** The device's status when it may not. */
  status?: string
}
