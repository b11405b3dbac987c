import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'

interface Props<Value> {
  options: readonly { value: Value; text: TextValue }[]
  value: Value | undefined
  onChange: (value: Value) => void
}

/** One of a few, all in sight. */
export function SegmentedChoice<Value extends string | number | boolean>({
  options,
  value,
  onChange,
}: Props<Value>) {
  const { pick, cls, dir } = useUiLanguage()
  return (
    <div
      role="group"
      dir={dir}
      className="flex flex-wrap gap-1 rounded-control border border-line bg-surface p-1"
    >
      {options.map((option) => (
        <button
          key={String(option.value)}
          type="button"
          aria-pressed={option.value === value}
          onClick={() => onChange(option.value)}
          className={`choice min-h-11 min-w-min flex-1 basis-0 rounded-[calc(var(--corner)-4px)] px-1.5 font-semibold text-balance border-0 text-muted ${cls('sm')}`}
        >
          {pick(option.text)}
        </button>
      ))}
    </div>
  )
}
