import { Watch } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { Device } from '../../../../contract/stock/devices.ts'
import { tradedCategories } from '../../../../contract/stock/values.ts'
import { FoundItems } from '../../../accessories/ItemPicker.tsx'
import { useTradeLines } from '../../../foundation/connection/session.ts'
import {
  BottomBar,
  Button,
  Checkbox,
  ChipButton,
  EmptyNote,
  focusFirstField,
  HelpButton,
  Tabs,
  Text,
  toggleValue,
} from '../../../foundation/kit/index.ts'
import { withValues } from '../../../foundation/text/translator.ts'
import { StockList, type StockSearch, StockSearchBox } from './StockList.tsx'
import type { Cart } from './useCart.ts'

interface Props {
  search: StockSearch
  cart: Cart
  sellsPastZero: boolean
  onPickItem: () => void
}

/** The first step: choosing the goods. On a wide screen, only the list scrolls. */
export function PickStep({ search, cart, sellsPastZero, onPickItem }: Props) {
  const trades = useTradeLines()
  /** The units selected so far. `undefined`: a tap adds a unit directly. */
  const [ticked, setTicked] = useState<Device[]>()
  const top = useRef<HTMLDivElement>(null)
  useEffect(() => void (top.current && focusFirstField(top.current)), [])

  const tickedIds = ticked?.map(({ id }) => id)
  function take(unit: Device) {
    if (ticked) setTicked(toggleValue(ticked, ticked.find(({ id }) => id === unit.id) ?? unit))
    else cart.addUnits([unit])
  }
  function addTicked() {
    // Add the units in the order of the list. Those from an earlier search come first.
    const place = ({ id }: Device) => search.units?.findIndex((unit) => unit.id === id) ?? -1
    cart.addUnits([...ticked!].sort((a, b) => place(a) - place(b)))
    setTicked(undefined)
  }

  return (
    <>
      {trades.devices ? (
        <>
          <div ref={top} className="space-y-2">
            <StockSearchBox search={search} onPick={take} />
            <Tabs
              help="sale.devCat"
              options={[
                { value: '', text: 'common.all' },
                ...tradedCategories(trades).map((kind) => ({ value: kind, text: `devcat.${kind}` as const })),
              ]}
              value={search.category}
              onChange={search.setCategory}
            />
            <div className="flex flex-wrap items-center justify-between gap-x-4">
              <Checkbox
                text="sale.multi"
                help="sale.multiPick"
                value={Boolean(ticked)}
                onChange={(on) => setTicked(on ? [] : undefined)}
              />
              {/* Hidden on a phone, to leave room for the list: the steps at the top give the same hint. */}
              <span className="flex items-center gap-1 max-wide:hidden">
                <Text text="counter.tapPhone" size="sm" tone="muted" />
                <HelpButton term="sale.pickPhone" size="sm" />
              </span>
            </div>
          </div>
          <div className="min-h-0 wide:overflow-y-auto">
            <StockList
              search={search}
              ticked={tickedIds}
              onPick={take}
              otherwise={
                trades.accessories && (
                  <FoundItems q={search.text.trim()} pastZero={sellsPastZero} onPick={cart.addItemLine} />
                )
              }
            />
          </div>
        </>
      ) : (
        <EmptyNote text="counter.tapPhone" icon={<Watch />} />
      )}
      <BottomBar>
        {ticked?.length ? (
          <Button
            type="button"
            full
            text={withValues('sale.addPicked', { n: ticked.length })}
            onClick={addTicked}
          />
        ) : (
          <>
            {trades.accessories && (
              <Button
                type="button"
                size="md"
                className="flex-1 px-3!"
                variant={trades.devices ? 'secondary' : 'primary'}
                text="items.sellButton"
                onClick={onPickItem}
              />
            )}
            <span className="flex flex-1 *:min-h-14 *:flex-1">
              <ChipButton text="counter.otherItem" onClick={cart.addTypedLine} />
            </span>
            <HelpButton term="sale.items" size="sm" />
          </>
        )}
      </BottomBar>
    </>
  )
}
