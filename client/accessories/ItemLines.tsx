import type { ReactNode } from 'react'
import type { ItemRow } from '../../contract/accessories/items.ts'
import { Badge, MoneyAmount } from '../foundation/kit/index.ts'
import { nameOf, type TextValue } from '../foundation/text/translator.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import { availableQty, itemKindLabel } from './record.ts'

/** Shows an item's name with its colour or size. */
export function ItemName({ item }: { item: Pick<ItemRow, 'name' | 'name_ur' | 'variant'> }) {
  const { pick } = useUiLanguage()
  return (
    <>
      {pick(nameOf(item))} {item.variant && <Badge text={{ en: item.variant }} tone="ok" />}
    </>
  )
}

/** Returns the details that distinguish an item from similar ones, to be shown in the `DotSeparated` component of a row. */
export const listItemFacts = (item: ItemRow, pick: (text: TextValue) => string) => [
  pick(itemKindLabel(item.category)),
  item.brand,
  item.color !== item.variant && item.color,
  item.compatible,
]

export const LowStockBadge = ({ item }: { item: ItemRow }) =>
  item.low_stock && <Badge text={availableQty(item) <= 0 ? 'acc.outOfStock' : 'acc.low'} tone="bad" />

interface EndProps {
  figure: ReactNode
  isAlarming?: boolean
  /** `null`: the user may not see the amount. */
  amount: number | null | undefined
}

/** The end of a row: a count, and below it the price of one piece or the value of all. */
export const FigureAndAmount = ({ figure, isAlarming = false, amount }: EndProps) => (
  <span className="flex flex-col items-end">
    <bdi className={`font-bold ${isAlarming ? 'text-payable' : 'text-ink'}`}>{figure}</bdi>
    {amount != null && <MoneyAmount value={amount} tone="muted" size="sm" />}
  </span>
)
