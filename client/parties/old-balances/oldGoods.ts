import type { CatalogueBrand, CatalogueModel } from '../../../contract/catalogue.ts'
import { toPaisa, toRupees } from '../../../contract/money.ts'
import { type DeviceCategory, listTradedCategories } from '../../../contract/stock/values.ts'
import type { TradeLines } from '../../foundation/connection/session.ts'

/** One kind of goods in an old balance: a number of pieces at one rate. */
export interface GoodsLine {
  description: string
  qty: number
  rate: number
}

export type GoodsKind = DeviceCategory | 'accessory' | 'other'

export const goodsKinds = (tradeLines: TradeLines): GoodsKind[] => [
  ...listTradedCategories(tradeLines),
  ...(tradeLines.accessories ? (['accessory'] as const) : []),
  'other',
]
/** Whether the goods can be chosen from the catalogue. The names of accessories and other goods are always typed. */
export const isDeviceCategory = (kind: GoodsKind): kind is DeviceCategory =>
  kind !== 'accessory' && kind !== 'other'

/** The line that is being entered. Its name is chosen from the catalogue or typed. */
export interface GoodsDraft {
  kind?: GoodsKind
  brand?: CatalogueBrand | undefined
  model?: CatalogueModel | undefined
  search: string
  /** `null`: the name is chosen from the catalogue. */
  typedName: string | null
  qty: string
  rate: string
}
export const emptyGoodsDraft: GoodsDraft = { search: '', typedName: null, qty: '', rate: '' }

export function goodsName({ typedName, brand, model }: GoodsDraft): string {
  if (typedName !== null) return typedName.trim()
  if (!brand || !model) return ''
  const startsWithBrand = model.name.toLowerCase().startsWith(brand.name.toLowerCase())
  return startsWithBrand ? model.name : `${brand.name} ${model.name}`
}

export const isDraftStarted = (draft: GoodsDraft) =>
  draft.kind !== undefined && Boolean(goodsName(draft) || draft.qty || draft.rate)

/** Returns the finished line, or `undefined` if something is missing. */
export function parseGoodsLine(draft: GoodsDraft): GoodsLine | undefined {
  const description = goodsName(draft).slice(0, 120)
  const [qty, rate] = [Math.floor(Number(draft.qty)), Number(draft.rate)]
  // An unreadable quantity is `NaN`, so check `!(qty >= 1)`: `qty < 1` would be false for it.
  if (!description || !(qty >= 1) || draft.rate === '' || Number.isNaN(rate)) return undefined
  return { description, qty, rate }
}

export const sumGoodsLines = (lines: GoodsLine[]) =>
  toRupees(lines.reduce((sum, { qty, rate }) => sum + qty * toPaisa(rate), 0))
