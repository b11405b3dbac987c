import { apiRequest } from '../connection/requests.ts'

/** What a code belongs to in the active shop. */
export const lookupBarcode = (code: string, options?: { timeout: number }) =>
  apiRequest('GET', `/api/v1/barcodes/lookup?code=${encodeURIComponent(code)}`, undefined, options)
