import { useId, useState } from 'react'
import { AmountField, Button, HelpButton, onEnter } from '../../../foundation/kit/index.ts'
import { withValues } from '../../../foundation/text/translator.ts'
import type { CartLine } from '../draft.ts'

interface Props {
  lines: CartLine[]
  onSetPrice: (groupLines: CartLine[], price: string) => void
}

/** Sets one price for all units of the same model and storage, if the bill has several of them. */
export function GroupPrices({ lines, onSetPrice }: Props) {
  const groups = new Map<string, CartLine[]>()
  for (const line of lines) {
    const { brand_name, model_name, storage_name } = line.device
    const model = [brand_name, model_name, storage_name].filter(Boolean).join(' ')
    groups.set(model, [...(groups.get(model) ?? []), line])
  }
  return [...groups].map(
    ([model, groupLines]) =>
      groupLines.length > 1 && (
        <GroupPriceField
          key={model}
          model={model}
          count={groupLines.length}
          onSetPrice={(price) => onSetPrice(groupLines, price)}
        />
      ),
  )
}

interface GroupProps {
  model: string
  count: number
  onSetPrice: (price: string) => void
}

function GroupPriceField({ model, count, onSetPrice }: GroupProps) {
  const [typedPrice, setTypedPrice] = useState('')
  const price = Number(typedPrice)
  const applyPrice = () => {
    if (!(price > 0)) return
    onSetPrice(String(price))
    setTypedPrice('')
  }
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
        value={typedPrice}
        onChange={setTypedPrice}
        // Block saving until the typed price is applied. Otherwise the goods would be saved with their old prices.
        blocksSubmit={typedPrice !== ''}
        hint={typedPrice ? 'field.notTaken' : undefined}
        // Enter applies the price here. It must not complete the sale with the old prices.
        onKeyDown={onEnter(applyPrice)}
        right={
          <Button
            type="button"
            size="sm"
            variant="secondary"
            className="shrink-0 px-3!"
            text={withValues('sale.setAll', { n: count })}
            disabled={!(price > 0)}
            onClick={applyPrice}
          />
        }
      />
    </div>
  )
}
