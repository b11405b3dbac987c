import { apiGet } from '../connection/requests.ts'

/** What a code belongs to in the active shop. */
export const lookupBarcode = (code: string) =>
  apiGet(`/api/v1/barcodes/lookup?code=${encodeURIComponent(code)}`)
