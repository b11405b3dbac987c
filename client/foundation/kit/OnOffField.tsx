import { useId } from 'react'
import type { HelpTerm } from '../../help/terms.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { HelpButton } from './HelpButton.tsx'
import { Text } from './Text.tsx'

interface Props {
  text: TextValue
  hint?: TextValue
  /** The help term that the "?" button explains. */
  help?: HelpTerm
  value: boolean
  onChange: (on: boolean) => void
  /** Shows a checkbox instead of a switch. Use it for a choice that only reveals more fields of the form. */
  asCheckbox?: boolean
}

/** A setting that is on or off. The whole row can be tapped, except for the "?" at its end. */
export function OnOffField({ text, hint, help, value, onChange, asCheckbox = false }: Props) {
  const id = useId()
  const input = (
    <input
      id={id}
      // Name the input after its text only. Otherwise the hint would be a part of the name.
      aria-labelledby={`${id}text`}
      type="checkbox"
      role={asCheckbox ? undefined : 'switch'}
      checked={value}
      onChange={({ target }) => onChange(target.checked)}
      className={asCheckbox ? 'size-6 shrink-0 accent-ink' : switchClass}
    />
  )
  return (
    <div className="flex items-center rounded-control border border-line bg-surface transition-colors hover:border-edge">
      <label
        htmlFor={id}
        className={`flex min-h-14 min-w-0 flex-1 cursor-pointer items-center gap-3 py-2 ps-4 ${help ? 'pe-3' : 'pe-4'}`}
      >
        {asCheckbox && input}
        <span className="min-w-0 flex-1">
          <span id={`${id}text`}>
            <Text text={text} bold />
          </span>
          {hint && <Text text={hint} size="sm" tone="muted" className="mt-0.5" />}
        </span>
        {!asCheckbox && input}
      </label>
      {help && (
        <span className="pe-3">
          <HelpButton term={help} size="sm" />
        </span>
      )}
    </div>
  )
}

const switchClass =
  'h-7 w-12 shrink-0 cursor-pointer appearance-none rounded-full bg-edge p-0.5 transition-colors before:block before:size-6 before:rounded-full before:bg-white before:shadow-card before:transition-[margin] checked:bg-emerald checked:before:ms-5'

interface SwitchProps extends Pick<Props, 'value' | 'onChange'> {
  /** The name for screen readers. */
  label: TextValue
  busy?: boolean
}

/** A switch without a text, for the heading of a card whose title explains it. */
export function Switch({ label, value, onChange, busy = false }: SwitchProps) {
  const { pick } = useUiLanguage()
  return (
    <label className="flex min-h-11 shrink-0 items-center">
      <input
        type="checkbox"
        role="switch"
        aria-label={pick(label)}
        aria-checked={value}
        aria-busy={busy}
        checked={value}
        onChange={({ target }) => busy || onChange(target.checked)}
        className={`${switchClass} ${busy ? 'animate-pulse' : ''}`}
      />
    </label>
  )
}

interface CheckboxProps extends Omit<Props, 'asCheckbox' | 'hint'> {
  disabled?: boolean
  /** Shows only the box, for example in a table. The text is for screen readers. */
  hidesText?: boolean
  testid?: string
}

/** A checkbox without a frame, for lists and for selecting rows. */
export function Checkbox({
  text,
  help,
  value,
  onChange,
  disabled,
  hidesText = false,
  testid,
}: CheckboxProps) {
  return (
    <span className="flex items-center gap-1">
      <label className="relative flex min-h-11 min-w-8 cursor-pointer items-center gap-3 has-disabled:cursor-default has-disabled:opacity-50">
        <input
          type="checkbox"
          checked={value}
          disabled={disabled}
          data-testid={testid}
          onChange={({ target }) => onChange(target.checked)}
          className="size-6 shrink-0 accent-ink"
        />
        <Text text={text} className={hidesText ? 'sr-only' : ''} />
      </label>
      {help && <HelpButton term={help} size="sm" />}
    </span>
  )
}
