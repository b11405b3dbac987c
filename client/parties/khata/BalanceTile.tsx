import { formatWhole } from '../../foundation/format/index.ts'
import { HelpButton, ShrinkToFitNumber, Text, tints } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** `get`: those who owe the shop. `give`: those whom the shop owes. */
export type BalanceSide = 'get' | 'give'

const sideTexts = {
  get: { label: 'counter.toGet', help: 'counter.glance.toGet', tint: tints.khata },
  give: { label: 'counter.toGive', help: 'counter.glance.toGive', tint: tints.expense },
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
  const { pick, cls } = useUiLanguage()
  const { label, help, tint } = sideTexts[side]
  const isChosen = side === chosenSide
  return (
    <div className="relative min-w-0">
      <button
        type="button"
        aria-pressed={isChosen}
        onClick={() => onChoose(isChosen ? undefined : side)}
        // A thicker border has less padding, so that the text stays where it is.
        className={`flex size-full flex-col gap-1 rounded-card text-start hover:shade ${tint} ${isChosen ? 'border-3 border-current px-2.5 py-1.5' : 'border border-transparent px-3 py-2'}`}
      >
        <Text text={label} size="sm" tone="inherit" bold className="mb-auto pe-5" />
        <ShrinkToFitNumber className="text-2xl">
          {total === undefined ? '…' : formatWhole(total)}
        </ShrinkToFitNumber>
        <span className={cls('sm')}>
          {/* Keep an empty line while a search hides the number of people, so that the tile doesn't shrink. */}
          {peopleCount === undefined ? '\u00a0' : `${peopleCount} ${pick('counter.people', peopleCount)}`}
        </span>
      </button>
      <span className="absolute end-1.5 top-1.5 flex">
        <HelpButton term={help} size="sm" />
      </span>
    </div>
  )
}
