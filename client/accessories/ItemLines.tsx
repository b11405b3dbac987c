import type { ReactNode } from 'react'
import type { ItemRow } from '../../contract/accessories/items.ts'
import { Badge, Facts, MoneyAmount } from '../foundation/kit/index.ts'
import { nameOf } from '../foundation/text/translator.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import { itemKindLabel } from './record.ts'

/** An item's name with its colour or size. */
export function ItemName({ item }: { item: Pick<ItemRow, 'name' | 'name_ur' | 'variant'> }) {
  const { pick } = useUiLanguage()
  return (
    <>
      {pick(nameOf(item))} {item.variant && <Badge text={{ en: item.variant }} tone="ok" />}
    </>
  )
}

/** What tells an item from those beside it, with what the list has to say before and after it. */
export function ItemFacts({ item, first, last }: { item: ItemRow; first?: ReactNode; last?: ReactNode }) {
  const { pick } = useUiLanguage()
  return (
    <RowFacts>
      {first}
      {pick(itemKindLabel(item.category))}
      {item.brand}
      {item.color !== item.variant && item.color}
      {item.compatible}
      {last}
    </RowFacts>
  )
}

export const LowStockBadge = ({ item }: { item: ItemRow }) =>
  item.low_stock && <Badge text={item.qty <= 0 ? 'acc.outOfStock' : 'acc.low'} tone="bad" />

interface EndProps {
  figure: ReactNode
  alarming?: boolean
  /** Null where this user may not see it. */
  money: number | null | undefined
}

/** The end of a row: a count, and under it what one piece or all of them come to. */
export const FigureOverMoney = ({ figure, alarming = false, money }: EndProps) => (
  <span className="flex flex-col items-end">
    <bdi className={`font-bold ${alarming ? 'text-payable' : 'text-ink'}`}>{figure}</bdi>
    {money != null && <MoneyAmount value={money} tone="muted" size="sm" />}
  </span>
)

/** Facts in a row of a list, in the order of the screen's language whatever script each of them is in. */
export const RowFacts = ({ children }: { children: ReactNode }) => (
  <span dir={useUiLanguage().dir}>
    <Facts>{children}</Facts>
  </span>
)
