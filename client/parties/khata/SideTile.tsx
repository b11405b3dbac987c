import { formatNumber } from '../../foundation/format/index.ts'
import { Figure } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** Those who owe the shop, or those whom the shop owes. */
export type Side = 'get' | 'give'

const sides = {
  get: { label: 'counter.toGet', help: 'counter.glance.toGet', tone: 'khata' },
  give: { label: 'counter.toGive', help: 'counter.glance.toGive', tone: 'expense' },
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
  const { pick } = useUiLanguage()
  return (
    <Figure
      {...sides[side]}
      value={total === undefined ? undefined : formatNumber(total)}
      // Its line is kept while a search hides it.
      note={people === undefined ? '\u00a0' : `${people} ${pick('counter.people', people)}`}
      pressed={side === chosen}
      onClick={() => onChoose(side === chosen ? undefined : side)}
    />
  )
}
