import { Fragment, type ReactNode, useState } from 'react'
import { groupIntoLots } from '../../contract/trade/lots.ts'
import { formatWhole } from '../foundation/format/index.ts'
import { CardList, ListRow } from '../foundation/kit/index.ts'

interface Props<Line> {
  lines: Line[]
  /** Returns everything about a line except its IMEI. Lines with equal results share one row. */
  lotKeyOf: (line: Line, index: number) => unknown
  titleOf: (line: Line) => string | null
  /** The price of one piece. `undefined`: the user may not see it. */
  priceOf: (line: Line) => number | undefined
  isVoided: (line: Line) => boolean
  /** The totals of all lines in the row. */
  renderTotals: (lot: Line[]) => ReactNode
  children: (line: Line) => ReactNode
}

/** Up to this many identical lines are shown one by one. */
const maxSeparateLines = 3

/** "50 × 41,000", or only "× 50" if a discount was split unevenly and the prices differ by a rupee. */
function formatCountAndPrice(prices: (number | undefined)[]) {
  const [price, ...otherPrices] = new Set(prices)
  const count = prices.length
  return price === undefined || otherPrices.length ? `× ${count}` : `${count} × ${formatWhole(price)}`
}

/** The goods of a bill. Identical phones share one row that can be expanded, so that the totals stay near the top. */
export function LotRows<Line extends { id: string }>(props: Props<Line>) {
  const { lines, lotKeyOf, titleOf, priceOf, isVoided, renderTotals, children } = props
  const [openedLotId, setOpenedLotId] = useState<string>()
  return (
    <CardList>
      {groupIntoLots(lines, lotKeyOf).map((lot) => {
        const [{ id }] = lot as [Line]
        const isOpen = openedLotId === id
        return (
          <Fragment key={id}>
            {lot.length > maxSeparateLines && (
              <ListRow
                wrap
                title={titleOf(lot[0]!)}
                sub={<span className="number">{formatCountAndPrice(lot.map(priceOf))}</span>}
                voided={isVoided(lot[0]!)}
                right={renderTotals(lot)}
                isOpen={isOpen}
                onClick={() => setOpenedLotId(isOpen ? undefined : id)}
              />
            )}
            {(isOpen || lot.length <= maxSeparateLines) && lot.map(children)}
          </Fragment>
        )
      })}
    </CardList>
  )
}
