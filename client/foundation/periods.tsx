import { useEffect, useState } from 'react'
import type { Day } from '../../contract/days.ts'
import { formatDayAndMonth } from './format/dates.ts'
import { clampRange, localDate } from './format/index.ts'
import { ChipLine, HelpButton } from './kit/index.ts'
import type { TextValue } from './text/translator.ts'
import { useUiLanguage } from './text/uiLanguage.ts'
import { useToday } from './today.ts'

/** A period in days of the shop. It includes both ends, and never reaches beyond today. */
export interface DateRange {
  from: Day
  to: Day
  /** Set if the user has chosen a period such as "today". Its days change at midnight. */
  name?: Preset
}

const presets = {
  today: (today) => ({ from: today, to: today }),
  yesterday: () => ({ from: localDate(-1), to: localDate(-1) }),
  week: (today) => ({ from: localDate(-6), to: today }),
  month: (today) => ({ from: `${today.slice(0, 7)}-01`, to: today }),
} satisfies Record<string, (today: Day) => DateRange>
type Preset = keyof typeof presets
type PeriodPreset = Preset | 'custom'

export const rangeOfPreset = (name: Preset): DateRange => ({ ...presets[name](localDate()), name })

export function presetOfRange({ from, to }: DateRange): PeriodPreset {
  const matchesRange = (preset: Preset) => {
    const range = rangeOfPreset(preset)
    return range.from === from && range.to === to
  }
  return (Object.keys(presets) as Preset[]).find(matchesRange) ?? 'custom'
}

/** Updates the period in a screen's state at midnight: `useCurrentPeriodState(useState(() => rangeOfPreset('month')))`. */
export function useCurrentPeriodState<SetPeriod>([period, setPeriod]: [DateRange, SetPeriod]) {
  useToday()
  return [period.name ? rangeOfPreset(period.name) : period, setPeriod] as const
}

/** Returns the period as a query for the server's reports and exports. */
export const rangeQuery = ({ from, to }: DateRange) => `date_from=${from}&date_to=${to}` as const

const choices: { preset: PeriodPreset; text: TextValue }[] = [
  { preset: 'today', text: 'counter.today' },
  { preset: 'yesterday', text: 'counter.yesterday' },
  { preset: 'week', text: 'counter.week' },
  { preset: 'month', text: 'counter.thisMonth' },
  { preset: 'custom', text: 'counter.fromTo' },
]

interface Props {
  value: DateRange
  onChange: (range: DateRange) => void
  size?: 'sm' | 'md'
}

export function PeriodPicker({ value, onChange, size = 'md' }: Props) {
  const { ur, pick, dir } = useUiLanguage()
  const [showsDateFields, setShowsDateFields] = useState(presetOfRange(value) === 'custom')
  const chosenPreset = showsDateFields ? 'custom' : presetOfRange(value)

  const choose = (preset: PeriodPreset) => {
    setShowsDateFields(preset === 'custom')
    if (preset !== 'custom') onChange(rangeOfPreset(preset))
  }
  return (
    <div dir={dir} className="space-y-2">
      <ChipLine chosenValue={chosenPreset}>
        {choices.map(({ preset, text }) => (
          <button
            key={preset}
            type="button"
            aria-pressed={preset === chosenPreset}
            onClick={() => choose(preset)}
            className={`choice rounded-full font-semibold ${size === 'sm' ? 'min-h-9' : 'min-h-11'} ${ur ? 'urdu px-4 text-sm leading-[1.8]' : 'px-3 text-[0.8125rem]'}`}
          >
            {pick(text)}
          </button>
        ))}
        <HelpButton term="common.period" />
      </ChipLine>
      {showsDateFields && <PeriodDateFields value={value} onChange={onChange} />}
    </div>
  )
}

/** The first and the last day, as two fields. */
export const PeriodDateFields = ({ value, onChange }: Pick<Props, 'value' | 'onChange'>) => (
  <div dir="ltr" className="flex items-center gap-2 text-muted">
    <PeriodDateField
      label="from"
      value={value.from}
      max={value.to}
      onPick={(from) => onChange(clampRange(from, value.to))}
    />
    →
    <PeriodDateField
      label="to"
      value={value.to}
      min={value.from}
      max={useToday()}
      onPick={(to) => onChange(clampRange(value.from, to, 'to'))}
    />
  </div>
)

interface DateFieldProps {
  label: string
  value: Day
  min?: Day
  max: Day
  onPick: (day: Day) => void
}

const earliestDay = '2000-01-01'

/** A date field whose value is applied immediately, without a form. */
export function PeriodDateField({ label, value, min = earliestDay, max, onPick }: DateFieldProps) {
  // Wait a second before applying a date outside the limits, because the user may still be typing: on the way to the 15th, the
  // field contains the 1st.
  const [typedDay, setTypedDay] = useState<Day>()
  useEffect(() => {
    if (!typedDay || typedDay < earliestDay) return
    const timer = setTimeout(() => {
      setTypedDay(undefined)
      onPick(typedDay)
    }, 1000)
    return () => clearTimeout(timer)
  })
  const day = typedDay ?? value
  return (
    <span dir="ltr" className="relative min-w-0 flex-1">
      <input
        type="date"
        aria-label={label}
        min={min}
        max={max}
        value={day}
        onBlur={() => typedDay && typedDay < earliestDay && setTypedDay(undefined)}
        onChange={({ target }) => {
          if (!target.value) return
          setTypedDay(target.validity.valid ? undefined : target.value)
          if (target.validity.valid) onPick(target.value)
        }}
        className="number block min-h-11 w-full rounded-control border border-line bg-surface px-2 pt-0.5 pb-[0.9375rem] text-[0.9375rem] text-ink outline-none focus:border-emerald focus:ring-2 focus:ring-emerald/25"
      />
      {/* The field uses the browser's own date format, in which 05/01 may be the 1st of May. So also show the month's name. */}
      <span
        aria-hidden
        className="number pointer-events-none absolute bottom-1 start-2 text-[0.6875rem] leading-none text-muted"
      >
        {formatDayAndMonth(day)}
      </span>
    </span>
  )
}
