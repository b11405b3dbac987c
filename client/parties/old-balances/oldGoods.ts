import type { CatalogueBrand, CatalogueModel } from '../../../contract/catalogue.ts'
import { toPaisa, toRupees } from '../../../contract/money.ts'
import { type DeviceCategory, tradedCategories } from '../../../contract/stock/values.ts'
import type { TradeLines } from '../../foundation/connection/session.ts'

/** Goods of an old dealing: so many pieces at one rate. */
export interface GoodsLine {
  description: string
  qty: number
  rate: number
}

export type GoodsKind = DeviceCategory | 'accessory' | 'other'

export const goodsKinds = (lines: TradeLines): GoodsKind[] => [
  ...tradedCategories(lines),
  ...(lines.accessories ? (['accessory'] as const) : []),
  'other',
]
/** Accessories and the rest are always typed. */
export const isDevice = (kind: GoodsKind): kind is DeviceCategory => kind !== 'accessory' && kind !== 'other'

/** The line being written. Its name is picked from the catalogue, or typed. */
export interface GoodsDraft {
  kind?: GoodsKind
  brand?: CatalogueBrand | undefined
  model?: CatalogueModel | undefined
  search: string
  /** Null while the name is picked. */
  typed: string | null
  qty: string
  rate: string
}
export const emptyGoodsDraft: GoodsDraft = { search: '', typed: null, qty: '', rate: '' }

export function goodsName({ typed, brand, model }: GoodsDraft): string {
  if (typed !== null) return typed.trim()
  if (!brand || !model) return ''
  const namesBrand = model.name.toLowerCase().startsWith(brand.name.toLowerCase())
  return namesBrand ? model.name : `${brand.name} ${model.name}`
}

export const isStarted = (draft: GoodsDraft) =>
  draft.kind !== undefined && Boolean(goodsName(draft) || draft.qty || draft.rate)

/** The line as it stands, once it is complete. */
export function completeLine(draft: GoodsDraft): GoodsLine | undefined {
  const description = goodsName(draft).slice(0, 120)
  const [qty, rate] = [Math.floor(Number(draft.qty)), Number(draft.rate)]
  // What can't be read is no number, and neither above nor below one.
  if (!description || !(qty >= 1) || draft.rate === '' || Number.isNaN(rate)) return undefined
  return { description, qty, rate }
}

export const totalOf = (lines: GoodsLine[]) =>
  toRupees(lines.reduce((sum, { qty, rate }) => sum + qty * toPaisa(rate), 0))
