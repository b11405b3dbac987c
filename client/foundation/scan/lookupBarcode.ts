import type { BarcodeLookup } from '../../../contract/barcodes.ts'
import { apiGet } from '../connection/requests.ts'

/** What a code belongs to in the active shop. */
export const lookupBarcode = (code: string) =>
  apiGet<BarcodeLookup>(`/api/v1/barcodes/lookup?code=${encodeURIComponent(code)}`)
