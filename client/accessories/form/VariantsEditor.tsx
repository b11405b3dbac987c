/*
 * Lets the user choose the colours or sizes of an item and type a quantity for each. The parent
 * owns the attribute and the list of chosen variants, and every change goes to it as a new list.
 * Only the label that is still being typed is kept here, until it is added. Labels are compared
 * without regard to case throughout, so the same colour can't be added twice. toVariantsRequest
 * then turns the list into the form that the server receives.
 */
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
  /**
   * Identifies the row. It is also matched exactly against the variant of a created item, to find
   * the quantity typed for a purchase.
   */
  label: string
  /**
   * The text as typed. Empty means that no quantity was entered.
   */
  qty: string
}

/**
 * Used when the caller gives no suggestions. For "other" there are none, so no chips appear until
 * a label has been added.
 */
const variantSuggestions: Record<VariantAttribute, string[]> = {
  color: ['Black', 'White', 'Blue', 'Red', 'Green', 'Pink', 'Grey', 'Gold', 'Silver', 'Clear'],
  size: ['Small', 'Medium', 'Large', '1m', '2m', '3m'],
  other: [],
}

/**
 * An empty quantity becomes 0, since Number('') is 0. "Black" with "5" gives an opening quantity
 * of 5. For a purchase, save passes empty quantities, so the opening stock is 0.
 */
export const toVariantsRequest = (variants: ChosenVariant[]) =>
  variants.map(({ label, qty }) => ({ label, opening_qty: Number(qty) }))

interface Props {
  attribute: VariantAttribute
  /**
   * The editor doesn't clear the chosen variants when the attribute changes. That is up to the
   * parent.
   */
  onAttribute: (attribute: VariantAttribute) => void
  value: ChosenVariant[]
  onChange: (chosen: ChosenVariant[]) => void
  /** Replaces the default suggestions. */
  suggestions?: string[] | undefined
  /** The colours or sizes that the item already has. They aren't suggested. */
  existingLabels?: string[]
  /**
   * If false, the quantity rows are left out, and a label is removed by tapping its chip.
   */
  withQty?: boolean
  qtyLabel?: TextValue
  title?: TextValue
}

const isSameLabel = (a: string, b: string) => a.toLowerCase() === b.toLowerCase()

export function VariantsEditor({
  attribute,
  onAttribute,
  value,
  onChange,
  suggestions,
  existingLabels = [],
  withQty = true,
  qtyLabel = 'var.qty',
  title = 'var.title',
}: Props) {
  const { pick, cls } = useUiLanguage()
  const [typedLabel, setTypedLabel] = useState('')
  const isChosen = (label: string) => value.some((chosen) => isSameLabel(chosen.label, label))
  // Appends, so the rows stay in the order in which they were chosen.
  const addLabel = (label: string) => onChange([...value, { label, qty: '' }])
  const removeLabel = (label: string) => onChange(value.filter((chosen) => !isSameLabel(chosen.label, label)))
  const addTypedLabel = () => {
    // Collapses spaces before cutting, so "  Dark   Blue " becomes "Dark Blue" and doesn't waste
    // any of the 60 characters.
    const label = typedLabel.trim().replace(/\s+/g, ' ').slice(0, 60)
    // A duplicate such as "black" next to "Black" isn't added, but the field is cleared all the
    // same. Text left there would block submitting the form.
    if (label && !isChosen(label)) addLabel(label)
    setTypedLabel('')
  }
  // An empty list of suggestions falls back to the defaults too, just like a missing one.
  const suggestedLabels = (suggestions?.length ? suggestions : variantSuggestions[attribute]).filter(
    (label) => !existingLabels.some((existingLabel) => isSameLabel(existingLabel, label)),
  )
  // Adds the chosen labels, so that one the user typed also gets a chip and can be deselected
  // there. Black and White as suggestions, with White and Purple chosen, give Black, White,
  // Purple.
  const offeredLabels = [...new Set([...suggestedLabels, ...value.map(({ label }) => label)])]
  // The labels are shown as they are, without translation. They serve as React keys and find the
  // row whose quantity changes, so the list must not contain one twice.
  return (
    <div className="space-y-3 rounded-card border border-dashed border-edge p-3">
      <Section title={title} help="items.variants">
        <Text text="var.hint" size="sm" tone="muted" />
      </Section>
      <ChoiceChips
        label="var.by"
        options={variantAttributes.map((option) => ({
          value: option,
          text: `var.byKind.${option}` as const,
        }))}
        value={attribute}
        onChange={onAttribute}
      />
      {offeredLabels.length > 0 && (
        <div className="border-t border-line pt-3">
          <ChoiceChips
            options={offeredLabels.map((label) => ({
              value: label,
              text: { en: label },
              icon: isChosen(label) && <Check size={16} />,
            }))}
            value={offeredLabels.filter(isChosen)}
            onChange={(label) => (isChosen(label) ? removeLabel(label) : addLabel(label))}
          />
        </div>
      )}
      <TextField
        label="var.own"
        placeholder={pick(`var.ownPh.${attribute}`)}
        maxLength={60}
        value={typedLabel}
        onChange={setTypedLabel}
        blocksSubmit={typedLabel.trim() !== ''}
        hint={typedLabel ? 'field.notTaken' : undefined}
        onKeyDown={onEnter(addTypedLabel)}
        right={
          <IconButton
            icon={<Plus size={22} />}
            label="var.add"
            tone="size-14 bg-emerald-tint text-emerald-deep"
            disabled={!typedLabel.trim()}
            onClick={addTypedLabel}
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
                  onChange={(typedQty) =>
                    onChange(value.map((row) => (row.label === label ? { label, qty: typedQty } : row)))
                  }
                />
              </div>
              <IconButton
                icon={<Trash2 size={18} />}
                label="crud.delete"
                onClick={() => removeLabel(label)}
              />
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
