import { Check, Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { type VariantAttribute, variantAttributes } from '../../../contract/accessories/values.ts'
import {
  ChoiceChips,
  IconButton,
  NumberField,
  onEnter,
  Section,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { fillIn, type TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** A colour or size, with the typed number of pieces. */
export interface ChosenVariant {
  label: string
  qty: string
}

export const variantSuggestions: Record<VariantAttribute, string[]> = {
  color: ['Black', 'White', 'Blue', 'Red', 'Green', 'Pink', 'Grey', 'Gold', 'Silver', 'Clear'],
  size: ['Small', 'Medium', 'Large', '1m', '2m', '3m'],
  other: [],
}

export const variantsPayload = (chosen: ChosenVariant[]) =>
  chosen.map(({ label, qty }) => ({ label, opening_qty: Number(qty) }))

interface Props {
  by: VariantAttribute
  onBy: (by: VariantAttribute) => void
  value: ChosenVariant[]
  onChange: (chosen: ChosenVariant[]) => void
  /** Replaces the default suggestions. */
  suggestions?: string[] | undefined
  /** The colours or sizes that the item already has. They aren't suggested. */
  made?: string[]
  withQty?: boolean
  qtyLabel?: TextValue
  title?: TextValue
}

const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()

export function VariantsEditor({
  by,
  onBy,
  value,
  onChange,
  suggestions,
  made = [],
  withQty = true,
  qtyLabel = 'var.qty',
  title = 'var.title',
}: Props) {
  const { pick, cls } = useUiLanguage()
  const [own, setOwn] = useState('')
  const isChosen = (label: string) => value.some((chosen) => isSame(chosen.label, label))
  const add = (label: string) => onChange([...value, { label, qty: '' }])
  const remove = (label: string) => onChange(value.filter((chosen) => !isSame(chosen.label, label)))
  const addOwn = () => {
    const label = own.trim().replace(/\s+/g, ' ').slice(0, 60)
    if (label && !isChosen(label)) add(label)
    setOwn('')
  }
  const usual = (suggestions?.length ? suggestions : variantSuggestions[by]).filter(
    (label) => !made.some((one) => isSame(one, label)),
  )
  const typed = value.map(({ label }) => label).filter((label) => !usual.some((one) => isSame(one, label)))
  const offered = [...usual, ...typed]
  return (
    <div className="space-y-3 rounded-card border border-dashed border-edge p-3">
      <Section title={title} help="items.variants">
        <Text text="var.hint" size="sm" tone="muted" />
      </Section>
      <ChoiceChips
        label="var.by"
        options={variantAttributes.map((way) => ({ value: way, text: `var.byKind.${way}` as const }))}
        value={by}
        onChange={onBy}
      />
      {offered.length > 0 && (
        <div className="border-t border-line pt-3">
          <ChoiceChips
            options={offered.map((label) => ({
              value: label,
              text: { en: label },
              icon: isChosen(label) && <Check size={16} />,
            }))}
            value={offered.filter(isChosen)}
            onChange={(label) => (isChosen(label) ? remove(label) : add(label))}
          />
        </div>
      )}
      <TextField
        label="var.own"
        placeholder={pick(`var.ownPh.${by}`)}
        maxLength={60}
        value={own}
        onChange={setOwn}
        unreadable={own.trim() !== ''}
        hint={own ? 'field.notTaken' : undefined}
        onKeyDown={onEnter(addOwn)}
        right={
          <IconButton
            icon={<Plus size={22} />}
            label="var.add"
            tone="size-14 bg-emerald-tint text-emerald-deep"
            disabled={!own.trim()}
            onClick={addOwn}
          />
        }
      />
      {withQty && value.length > 0 && (
        <div className="space-y-2">
          {value.map(({ label, qty }) => (
            <div key={label} className="flex items-end gap-2 *:last:mb-2">
              <div className="min-w-0 flex-1">
                <NumberField
                  label={{ en: `${pick(qtyLabel)} · ${label}` }}
                  decimals={0}
                  placeholder="0"
                  value={qty}
                  onChange={(typed) =>
                    onChange(value.map((row) => (row.label === label ? { label, qty: typed } : row)))
                  }
                />
              </div>
              <IconButton icon={<Trash2 size={18} />} label="crud.delete" onClick={() => remove(label)} />
            </div>
          ))}
        </div>
      )}
      {value.length > 0 && (
        <p className={`font-semibold text-emerald-deep ${cls('sm')}`}>
          {fillIn(pick('var.count'), { n: value.length })}
        </p>
      )}
    </div>
  )
}
