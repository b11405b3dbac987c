/*
 * Shows one line of the bill that isn't a unit: an item of the shop with fixed facts about it, or
 * free text with an editable name. The presence of accessory_id decides which of the two heads
 * LineCard gets, while the quantity and price fields below are the same for both. The card keeps
 * no values of its own: each edit goes out through onChange as a partial line. While the line is
 * free text, the typed name also feeds the suggestions, and picking one replaces the line through
 * onPick.
 */
import { useId } from 'react'
import { formatNumber } from '../../../foundation/format/index.ts'
import {
  AmountField,
  Badge,
  DotSeparated,
  HelpButton,
  NumberField,
  TextField,
} from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { type CartItemLine, isAboveStock } from '../draft.ts'
import { isValidQuantity } from '../rules.ts'
import { ItemSuggestions } from './ItemSuggestions.tsx'
import { LineCard } from './LineCard.tsx'
import type { PickedItem } from './useCart.ts'

interface Props {
  line: CartItemLine
  /** How far the price is below the item's lowest allowed price. */
  amountBelowMin: number
  allowsNegativeStock: boolean
  /**
   * Gets only the changed fields. Typing a price also sends auto: false in the same change, while
   * a change of the quantity leaves auto alone.
   */
  onChange: (changes: Partial<CartItemLine>) => void
  onRemove: () => void
  /** Replaces the typed line with this item of the shop. */
  onPick: (item: PickedItem) => void
}

export function ItemLineCard({
  line,
  amountBelowMin,
  allowsNegativeStock,
  onChange,
  onRemove,
  onPick,
}: Props) {
  // Prefix for the ids of the fields, which keeps them unique when several cards are on the page.
  const id = useId()
  // Both this name field and the quantity are marked data-first, and LineCard focuses the first
  // one it finds. Free text therefore starts in the name, and an item of the shop, whose head has
  // no field, starts in the quantity.
  const nameField = (
    <>
      <TextField
        id={`${id}name`}
        data-first
        label="counter.itemName"
        help="sale.itemName"
        maxLength={300}
        value={line.description}
        onChange={(description) => onChange({ description })}
      />
      <ItemSuggestions
        typedName={line.description}
        sharedCode={line.shared_code}
        allowsNegativeStock={allowsNegativeStock}
        onPick={onPick}
      />
    </>
  )
  // Shown only if the quantity itself is valid. Otherwise the message that at least one is needed
  // takes precedence.
  const aboveStockError = isAboveStock(line, allowsNegativeStock) ? 'items.tooMany' : undefined
  return (
    <LineCard
      head={line.accessory_id ? <ItemHead line={line} amountBelowMin={amountBelowMin} /> : nameField}
      onRemove={onRemove}
    >
      <div className="grid grid-cols-[2fr_3fr] gap-2">
        <NumberField
          id={`${id}qty`}
          data-first
          decimals={0}
          label="purchase.qty"
          help="common.qty"
          error={isValidQuantity(line.qty) ? aboveStockError : 'items.atLeastOne'}
          value={line.qty}
          onChange={(qty) => onChange({ qty })}
        />
        <AmountField
          compact
          id={`${id}price`}
          label="sale.unitPrice"
          help="sale.unitPrice"
          value={line.unit_price}
          onChange={(unit_price) => onChange({ unit_price, auto: false })}
        />
      </div>
    </LineCard>
  )
}

/**
 * A stock of 0 is still shown, since only undefined hides it, but a warranty of 0 days is left
 * out. The badge for a price below the minimum waits for a price above 0: an empty field counts as
 * 0 and would otherwise be flagged before anything is typed.
 */
function ItemHead({ line, amountBelowMin }: Pick<Props, 'line' | 'amountBelowMin'>) {
  const { pick, cls } = useUiLanguage()
  // A line without a tier counts as retail and gets no tier badge.
  const { stock, tier = 'retail', warranty_days } = line
  return (
    <>
      <div className={`font-bold break-words text-ink ${cls('lg')}`}>
        <bdi>{line.description}</bdi>
      </div>
      <div className={`flex flex-wrap items-center gap-x-2 gap-y-1 text-muted ${cls('sm')}`}>
        <span>
          <DotSeparated>
            {stock !== undefined && `${pick('items.inStock')} ${formatNumber(stock)}`}
            {Boolean(warranty_days) && `${pick('sale.warrantyDays')} ${warranty_days}`}
          </DotSeparated>
        </span>
        {tier !== 'retail' && (
          <span className="flex items-center gap-1">
            <Badge text={`acc.tier.${tier}`} tone={tier === 'promo' ? 'warn' : 'ink'} />
            <HelpButton term="sale.tier" size="sm" />
          </span>
        )}
        {Number(line.unit_price) > 0 && amountBelowMin > 0 && (
          <span className="flex items-center gap-1 *:first:shrink">
            <Badge text="acc.belowMin" tone="bad" />
            <HelpButton term="sale.belowMin" size="sm" />
          </span>
        )}
      </div>
    </>
  )
}
