import { useId, useState } from 'react'
import type { DeviceCategory } from '../../../contract/stock/values.ts'
import { foldDigits } from '../../foundation/format/index.ts'
import { ChoiceChips, NumberField, TextField, toggleValue } from '../../foundation/kit/index.ts'
import { buildTextKey } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import {
  hasValue,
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

export function SpecFields({ category, value, onChange, part }: Props) {
  function change(key: string, to: SpecValue) {
    const { [key]: _, ...others } = value
    onChange(hasValue(to) ? { ...others, [key]: to } : others)
  }
  return (
    <div className="grid grid-cols-2 items-end gap-3">
      {specFieldsFor(category, part).map((field) => (
        <div key={field.key} className={field.options ? 'col-span-2' : 'min-w-0'}>
          <Field field={field} value={value[field.key]} onChange={(to) => change(field.key, to)} />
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

const yesOrNo = [
  { value: true, text: 'devx.yes' },
  { value: false, text: 'devx.no' },
] as const

function Field({ field: { key, kind, options = [], optionKey, numeric }, value, onChange }: FieldProps) {
  const { pick } = useUiLanguage()
  const id = useId()
  // The text until the user leaves the field. Otherwise "6." would become the number 6 before he can type 6.7.
  const [typing, setTyping] = useState<string>()
  const names = { label: specLabel(key), help: specHelp(key) }
  const text = String(value ?? '')
  const store = (word: string) => {
    const isNumber = numeric && /^\d+\.?\d*$/.test(foldDigits(word).trim())
    onChange(isNumber ? Number(foldDigits(word)) : word)
  }
  const type = (word: string) => {
    setTyping(word)
    store(word)
  }
  const leave = () => setTyping(undefined)

  if (kind === 'text') {
    return <TextField {...names} id={id} dir="ltr" maxLength={80} value={text} onChange={onChange} />
  }
  if (kind === 'number') {
    return (
      <NumberField
        {...names}
        id={id}
        plain
        maxLength={12}
        value={text}
        onChange={(word) => onChange(word === '' || Number.isNaN(Number(word)) ? word : Number(word))}
      />
    )
  }
  if (kind === 'bool') {
    const chosen = typeof value === 'boolean' ? value : undefined
    return (
      <ChoiceChips
        {...names}
        options={yesOrNo}
        value={chosen}
        onChange={(is) => onChange(is === chosen ? '' : is)}
      />
    )
  }

  const chips = options.map((option) => ({
    value: option,
    text: optionKey ? buildTextKey(`${optionKey}.`, option) : { en: option },
  }))
  if (kind === 'multi') {
    const chosen = Array.isArray(value) ? value : []
    return (
      <ChoiceChips
        {...names}
        options={chips}
        value={chosen}
        onChange={(one) => onChange(toggleValue(chosen, one))}
      />
    )
  }
  return (
    <ChoiceChips {...names} options={chips} value={text} onChange={(one) => store(one === text ? '' : one)}>
      {kind === 'pick' && (
        <input
          dir="ltr"
          maxLength={40}
          aria-label={`${pick(names.label)}: ${pick('devx.otherPh')}`}
          placeholder={pick('devx.otherPh')}
          value={typing ?? (options.includes(text) ? '' : text)}
          onChange={({ target }) => type(target.value)}
          onBlur={leave}
          className="min-h-11 w-32 rounded-full border border-edge bg-surface px-3.5 font-semibold text-ink placeholder:font-normal placeholder:text-muted"
        />
      )}
    </ChoiceChips>
  )
}
