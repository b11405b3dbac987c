/*
 * Lets the user choose goods for the bill from the searchable stock list, or through buttons for
 * items and free text. A tap on a unit either adds it to the cart at once or, while several are
 * being selected, only toggles it in selectedUnits. That state serves as both the mode and the
 * selection: undefined means direct adding, and a list, even an empty one, means selecting. The
 * selected units reach the cart together through the bottom button, which also ends the selection.
 */
import { Watch } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { Device } from '../../../../contract/stock/devices.ts'
import { listTradedCategories } from '../../../../contract/stock/values.ts'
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
import { HeldSalesButton } from '../held/HeldSales.tsx'
import { StockList, type StockSearch, StockSearchBox } from './StockList.tsx'
import type { Cart } from './useCart.ts'

interface Props {
  /**
   * Shared by the search box, the category tabs and the list. Its units also give the order in
   * which selected units are added.
   */
  search: StockSearch
  cart: Cart
  /** Whether the user can put this bill aside and resume a held one. */
  canHold: boolean
  /** The held sale that is open on the screen. */
  heldSaleId: string | null
  /**
   * Only asks for a sheet to be opened. The parent has to show it.
   */
  onOpenSheet: (sheet: 'item' | 'heldSales') => void
}

/** The first step: choosing the goods. On a wide screen, only the list scrolls. */
export function PickStep({ search, cart, canHold, heldSaleId, onOpenSheet }: Props) {
  const tradeLines = useTradeLines()
  /** The units selected so far. `undefined`: a tap adds a unit directly. */
  const [selectedUnits, setSelectedUnits] = useState<Device[]>()
  // Stays null if the shop doesn't trade in devices, because the search area isn't rendered then.
  const searchAreaRef = useRef<HTMLDivElement>(null)
  // Puts the focus in the search area once, when the step appears. void makes the effect return
  // undefined, since React would take another return value for a cleanup function.
  useEffect(() => void (searchAreaRef.current && focusFirstField(searchAreaRef.current)), [])

  // Stays undefined outside the selection mode, and StockList then shows no checkboxes.
  const selectedIds = selectedUnits?.map(({ id }) => id)
  // While selecting, the unit is first looked up by id in the selection. A new search can deliver
  // another object for the same unit, and toggling that one could add the unit twice instead of
  // removing it.
  function pickUnit(unit: Device) {
    if (selectedUnits)
      setSelectedUnits(toggleValue(selectedUnits, selectedUnits.find(({ id }) => id === unit.id) ?? unit))
    else cart.addUnits([unit])
  }
  // Runs from a button that appears only with at least one selected unit, so selectedUnits is set
  // here. Setting it to undefined afterwards unticks the checkbox and makes taps add directly
  // again.
  function addSelectedUnits() {
    // Add the units in the order of the list. Those from an earlier search come first.
    const indexInList = ({ id }: Device) => search.units?.findIndex((unit) => unit.id === id) ?? -1
    // Sorts a copy, because sort would change the state array in place. If the list shows A, B, C
    // and the user selected C, X, A, with X from an earlier search, the indexes are 2, -1, 0 and
    // the units are added as X, A, C.
    cart.addUnits([...selectedUnits!].sort((a, b) => indexInList(a) - indexInList(b)))
    setSelectedUnits(undefined)
  }

  // The bottom bar switches on the number of selected units, not on the mode. Right after the
  // checkbox is ticked the selection is empty, so the buttons for items and free text stay until
  // the first unit is selected.
  return (
    <div className="flex min-w-0 flex-col gap-3 wide:sticky wide:top-24 wide:max-h-[calc(100dvh-11rem)]">
      {canHold && (
        <HeldSalesButton
          openedId={heldSaleId}
          disabled={cart.isLookingUpGoods}
          onClick={() => onOpenSheet('heldSales')}
        />
      )}
      {tradeLines.devices ? (
        <>
          <div ref={searchAreaRef} className="space-y-2">
            <StockSearchBox search={search} />
            <Tabs
              help="sale.devCat"
              options={[
                { value: '', text: 'common.all' },
                ...listTradedCategories(tradeLines).map((kind) => ({
                  value: kind,
                  text: `devcat.${kind}` as const,
                })),
              ]}
              value={search.category}
              onChange={search.setCategory}
            />
            <div className="flex flex-wrap items-center justify-between gap-x-4">
              <Checkbox
                text="sale.multi"
                help="sale.multiPick"
                value={Boolean(selectedUnits)}
                onChange={(isSelecting) => setSelectedUnits(isSelecting ? [] : undefined)}
              />
              <span className="flex items-center gap-1">
                <Text text="counter.tapPhone" size="sm" tone="muted" />
                <HelpButton term="sale.pickPhone" size="sm" />
              </span>
            </div>
          </div>
          <div className="min-h-0 wide:overflow-y-auto">
            <StockList search={search} selectedIds={selectedIds} onPick={pickUnit} />
          </div>
        </>
      ) : (
        <EmptyNote text="counter.tapPhone" icon={<Watch />} />
      )}
      <BottomBar>
        {selectedUnits?.length ? (
          <Button
            type="button"
            full
            text={withValues('sale.addPicked', { n: selectedUnits.length })}
            onClick={addSelectedUnits}
          />
        ) : (
          <>
            {tradeLines.accessories && (
              <Button
                type="button"
                size="md"
                className="flex-1 px-3!"
                variant={tradeLines.devices ? 'secondary' : 'primary'}
                text="items.sellButton"
                onClick={() => onOpenSheet('item')}
              />
            )}
            <span className="flex flex-1 *:min-h-14 *:flex-1">
              <ChipButton text="counter.otherItem" onClick={() => cart.addTypedLine()} />
            </span>
            <HelpButton term="sale.items" size="sm" />
          </>
        )}
      </BottomBar>
    </div>
  )
}
