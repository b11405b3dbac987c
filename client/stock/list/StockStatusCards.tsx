/*
 * Shows the figures of the stock: a row of cards that count units by status and filter the list,
 * and a single card that leads to the accessories. Both take their numbers from the stock status
 * query and show nothing until it has data. The row doesn't remember which card is active: a tap
 * reports the new mode to the caller, which passes it back as `selectedCard`. The cards for low
 * and sold-out accessories navigate instead, and the card for the stock's value takes no taps.
 */
import { Headphones } from 'lucide-react'
import { useNavigate } from 'react-router'
import { useHasGoods, useStockStatusQuery } from '../../foundation/connection/reads.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { formatNumber, formatWhole } from '../../foundation/format/index.ts'
import { CardList, Figure, HelpButton, ListRow, Text, tints } from '../../foundation/kit/index.ts'
import { fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { TextKey } from '../../texts/index.ts'
import type { StockMode } from './filters.ts'
import type { CategoryFilter } from './StockKindChips.tsx'

interface Props {
  kind: CategoryFilter
  /**
   * Empty: no card is active.
   */
  selectedCard: StockMode | ''
  onSelectCard: (selectedCard: StockMode | '') => void
}

/** Shows how many units have each status. On a phone, the cards scroll sideways in a single line. */
export function StockStatusCards({ kind, selectedCard, onSelectCard }: Props) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const canSeeCost = useIsOwnerOrManager()
  // A shop without accessories doesn't see their cards, because they would open an empty list.
  const hasItems = useHasGoods('accessories')
  const { data: stockStatus } = useStockStatusQuery(kind)
  // This return has to stay below the hooks, which React must see in the same order on every
  // render.
  if (!stockStatus) return null
  const { units, items } = stockStatus
  // A second tap on the active card clears the filter. If `faulty` is active, tapping it reports
  // an empty mode, while tapping `reserved` reports `reserved`, so at most one card is active.
  // `note` accepts `false` so that a caller can pass a condition joined with `&&`.
  const renderCard = (card: StockMode, label: TextKey, count: number, note?: string | false) => (
    <Figure
      isInOneLine
      label={label}
      value={formatWhole(count)}
      note={note}
      testid={`card-${card}`}
      isFilterActive={selectedCard === card}
      onClick={() => onSelectCard(selectedCard === card ? '' : card)}
    />
  )
  // The locked card stays at a count of 0 while it is selected, or the user would lose the card
  // that switches its filter off. Figures for accessories appear only without a kind, because a
  // kind narrows the screen to one category of units. The value follows the same rule:
  // `units_value_cost` for a kind, otherwise `value_cost`. The check against `null` lets a value
  // of 0 through.
  return (
    <div data-testid="status-cards" className="sideways flex gap-2 wide:flex-wrap">
      {renderCard(
        'sellable',
        'stock.card.available',
        units.available,
        `${pick('stock.card.onHand')} ${formatWhole(units.on_hand)}`,
      )}
      {renderCard(
        'reserved',
        'stock.card.reserved',
        units.reserved,
        !kind &&
          items.reserved > 0 &&
          fillIn(pick('stock.card.itemsHeld'), { n: formatWhole(items.reserved) }),
      )}
      {renderCard('with_customer_for_approval', 'stock.card.approval', units.approval)}
      {renderCard('inspection', 'stock.card.inspection', units.inspection)}
      {renderCard('in_repair', 'stock.card.repair', units.in_repair)}
      {renderCard('faulty', 'stock.card.faulty', units.faulty)}
      {(units.locked > 0 || selectedCard === 'locked') &&
        renderCard('locked', 'stock.card.locked', units.locked)}
      {!kind && hasItems && (
        <Figure
          isInOneLine
          label="stock.card.low"
          value={formatWhole(items.low)}
          onClick={() => navigate('/accessories?tab=low')}
        />
      )}
      {!kind && hasItems && (
        <Figure
          isInOneLine
          label="stock.card.out"
          value={formatWhole(items.out)}
          onClick={() => navigate('/accessories?out=1')}
        />
      )}
      {canSeeCost && stockStatus.value_cost != null && (
        <Figure
          isInOneLine
          label="stock.card.value"
          tone="stock"
          value={formatWhole(kind ? stockStatus.units_value_cost : stockStatus.value_cost)}
        />
      )}
      <span className="flex min-w-0! grow-0! basis-auto! items-center">
        <HelpButton term="stock.cards" />
      </span>
    </div>
  )
}

/**
 * Asks for the status without a kind, so its figures cover the whole stock. The test is on `items`
 * itself and not on its count, so a shop that trades accessories but has none left still sees the
 * card, with 0.
 */
export function ItemsStockCard() {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const hasItems = useHasGoods('accessories')
  const items = useStockStatusQuery().data?.items
  if (!hasItems || !items) return null
  return (
    <CardList>
      <ListRow
        wrap
        icon={<Headphones size={20} />}
        iconTone={tints.stock}
        title={pick('stock.itemsCard.t')}
        sub={fillIn(pick('stock.itemsCard.sub'), {
          n: formatNumber(items.on_hand),
          low: items.low,
          out: items.out,
        })}
        right={<Text text="stock.itemsCard.open" tone="emerald-deep" bold />}
        onClick={() => navigate('/accessories')}
      />
    </CardList>
  )
}
