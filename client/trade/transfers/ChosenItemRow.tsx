import { Minus, Plus, X } from 'lucide-react'
import type { ItemRow } from '../../../contract/accessories/items.ts'
import { parseAmount } from '../../../contract/typed/amounts.ts'
import { ItemName } from '../../accessories/ItemLines.tsx'
import { availableQty } from '../../accessories/record.ts'
import { IconButton, Text } from '../../foundation/kit/index.ts'
import { useTypedText } from '../../foundation/kit/typedText.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

export interface ChosenItem {
  item: ItemRow
  qty: number
}

interface Props extends ChosenItem {
  onChange: (qty: number) => void
  onRemove: () => void
}

/** The quantity of an item: at least one, and at most what is in stock. */
export function ChosenItemRow({ item, qty, onChange, onRemove }: Props) {
  const { pick } = useUiLanguage()
  const typedQty = useTypedText(String(qty))
  const clampQty = (wantedQty: number) => Math.min(Math.max(1, wantedQty), availableQty(item))
  const changeQty = (wantedQty: number) => onChange(clampQty(wantedQty))
  const changeTypedQty = (input: HTMLInputElement) => {
    const wantedQty = clampQty(parseAmount(input.value, 0) ?? qty)
    typedQty.storeText(input, String(wantedQty))
    onChange(wantedQty)
  }
  return (
    <div className="flex items-center gap-1 py-2 ps-4 pe-1">
      <div className="min-w-0 flex-1">
        <p className="font-semibold">
          <ItemName item={item} />
        </p>
        <Text text={withValues('transfer.inStock', { n: availableQty(item) })} size="sm" tone="muted" />
      </div>
      <div dir="ltr" className="flex items-center">
        <IconButton
          icon={<Minus size={18} />}
          label={{ en: '−' }}
          disabled={qty <= 1}
          onClick={() => changeQty(qty - 1)}
        />
        <input
          aria-label={pick('transfer.qty')}
          inputMode="numeric"
          value={typedQty.text ?? qty}
          onFocus={({ target }) => target.select()}
          onChange={({ target }) => changeTypedQty(target)}
          onBlur={typedQty.stopEditing}
          className="number h-11 w-14 rounded-control border border-muted bg-surface text-center font-bold"
        />
        <IconButton
          icon={<Plus size={18} />}
          label={{ en: '+' }}
          disabled={qty >= availableQty(item)}
          onClick={() => changeQty(qty + 1)}
        />
      </div>
      <IconButton icon={<X size={18} />} label="transfer.remove" onClick={onRemove} />
    </div>
  )
}
