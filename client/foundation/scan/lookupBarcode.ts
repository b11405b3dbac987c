import { apiRequest } from '../connection/requests.ts'

/** Finds the record of the active shop that a code belongs to. */
export const lookupBarcode = (code: string, options?: { timeout: number }) =>
  apiRequest('GET', `/api/v1/barcodes/lookup?code=${encodeURIComponent(code)}`, undefined, options)
