/* The fixed values of items. Don't import schemas here, so that screens don't have to load the schema library. */

/** Screens offer these kinds until the server has returned the shop's own kinds. */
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
/** Every shop has these kinds, but no list of items offers them as a filter. */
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

/** The units in which items can be bought, in the order in which screens offer them. */
export const packUnits = ['piece', 'dozen', 'box', 'carton'] as const
export type PackUnit = (typeof packUnits)[number]

/** What the variants of a product differ in. */
export const variantAttributes = ['color', 'size', 'other'] as const
export type VariantAttribute = (typeof variantAttributes)[number]

/** A piece of these kinds can be turned into a unit, which has a history of its own. */
export const canBecomeUnit = (kind: string): kind is 'watch' | 'tablet' =>
  kind === 'watch' || kind === 'tablet'

export const bulkPriceFields = ['price', 'wholesale_price', 'min_price'] as const
