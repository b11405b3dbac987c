import { type BarcodeLookup, BarcodeQuestion } from '../../contract/barcodes.ts'
import type { Transaction } from '../core/database.ts'
import { everyone, subject } from '../core/requests.ts'

type Match = Partial<BarcodeLookup> & Pick<BarcodeLookup, 'kind' | 'matched'>

/** Looks for a code among the shop's records of one subject. */
export type FindByCode = (tx: Transaction, shop: string, code: string) => Promise<Match | undefined>

/** What a scanned code belongs to. The finders are asked one after another; the first match counts. */
export const barcodes = (finders: FindByCode[]) =>
  subject((on) => {
    on.get(
      '/barcodes/lookup',
      { who: everyone, query: BarcodeQuestion },
      async (tx, asker, { code }): Promise<BarcodeLookup> => {
        const unknown: BarcodeLookup = {
          kind: 'none',
          code,
          matched: '',
          device: null,
          item: null,
          repair: null,
          sellable: false,
        }
        for (const find of finders) {
          const found = await find(tx, asker.shop, code)
          if (found) return { ...unknown, ...found }
        }
        return unknown
      },
    )
  })
