import { useId, useState } from 'react'
import { useTradeLines } from '../../../foundation/connection/session.ts'
import { AmountField, Button, ChipButton, HelpButton, onEnter } from '../../../foundation/kit/index.ts'
import { fill } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { type Bill, type CartItemLine, type CartLine, type ChangeBill, changeLines } from '../bill.ts'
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

/** Above so many units the payment would be out of reach: a lot of fifty is fifty screens of a phone. */
const mostOpen = 5

/** The lines of the bill, and the ways to add one. */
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
      {listGroups(bill.lines).map(([model, lines]) => (
        <GroupPrice
          key={model}
          model={model}
          count={lines.length}
          onSet={(price) => change(changeLines(lines, { price }))}
        />
      ))}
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

/** The models of which the bill has several. */
function listGroups(lines: CartLine[]): [model: string, lines: CartLine[]][] {
  const groups = new Map<string, CartLine[]>()
  for (const line of lines) {
    const { brand_name, model_name, storage_name } = line.device
    const model = [brand_name, model_name, storage_name].filter(Boolean).join(' ')
    groups.set(model, [...(groups.get(model) ?? []), line])
  }
  return [...groups].filter(([, alike]) => alike.length > 1)
}

function GroupPrice({
  model,
  count,
  onSet,
}: {
  model: string
  count: number
  onSet: (price: string) => void
}) {
  const { pick } = useUiLanguage()
  const [typed, setTyped] = useState('')
  const price = Number(typed)
  const set = () => price > 0 && onSet(String(price))
  return (
    <div className="space-y-2 rounded-card bg-sell-tint p-4">
      <div className="flex items-center gap-1">
        <bdi className="font-bold text-ink">{`${model} × ${count}`}</bdi>
        <HelpButton term="sale.priceAll" size="sm" />
      </div>
      <AmountField
        compact
        id={useId()}
        label="sale.priceEach"
        value={typed}
        onChange={setTyped}
        // Here it sets the prices: it must not sell at the old ones.
        onKeyDown={onEnter(set)}
        right={
          <Button
            type="button"
            size="sm"
            variant="secondary"
            className="shrink-0 px-3!"
            text={{ en: fill(pick('sale.setAll'), { n: count }) }}
            disabled={!(price > 0)}
            onClick={set}
          />
        }
      />
    </div>
  )
}
