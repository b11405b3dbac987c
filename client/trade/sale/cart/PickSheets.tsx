import { ItemPicker } from '../../../accessories/ItemPicker.tsx'
import { BottomSheet } from '../../../foundation/kit/index.ts'
import type { SaleDraft } from '../draft.ts'
import { StockList, type StockSearch, StockSearchBox } from './StockList.tsx'
import type { Cart } from './useCart.ts'

interface Props {
  /** The kind of goods whose sheet is open. */
  kind: 'unit' | 'item' | undefined
  draft: SaleDraft
  search: StockSearch
  cart: Cart
  allowsNegativeStock: boolean
  onClose: () => void
}

/** The sheets that add another unit or item to the bill. */
export const PickSheets = ({ kind, draft, search, cart, allowsNegativeStock, onClose }: Props) => (
  <>
    <BottomSheet open={kind === 'unit'} onClose={onClose} title="counter.whichPhone">
      <div className="min-h-[70dvh] space-y-3">
        <StockSearchBox search={search} />
        <StockList
          search={search}
          excludedIds={draft.lines.map(({ device }) => device.id)}
          onPick={(unit) => cart.addUnits([unit])}
        />
      </div>
    </BottomSheet>
    <BottomSheet open={kind === 'item'} onClose={onClose} title="items.sellTitle">
      <ItemPicker
        mode="sell"
        allowOutOfStock={allowsNegativeStock}
        onPick={(item) => {
          // Close the sheet before adding: on a slow connection, a second tap would add a second piece.
          onClose()
          cart.addItemLine(item)
        }}
      />
    </BottomSheet>
  </>
)
