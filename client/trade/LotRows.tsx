import { Fragment, type ReactNode, useState } from 'react'
import { groupIntoLots } from '../../contract/trade/lots.ts'
import { formatWhole } from '../foundation/format/index.ts'
import { CardList, ListRow } from '../foundation/kit/index.ts'

interface Props<Line> {
  lines: Line[]
  /** Returns everything about a line except its IMEI. Lines with equal results share one row. */
  likeness: (line: Line, at: number) => unknown
  titleOf: (line: Line) => string | null
  /** The price of one piece. `undefined`: the user may not see it. */
  priceOf: (line: Line) => number | undefined
  isVoided: (line: Line) => boolean
  /** The totals of all lines in the row. */
  sumOf: (lot: Line[]) => ReactNode
  children: (line: Line) => ReactNode
}

/** Up to this many identical lines are shown one by one. */
const mostInSight = 3

/** "50 × 41,000", or only "× 50" if a discount was split unevenly and the prices differ by a rupee. */
function timesPrice(prices: (number | undefined)[]) {
  const [price, ...others] = new Set(prices)
  const count = prices.length
  return price === undefined || others.length ? `× ${count}` : `${count} × ${formatWhole(price)}`
}

/** The goods of a bill. Identical phones share one row that can be expanded, so that the totals stay near the top. */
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
                wrap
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
