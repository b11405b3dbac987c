import { useId, useState } from 'react'
import { AmountField, Button, HelpButton, onEnter } from '../foundation/kit/index.ts'
import { withValues } from '../foundation/text/translator.ts'

interface Props<Line> {
  lines: Line[]
  unitOf: (
    line: Line,
  ) => Partial<Record<'brand_name' | 'model_name' | 'storage_id' | 'storage_name', string | null>>
  onSetPrice: (groupLines: Line[], price: string) => void
  /** The background colour: for sold or for bought goods. */
  tone: 'bg-sell-tint' | 'bg-buy-tint'
}

/** Sets one price for all units of the same model and storage, if the bill has several of them. */
export function GroupPrices<Line>({ lines, unitOf, onSetPrice, tone }: Props<Line>) {
  const groups = new Map<string, { model: string; groupLines: Line[] }>()
  for (const line of lines) {
    const { brand_name, model_name, storage_id, storage_name } = unitOf(line)
    const model = [brand_name, model_name, storage_name].filter(Boolean).join(' ')
    // Group by id, because the names of the storages may not be loaded yet.
    const key = `${model} ${storage_id}`
    groups.set(key, { model, groupLines: [...(groups.get(key)?.groupLines ?? []), line] })
  }
  return [...groups].map(
    ([key, { model, groupLines }]) =>
      groupLines.length > 1 && (
        <GroupPriceField
          key={key}
          model={model}
          count={groupLines.length}
          tone={tone}
          onSetPrice={(price) => onSetPrice(groupLines, price)}
        />
      ),
  )
}

interface GroupProps extends Pick<Props<unknown>, 'tone'> {
  model: string
  count: number
  onSetPrice: (price: string) => void
}

function GroupPriceField({ model, count, tone, onSetPrice }: GroupProps) {
  const [typedPrice, setTypedPrice] = useState('')
  const price = Number(typedPrice)
  const applyPrice = () => {
    if (!(price > 0)) return
    onSetPrice(String(price))
    setTypedPrice('')
  }
  return (
    <div className={`space-y-2 rounded-card p-4 ${tone}`}>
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
