import { type ReactNode, useId } from 'react'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { HelpMark } from './HelpButton.tsx'
import { FieldLabel } from './LabelledInput.tsx'

interface Props<Value> {
  label?: TextValue
  /** A help term, for the "?" after the label or, without one, after the last choice. */
  help?: ReactNode
  options: readonly { value: Value; text: TextValue }[]
  value: Value | undefined
  onChange: (value: Value) => void
}

/** One of many, as pills that flow over several lines. */
export function ChoiceChips<Value extends string | number>({
  label,
  help,
  options,
  value,
  onChange,
}: Props<Value>) {
  const { ur, pick, cls } = useUiLanguage()
  const labelId = useId()
  return (
    <div role="group" aria-labelledby={label && labelId}>
      {label && <FieldLabel id={labelId} label={label} help={help} />}
      <div className="flex flex-wrap items-center gap-1.5">
        {options.map((option) => (
          <button
            key={option.value}
            type="button"
            aria-pressed={option.value === value}
            onClick={() => onChange(option.value)}
            className={`min-h-11 rounded-full border px-3.5 font-semibold transition-colors ${ur ? cls('sm') : 'text-[13px]'} ${option.value === value ? 'border-ink bg-ink text-ground' : 'border-line bg-surface text-ink'}`}
          >
            {/* Of its own direction: "S24+" would read "+S24" on the Urdu screens. */}
            <bdi>{pick(option.text)}</bdi>
          </button>
        ))}
        {!label && <HelpMark help={help} />}
      </div>
    </div>
  )
}
