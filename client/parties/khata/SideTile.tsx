import { formatNumber } from '../../foundation/format/index.ts'
import { HelpButton, Text } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** Those who owe the shop, or those whom the shop owes. */
export type Side = 'get' | 'give'

const sides = {
  get: {
    text: 'counter.toGet',
    help: 'counter.glance.toGet',
    ink: 'text-khata',
    tile: 'bg-khata-tint',
    edge: 'border-khata',
  },
  give: {
    text: 'counter.toGive',
    help: 'counter.glance.toGive',
    ink: 'text-expense',
    tile: 'bg-expense-tint',
    edge: 'border-expense',
  },
} as const

interface TileProps {
  side: Side
  total: number | undefined
  people: number | undefined
  chosen: Side | undefined
  onChoose: (side?: Side) => void
}

/** What one side of all khatas comes to. It narrows the list to that side, and a second tap widens it again. */
export function SideTile({ side, total, people, chosen, onChoose }: TileProps) {
  const { pick, cls } = useUiLanguage()
  const { text, help, ink, tile, edge } = sides[side]
  const isChosen = side === chosen
  const figure = total === undefined ? '…' : formatNumber(total)
  return (
    <div className={`relative ${ink}`}>
      <button
        type="button"
        aria-pressed={isChosen}
        onClick={() => onChoose(isChosen ? undefined : side)}
        className={`flex size-full flex-col items-start rounded-card border-2 px-3.5 py-3 text-start ${tile} ${isChosen ? edge : 'border-transparent'}`}
      >
        <Text text={text} size="sm" tone="inherit" bold className="mb-auto pe-5" />
        <span className="@container block w-full text-2xl font-extrabold">
          {/* Crores with paisa find room on a narrow phone as well. */}
          <span className="number" style={{ fontSize: `min(1em, ${160 / figure.length}cqw)` }}>
            {figure}
          </span>
        </span>
        {/* Its line is kept while a search hides it. */}
        <span className={`block ${cls('sm')}`}>
          {people === undefined ? '\u00a0' : `${people} ${pick('counter.people')}`}
        </span>
      </button>
      <span className="absolute end-2 top-2 flex **:data-help:text-current">
        <HelpButton term={help} size="sm" />
      </span>
    </div>
  )
}
