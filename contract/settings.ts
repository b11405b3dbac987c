import type { CurrencySettings } from './people.ts'

/** One shop's settings record. The defaults are what a new shop answers with. */
export interface ShopSettings {
  currency: CurrencySettings
}

export const defaultSettings: ShopSettings = {
  currency: { symbol: 'Rs.', position: 'before', decimals: 0 },
}
