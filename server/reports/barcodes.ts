import type { BarcodeLookup } from '../../contract/reports/barcodes.ts'
import { shopStaff, subject } from '../core/http/requests.ts'

/** What a scanned code belongs to. One that the shop doesn't know is an answer too: it can be added. */
export const barcodes = subject((on) => {
  on.get(
    '/barcodes/lookup',
    { who: shopStaff },
    async (_, __, { code }): Promise<BarcodeLookup> => ({
      kind: 'none',
      code,
      matched: '',
      device: null,
      item: null,
      repair: null,
      sellable: false,
    }),
  )
})
