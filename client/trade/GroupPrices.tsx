import { useId, useState } from 'react'
import { AmountField, Button, HelpButton, onEnter } from '../foundation/kit/index.ts'
import { withValues } from '../foundation/text/translator.ts'

interface Props<Line> {
  lines: Line[]
  unitOf: (
    line: Line,
  ) => Partial<Record<'brand_name' | 'model_name' | 'storage_id' | 'storage_name', string | null>>
  onSet: (alike: Line[], price: string) => void
  /** The background colour: for sold or for bought goods. */
  tone: 'bg-sell-tint' | 'bg-buy-tint'
}

/** Sets one price for all units of the same model and storage, if the bill has several of them. */
export function GroupPrices<Line>({ lines, unitOf, onSet, tone }: Props<Line>) {
  const groups = new Map<string, { model: string; alike: Line[] }>()
  for (const line of lines) {
    const { brand_name, model_name, storage_id, storage_name } = unitOf(line)
    const model = [brand_name, model_name, storage_name].filter(Boolean).join(' ')
    // Group by id, because the names of the storages may not be loaded yet.
    const key = `${model} ${storage_id}`
    groups.set(key, { model, alike: [...(groups.get(key)?.alike ?? []), line] })
  }
  return [...groups].map(
    ([key, { model, alike }]) =>
      alike.length > 1 && (
        <GroupPrice
          key={key}
          model={model}
          count={alike.length}
          tone={tone}
          onSet={(price) => onSet(alike, price)}
        />
      ),
  )
}

interface GroupProps extends Pick<Props<unknown>, 'tone'> {
  model: string
  count: number
  onSet: (price: string) => void
}

function GroupPrice({ model, count, tone, onSet }: GroupProps) {
  const [typed, setTyped] = useState('')
  const price = Number(typed)
  const set = () => {
    if (!(price > 0)) return
    onSet(String(price))
    setTyped('')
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
        value={typed}
        onChange={setTyped}
        // Block saving until the typed price is applied. Otherwise the goods would be saved with their old prices.
        unreadable={typed !== ''}
        hint={typed ? 'field.notTaken' : undefined}
        // Enter applies the price here. It must not complete the sale with the old prices.
        onKeyDown={onEnter(set)}
        right={
          <Button
            type="button"
            size="sm"
            variant="secondary"
            className="shrink-0 px-3!"
            text={withValues('sale.setAll', { n: count })}
            disabled={!(price > 0)}
            onClick={set}
          />
        }
      />
    </div>
  )
}
