/*
 * Draws one input for each technical detail that the category has, and reports every change as a
 * whole new set of details. The list of fields comes from `specFieldsFor`, and `SpecInput` chooses
 * the control by the field's kind. The values belong to the parent: an input passes its new value
 * to `changeSpec`, which builds the next set, and the parent hands that back as `value`. The only
 * state kept here is the text that is being typed into the free input of a `pick` field.
 */
import { useId, useState } from 'react'
import type { DeviceCategory } from '../../../contract/stock/values.ts'
import { foldDigits } from '../../foundation/format/index.ts'
import { ChoiceChips, NumberField, TextField, toggleValue } from '../../foundation/kit/index.ts'
import { buildTextKey } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import {
  isSpecFilled,
  type SpecField,
  type SpecPart,
  type Specs,
  type SpecValue,
  specFieldsFor,
  specHelp,
  specLabel,
} from './specs.ts'

interface Props {
  category: DeviceCategory
  value: Specs
  onChange: (specs: Specs) => void
  part?: SpecPart
}

/**
 * The input fields for a unit's technical details. `part`: only the most important ones (`common`), or only the others (`rest`).
 */
export function SpecFields({ category, value, onChange, part }: Props) {
  // Takes the old value out first and puts the new one back only if it is filled, so a cleared
  // detail loses its key. `false` and 0 count as filled and are kept.
  function changeSpec(key: string, newValue: SpecValue) {
    const { [key]: _, ...otherSpecs } = value
    onChange(isSpecFilled(newValue) ? { ...otherSpecs, [key]: newValue } : otherSpecs)
  }
  return (
    <div className="grid grid-cols-2 items-end gap-3">
      {specFieldsFor(category, part).map((field) => (
        <div key={field.key} className={field.options ? 'col-span-2' : 'min-w-0'}>
          <SpecInput
            field={field}
            value={value[field.key]}
            onChange={(newValue) => changeSpec(field.key, newValue)}
          />
        </div>
      ))}
    </div>
  )
}

interface FieldProps {
  field: SpecField
  value: SpecValue | undefined
  /** An empty text removes the value. */
  onChange: (value: SpecValue) => void
}

const yesNoOptions = [
  { value: true, text: 'devx.yes' },
  { value: false, text: 'devx.no' },
] as const

function SpecInput({ field: { key, kind, options = [], optionKey, numeric }, value, onChange }: FieldProps) {
  const { pick } = useUiLanguage()
  const id = useId()
  // The text until the user leaves the field. Otherwise "6." would become the number 6 before he can type 6.7.
  const [typedText, setTypedText] = useState<string>()
  const labelProps = { label: specLabel(key), help: specHelp(key) }
  // Options are strings, but a numeric detail is saved as a number. As text, a saved 14 matches
  // the option "14".
  const text = String(value ?? '')
  const changeValue = (word: string) => {
    // Only digits with at most one decimal point become a number: "14.5" is saved as 14.5, but
    // "15.6 inch" stays text. An empty text does not match either, so it is passed on and removes
    // the detail.
    const isNumber = numeric && /^\d+\.?\d*$/.test(foldDigits(word).trim())
    onChange(isNumber ? Number(foldDigits(word)) : word)
  }
  const handleTyping = (word: string) => {
    setTypedText(word)
    changeValue(word)
  }
  const handleBlur = () => setTypedText(undefined)

  if (kind === 'text') {
    return <TextField {...labelProps} id={id} dir="ltr" maxLength={80} value={text} onChange={onChange} />
  }
  // The empty text is handled first because `Number('')` is 0, which would be saved as a real
  // value.
  if (kind === 'number') {
    return (
      <NumberField
        {...labelProps}
        id={id}
        hidesSeparators
        maxLength={12}
        value={text}
        onChange={(word) => onChange(word === '' || Number.isNaN(Number(word)) ? word : Number(word))}
      />
    )
  }
  if (kind === 'bool') {
    // `undefined` means not answered, so neither chip is marked. That differs from `false`, which
    // marks "no".
    const chosenValue = typeof value === 'boolean' ? value : undefined
    return (
      <ChoiceChips
        {...labelProps}
        options={yesNoOptions}
        value={chosenValue}
        onChange={(tappedValue) => onChange(tappedValue === chosenValue ? '' : tappedValue)}
      />
    )
  }

  const chipOptions = options.map((option) => ({
    value: option,
    text: optionKey ? buildTextKey(`${optionKey}.`, option) : { en: option },
  }))
  // When the last option is tapped off, the list is empty. `isSpecFilled` treats that as no value,
  // and the key goes.
  if (kind === 'multi') {
    const chosenValue = Array.isArray(value) ? value : []
    return (
      <ChoiceChips
        {...labelProps}
        options={chipOptions}
        value={chosenValue}
        onChange={(tappedOption) => onChange(toggleValue(chosenValue, tappedOption))}
      />
    )
  }
  // Serves both `pick` and `select`; only `pick` gets the free input. That input stays empty while
  // the value is one of the options, because the chip already shows it.
  return (
    <ChoiceChips
      {...labelProps}
      options={chipOptions}
      value={text}
      onChange={(tappedOption) => changeValue(tappedOption === text ? '' : tappedOption)}
    >
      {kind === 'pick' && (
        <input
          dir="ltr"
          maxLength={40}
          aria-label={`${pick(labelProps.label)}: ${pick('devx.otherPh')}`}
          placeholder={pick('devx.otherPh')}
          value={typedText ?? (options.includes(text) ? '' : text)}
          onChange={({ target }) => handleTyping(target.value)}
          onBlur={handleBlur}
          className="min-h-11 w-32 rounded-full border border-edge bg-surface px-3.5 font-semibold text-ink placeholder:font-normal placeholder:text-muted"
        />
      )}
    </ChoiceChips>
  )
}
