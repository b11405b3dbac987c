import { useId } from 'react'
import type { HelpTerm } from '../../help/terms.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { FieldLabel } from './LabelledInput.tsx'

interface Props<Value> {
  label?: TextValue
  /** The help term that the "?" button after the label explains. */
  help?: HelpTerm
  /** `screenReaderName`: the full name for screen readers, if many rows have the same choices. */
  options: readonly { value: Value; text: TextValue; screenReaderName?: string }[]
  value: Value | undefined
  onChange: (value: Value) => void
}

/** Chooses one of a few values that are all visible. */
export function SegmentedChoice<Value extends string | number | boolean>({
  label,
  help,
  options,
  value,
  onChange,
}: Props<Value>) {
  const { pick, cls, dir } = useUiLanguage()
  const labelId = useId()
  const choices = (
    <div role="group" aria-labelledby={label && labelId} dir={dir} className="flex flex-wrap gap-1">
      {options.map((option) => (
        <button
          key={String(option.value)}
          type="button"
          aria-label={option.screenReaderName}
          aria-pressed={option.value === value}
          onClick={() => onChange(option.value)}
          className={`choice min-h-11 min-w-min flex-1 basis-0 rounded-control px-1.5 font-semibold text-balance text-muted ${cls('sm')}`}
        >
          {/* Keep "/" with the word before it: at the start of an Urdu line, it would stand after the next word. */}
          {pick(option.text).replace(' /', '\u00a0/')}
        </button>
      ))}
    </div>
  )
  if (!label) return choices
  return (
    <div>
      <FieldLabel id={labelId} label={label} help={help} />
      {choices}
    </div>
  )
}
