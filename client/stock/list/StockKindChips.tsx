import { useNavigate } from 'react-router'
import type { DeviceCategory } from '../../../contract/stock/values.ts'
import { useStockStatusQuery } from '../../foundation/connection/reads.ts'
import { type TradeLines, useTradeLines } from '../../foundation/connection/session.ts'
import { Tabs } from '../../foundation/kit/index.ts'

/** The category of the listed units. Empty: all categories. */
export type CategoryFilter = DeviceCategory | ''
type StockKind = CategoryFilter | 'items' | 'part' | 'other'

const stockKinds: { kind: StockKind; tradeLine: keyof TradeLines; path?: string }[] = [
  { kind: '', tradeLine: 'devices' },
  { kind: 'phone', tradeLine: 'mobiles' },
  { kind: 'tablet', tradeLine: 'mobiles' },
  { kind: 'watch', tradeLine: 'mobiles' },
  { kind: 'laptop', tradeLine: 'laptops' },
  { kind: 'items', tradeLine: 'accessories', path: '/accessories' },
  { kind: 'part', tradeLine: 'accessories', path: '/accessories?category=part' },
  { kind: 'other', tradeLine: 'accessories', path: '/accessories?category=other' },
]

interface Props {
  value: StockKind
  /** Called only for units. The chips for accessories, parts and other goods open another screen. */
  onChange: (kind: CategoryFilter) => void
}

export function StockKindChips({ value, onChange }: Props) {
  const navigate = useNavigate()
  const tradeLines = useTradeLines()
  const { data } = useStockStatusQuery()
  const counts: Partial<Record<StockKind, number>> = data
    ? { '': data.units.on_hand, ...data.by_kind, items: data.items.on_hand }
    : {}
  const chooseKind = (chosenKind: StockKind) => {
    const path = stockKinds.find(({ kind }) => kind === chosenKind)?.path
    if (path) navigate(path)
    else onChange(chosenKind as CategoryFilter)
  }
  return (
    <Tabs
      help="stock.kinds"
      value={value}
      onChange={chooseKind}
      options={stockKinds
        // If the shop no longer trades a kind of goods, show its chip until the last piece is sold.
        .filter(({ kind, tradeLine }) => tradeLines[tradeLine] || counts[kind])
        .map(({ kind }) => ({
          value: kind,
          text: `stock.kind.${kind || 'all'}` as const,
          ...(kind in counts && { count: counts[kind]! }),
        }))}
    />
  )
}
