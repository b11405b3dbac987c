import { useNavigate } from 'react-router'
import type { DeviceCategory } from '../../../contract/stock/values.ts'
import { useStockStatusQuery } from '../../foundation/connection/reads.ts'
import { type TradeLines, useTradeLines } from '../../foundation/connection/session.ts'
import { Tabs } from '../../foundation/kit/index.ts'

/** The category of the listed units. Empty: all categories. */
export type DeviceKind = DeviceCategory | ''
export type StockKind = DeviceKind | 'items' | 'part' | 'other'

const stockKinds: { kind: StockKind; line: keyof TradeLines; path?: string }[] = [
  { kind: '', line: 'devices' },
  { kind: 'phone', line: 'mobiles' },
  { kind: 'tablet', line: 'mobiles' },
  { kind: 'watch', line: 'mobiles' },
  { kind: 'laptop', line: 'laptops' },
  { kind: 'items', line: 'accessories', path: '/accessories' },
  { kind: 'part', line: 'accessories', path: '/accessories?category=part' },
  { kind: 'other', line: 'accessories', path: '/accessories?category=other' },
]

interface Props {
  value: StockKind
  /** Called only for units. The chips for accessories, parts and other goods open another screen. */
  onChange: (kind: DeviceKind) => void
}

export function StockKindChips({ value, onChange }: Props) {
  const navigate = useNavigate()
  const lines = useTradeLines()
  const { data } = useStockStatusQuery()
  const counts: Partial<Record<StockKind, number>> = data
    ? { '': data.units.on_hand, ...data.by_kind, items: data.items.on_hand }
    : {}
  const choose = (chosen: StockKind) => {
    const path = stockKinds.find(({ kind }) => kind === chosen)?.path
    if (path) navigate(path)
    else onChange(chosen as DeviceKind)
  }
  return (
    <Tabs
      help="stock.kinds"
      value={value}
      onChange={choose}
      options={stockKinds
        // If the shop no longer trades a kind of goods, show its chip until the last piece is sold.
        .filter(({ kind, line }) => lines[line] || counts[kind])
        .map(({ kind }) => ({
          value: kind,
          text: `stock.kind.${kind || 'all'}` as const,
          ...(kind in counts && { count: counts[kind]! }),
        }))}
    />
  )
}
