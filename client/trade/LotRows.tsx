import { Fragment, type ReactNode, useState } from 'react'
import { groupIntoLots } from '../../contract/trade/lots.ts'
import { formatWhole } from '../foundation/format/index.ts'
import { CardList, ListRow } from '../foundation/kit/index.ts'

interface Props<Line> {
  lines: Line[]
  /** All that tells a line from others but its own number. */
  likeness: (line: Line, at: number) => unknown
  titleOf: (line: Line) => string | null
  /** Of one piece. A salesman has none of what another bought. */
  priceOf: (line: Line) => number | undefined
  isVoided: (line: Line) => boolean
  /** The figures of all of them. */
  sumOf: (lot: Line[]) => ReactNode
  children: (line: Line) => ReactNode
}

/** So many alike are seen at a glance. */
const mostInSight = 3

/** A discount may leave them a rupee apart: then no price times their number is what they came to. */
function timesPrice(prices: (number | undefined)[]) {
  const [price, ...others] = new Set(prices)
  const count = prices.length
  return price === undefined || others.length ? `× ${count}` : `${count} × ${formatWhole(price)}`
}

/** The goods of a bill. Fifty phones alike are one row that opens into them: what the bill comes to stands near its head. */
export function LotRows<Line extends { id: string }>(props: Props<Line>) {
  const { lines, likeness, titleOf, priceOf, isVoided, sumOf, children } = props
  const [opened, setOpened] = useState<string>()
  return (
    <CardList>
      {groupIntoLots(lines, likeness).map((lot) => {
        const [{ id }] = lot as [Line]
        const isOpen = opened === id
        return (
          <Fragment key={id}>
            {lot.length > mostInSight && (
              <ListRow
                whole
                title={titleOf(lot[0]!)}
                sub={<span className="number">{timesPrice(lot.map(priceOf))}</span>}
                voided={isVoided(lot[0]!)}
                right={sumOf(lot)}
                isOpen={isOpen}
                onClick={() => setOpened(isOpen ? undefined : id)}
              />
            )}
            {(isOpen || lot.length <= mostInSight) && lot.map(children)}
          </Fragment>
        )
      })}
    </CardList>
  )
}
