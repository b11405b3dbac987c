/* What an item can be, for screens and server alike. No schemas here: screens load this file. */

/** Offered as chips before the server has said which kinds the shop has. */
export const defaultItemKinds = [
  'watch',
  'charger',
  'cable',
  'cover',
  'glass',
  'earphones',
  'speaker',
  'power_bank',
] as const
/** Known to every shop, and never a chip. */
export const hiddenItemKinds = ['sim_tray', 'part'] as const
export const builtInItemKinds = [
  ...defaultItemKinds,
  'battery',
  'memory',
  'smart_band',
  'car_charger',
  'holder',
  'other',
  ...hiddenItemKinds,
] as const

export const itemGrades = ['unspecified', 'original', 'oem', 'a_grade', 'copy', 'used'] as const

/** What goods are bought by, in the order in which they are offered. */
export const packUnits = ['piece', 'dozen', 'box', 'carton'] as const
export type PackUnit = (typeof packUnits)[number]

/** What the variants of one product differ by. */
export const variantWays = ['color', 'size', 'other'] as const
export type VariantWay = (typeof variantWays)[number]

/** Of these kinds a counted piece may become a unit with a history of its own. */
export const isUnitKind = (kind: string): kind is 'watch' | 'tablet' => kind === 'watch' || kind === 'tablet'

export const bulkPriceFields = ['price', 'wholesale_price', 'min_price'] as const
