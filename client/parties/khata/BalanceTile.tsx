import { formatNumber } from '../../foundation/format/index.ts'
import { Figure } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** `get`: those who owe the shop. `give`: those whom the shop owes. */
export type BalanceSide = 'get' | 'give'

const sideTexts = {
  get: { label: 'counter.toGet', help: 'counter.glance.toGet', tone: 'khata' },
  give: { label: 'counter.toGive', help: 'counter.glance.toGive', tone: 'expense' },
} as const

interface TileProps {
  side: BalanceSide
  total: number | undefined
  peopleCount: number | undefined
  chosenSide: BalanceSide | undefined
  onChoose: (side?: BalanceSide) => void
}

/**
 * Shows the total that parties owe the shop, or the total that the shop owes them. A tap filters the list by these parties, and a
 * second tap removes the filter.
 */
export function BalanceTile({ side, total, peopleCount, chosenSide, onChoose }: TileProps) {
  const { pick } = useUiLanguage()
  return (
    <Figure
      {...sideTexts[side]}
      value={total === undefined ? undefined : formatNumber(total)}
      // Keep an empty line while a search hides the number of people, so that the tile doesn't shrink.
      note={peopleCount === undefined ? '\u00a0' : `${peopleCount} ${pick('counter.people', peopleCount)}`}
      isFilterActive={side === chosenSide}
      onClick={() => onChoose(side === chosenSide ? undefined : side)}
    />
  )
}
