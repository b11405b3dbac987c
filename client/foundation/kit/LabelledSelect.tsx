import { ChevronDown } from 'lucide-react'
import { useId } from 'react'
import type { Help } from '../../help/terms.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { FieldLabel, fieldBoxClass, fieldTextClass } from './LabelledInput.tsx'

interface Props<Value> {
  label: TextValue
  /** The help term that the "?" button after the label explains. */
  help?: Help
  options: readonly { value: Value; text: TextValue }[]
  value: Value | ''
  /** Called with an empty text if the user selects the empty choice. */
  onChange: (value: Value | '') => void
  /** The text of the empty choice. `null`: the user must choose one. */
  emptyChoiceText?: TextValue | null
  disabled?: boolean
}

/** Selects one value of a long list, with the browser's own control. */
export function LabelledSelect<Value extends string>({
  label,
  help,
  options,
  value,
  onChange,
  emptyChoiceText = { en: '—' },
  disabled,
}: Props<Value>) {
  const { pick } = useUiLanguage()
  const id = useId()
  return (
    <div>
      <FieldLabel htmlFor={id} label={label} help={help} />
      <div className="relative">
        <select
          id={id}
          value={value}
          disabled={disabled}
          onChange={(event) => onChange(event.target.value as Value | '')}
          className={`w-full appearance-none ps-4 pe-12 ${fieldBoxClass(false)} ${fieldTextClass}`}
        >
          {emptyChoiceText && <option value="">{pick(emptyChoiceText)}</option>}
          {options.map((option) => (
            <option key={option.value} value={option.value}>
              {pick(option.text)}
            </option>
          ))}
        </select>
        <ChevronDown
          size={20}
          className="pointer-events-none absolute end-4 top-1/2 -translate-y-1/2 text-muted"
        />
      </div>
    </div>
  )
}
