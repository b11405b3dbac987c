import { useTradeLines } from '../../../foundation/connection/session.ts'
import { ChipButton, HelpButton } from '../../../foundation/kit/index.ts'
import { GroupPrices } from '../../GroupPrices.tsx'
import { type Bill, type CartItemLine, type ChangeBill, changeLines } from '../bill.ts'
import type { BillFigures } from '../figures.ts'
import { ItemLineCard } from './ItemLineCard.tsx'
import { UnitLineCard } from './UnitLineCard.tsx'
import type { PickedItem } from './useCart.ts'

interface Props {
  bill: Bill
  figures: BillFigures
  change: ChangeBill
  sellsPastZero: boolean
  onPickUnit: () => void
  onPickItem: () => void
  onTypeLine: () => void
  onAddItem: (item: PickedItem) => void
}

/** With more units than this, each is collapsed to one row. Otherwise the payment section would be out of reach on a phone. */
const mostOpen = 5

/** The lines of the bill, and the buttons to add one. */
export function CartLines({
  bill,
  figures: { under, atLoss },
  change,
  sellsPastZero,
  onPickUnit,
  onPickItem,
  onTypeLine,
  onAddItem,
}: Props) {
  const trades = useTradeLines()
  const changeOther = (key: string, changes: Partial<CartItemLine>) =>
    change(({ misc }) => ({ misc: misc.map((line) => (line.key === key ? { ...line, ...changes } : line)) }))

  return (
    <>
      <GroupPrices
        tone="bg-sell-tint"
        lines={bill.lines}
        unitOf={({ device }) => device}
        onSet={(alike, price) => change(changeLines(alike, { price }))}
      />
      {bill.lines.map((line, at) => (
        <UnitLineCard
          key={line.device.id}
          line={line}
          under={under[at]!}
          isAtLoss={atLoss[at]!}
          lossOk={bill.lossOk}
          folds={bill.lines.length > mostOpen && at < bill.lines.length - 1}
          change={change}
        />
      ))}
      {bill.misc.map((line, at) => (
        <ItemLineCard
          key={line.key}
          line={line}
          under={under[bill.lines.length + at]!}
          sellsPastZero={sellsPastZero}
          onChange={(changes) => changeOther(line.key, changes)}
          onRemove={() => change({ misc: bill.misc.filter((other) => other !== line) })}
          onPick={(item) => {
            change(({ misc }) => ({ misc: misc.filter(({ key }) => key !== line.key) }))
            onAddItem(item)
          }}
        />
      ))}
      <div className="flex flex-wrap items-center gap-2">
        {trades.devices && <ChipButton text="counter.addAnother" onClick={onPickUnit} />}
        {trades.accessories && <ChipButton text="items.sellButton" onClick={onPickItem} />}
        <ChipButton text="counter.otherItem" onClick={onTypeLine} />
        <span className="inline-flex items-center gap-2">
          {!bill.more && <ChipButton text="counter.moreOptions" onClick={() => change({ more: true })} />}
          <HelpButton term="sale.items" size="sm" />
        </span>
      </div>
    </>
  )
}
