import { Check, X } from 'lucide-react'
import { type PropsWithChildren, type ReactNode, useEffect, useId, useRef } from 'react'
import type { Help, HelpTerm } from '../../help/terms.ts'
import { formatNumber } from '../format/numbers.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { HelpButton, HelpMark } from './HelpButton.tsx'
import { FieldLabel } from './LabelledInput.tsx'
import { Text } from './Text.tsx'

// Selected choices look the same everywhere, through the class `choice` in `theme.css`.

interface Choice<Value> {
  value: Value
  text: TextValue
  icon?: ReactNode
  /** The number of entries that match this choice. */
  count?: number
  /** The help term that the "?" button after this choice explains. */
  help?: HelpTerm | undefined
}

interface Props<Value, Option = Choice<Value>> {
  label?: TextValue
  /** The help term that the "?" button explains. The button is after the label or, without a label, after the last choice. */
  help?: Help
  options: readonly Option[]
  /** The chosen value, or a list of values if several can be chosen (see `toggleValue`). */
  value: Value | readonly Value[] | undefined
  onChange: (value: Value) => void
}

type ChoiceValue = string | number | boolean

const isChosen = (option: ChoiceValue, value: unknown) =>
  Array.isArray(value) ? value.includes(option) : option === value

/** Adds the tapped value to a list, or removes it. */
export const toggleValue = <Value,>(chosenValues: readonly Value[], tappedValue: Value) =>
  chosenValues.includes(tappedValue)
    ? chosenValues.filter((other) => other !== tappedValue)
    : [...chosenValues, tappedValue]

/** Chooses one or several values, shown as pills that wrap over several lines. `children` follow the last pill. */
export function ChoiceChips<Value extends ChoiceValue>({
  label,
  help,
  children,
  ...choiceProps
}: PropsWithChildren<Props<Value>>) {
  const labelId = useId()
  return (
    <div role="group" aria-labelledby={label && labelId}>
      {label && <FieldLabel id={labelId} label={label} help={help} />}
      <div className="flex flex-wrap items-center gap-1.5">
        <Chips {...choiceProps} helpAfterLast={!label && !children && help} />
        {children}
        {!label && children && <HelpMark help={help} />}
      </div>
    </div>
  )
}

/** Tabs in a single line, for parts of a page or kinds of a list. */
export const Tabs = <Value extends ChoiceValue>({ help, ...choiceProps }: Omit<Props<Value>, 'label'>) => (
  <ChipLine chosenValue={String(choiceProps.value)}>
    <Chips {...choiceProps} helpAfterLast={help} />
  </ChipLine>
)

/** A single line of chips that can be scrolled sideways on a phone. It scrolls to the selected chip. */
export function ChipLine({ chosenValue, children }: { chosenValue: string; children: ReactNode }) {
  const line = useRef<HTMLDivElement>(null)
  const lastScrollState = useRef('')
  useEffect(() => {
    // Scroll again when the line becomes longer: the chips' counts arrive later.
    const scrollState = `${chosenValue} ${line.current!.scrollWidth}`
    if (scrollState === lastScrollState.current) return
    lastScrollState.current = scrollState
    // If several lines scroll sideways together, scroll the container around them.
    const scroller = line.current!.parentElement!.closest('.sideways') ?? line.current!
    const chip = line
      .current!.querySelector('[aria-pressed=true], [aria-current=page]')
      ?.getBoundingClientRect()
    const { x, width } = scroller.getBoundingClientRect()
    if (chip) scroller.scrollLeft += chip.x + chip.width / 2 - (x + width / 2)
  })
  return (
    <div ref={line} role="group" className="sideways -mt-0.5 flex items-center gap-1.5 py-0.5 wide:flex-wrap">
      {children}
    </div>
  )
}

const pillClass = 'choice inline-flex min-h-11 items-center gap-1.5 rounded-full px-3.5 font-semibold'

/** The "?" after the last chip moves to the next line only together with this chip. */
function Chips<Value extends ChoiceValue>({
  options,
  value,
  onChange,
  helpAfterLast,
}: Props<Value> & { helpAfterLast: Help }) {
  const { ur, pick, cls } = useUiLanguage()
  const renderChip = (option: Choice<Value>) => (
    <button
      key={String(option.value)}
      type="button"
      aria-pressed={isChosen(option.value, value)}
      onClick={() => onChange(option.value)}
      className={`${pillClass} ${ur ? cls('sm') : 'text-[0.8125rem]'}`}
    >
      {option.icon}
      {/* Isolate the text direction: on Urdu screens, "S24+" would be shown as "+S24". */}
      <bdi>{pick(option.text)}</bdi>
      {option.count !== undefined && (
        <>
          {' '}
          <span className="number text-xs text-muted">{formatNumber(option.count)}</span>
        </>
      )}
    </button>
  )
  return options.map((option, index) => {
    const help = option.help ?? (index === options.length - 1 && helpAfterLast)
    return help ? (
      <span key={String(option.value)} className="inline-flex items-center">
        {renderChip(option)}
        <HelpMark help={help} />
      </span>
    ) : (
      renderChip(option)
    )
  })
}

/** An active filter. A tap removes it. Screen readers say "Remove" before the filter's name. */
export function FilterChip({ text, onRemove }: { text: TextValue; onRemove: () => void }) {
  const { ur, pick, cls } = useUiLanguage()
  return (
    <button
      type="button"
      aria-pressed
      aria-label={`${pick('sfx.remove')} ${pick(text)}`}
      onClick={onRemove}
      className={`${pillClass} ${ur ? cls('sm') : 'text-[0.8125rem]'}`}
    >
      <bdi>{pick(text)}</bdi>
      <X size={16} className="shrink-0" />
    </button>
  )
}

interface CardChoice<Value> extends Omit<Choice<Value>, 'count'> {
  hint?: TextValue
  /** Shown under the explanation. */
  more?: ReactNode
  /** The help term that the "?" button explains. */
  help?: HelpTerm
}

const gridClasses = {
  1: 'grid-cols-1',
  2: 'two-across',
  3: 'three-across',
  5: 'grid-cols-2 wide:grid-cols-5',
}

/** Choices with an icon or an explanation: wide cards in one or two columns, or small tiles in three to five. */
export function ChoiceCards<Value extends ChoiceValue>({
  label,
  help,
  options,
  value,
  onChange,
  columns = 1,
}: Props<Value, CardChoice<Value>> & { columns?: keyof typeof gridClasses }) {
  const labelId = useId()
  const isTile = columns > 2
  const align = isTile ? 'center' : 'start'
  return (
    <div role="group" aria-labelledby={label && labelId}>
      {label && <FieldLabel id={labelId} label={label} help={help} />}
      <div className={`grid gap-2 ${gridClasses[columns]}`}>
        {options.map((option) => {
          const isSelected = isChosen(option.value, value)
          return (
            <div key={String(option.value)} className="relative">
              <button
                type="button"
                aria-pressed={isSelected}
                onClick={() => onChange(option.value)}
                className={`choice flex size-full items-center rounded-control text-start ${isTile ? 'min-h-18 flex-col justify-center gap-1 px-1 py-2' : `min-h-12 gap-2.5 ps-3.5 ${option.help ? 'pe-7' : 'pe-3.5'} ${option.hint ? 'py-3.5' : 'py-1.5'}`}`}
              >
                {option.icon}
                <span className={`min-w-0 space-y-1 ${isTile ? '' : 'flex-1'}`}>
                  <Text
                    text={option.text}
                    size={columns === 1 ? 'lg' : isTile ? 'sm' : 'md'}
                    align={align}
                    bold
                    // In bold Urdu, the letters of a second line would touch the first line.
                    className="rtl:leading-[2.4]"
                  />
                  {option.hint && (
                    <Text text={option.hint} size={columns === 1 ? 'md' : 'sm'} align={align} tone="muted" />
                  )}
                  {option.more}
                </span>
                {!isTile && !option.help && (
                  <Check size={18} className={`shrink-0 ${isSelected ? '' : 'invisible'}`} />
                )}
              </button>
              {option.help && (
                <span className="absolute end-1 top-1 flex">
                  <HelpButton term={option.help} size="sm" />
                </span>
              )}
            </div>
          )
        })}
      </div>
    </div>
  )
}
