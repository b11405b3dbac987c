import { type ComponentPropsWithRef, type ReactNode, useId } from 'react'
import type { Help } from '../../help/terms.ts'
import { resolveText, type TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { useFieldMessage } from './fieldMessages.ts'
import { neverMatches } from './focusMissingField.ts'
import { HelpMark } from './HelpButton.tsx'
import { Text } from './Text.tsx'

export interface LabelledInputProps extends ComponentPropsWithRef<'input'> {
  label: TextValue
  error?: TextValue
  hint?: TextValue
  /** A unit inside the field, before or after what is typed. */
  prefix?: string
  suffix?: string
  /** Stands beside the field. */
  right?: ReactNode
  /** A help term, for the "?" after the label. */
  help?: Help
  /** What is typed, as it was understood. */
  readAs?: string | undefined
  /** What is typed could not be understood: its form is not sent. */
  unread?: boolean
}

/** What all fields take that are made of it. They give their value, not the browser's event. */
export interface FieldProps extends Omit<LabelledInputProps, 'value' | 'onChange'> {
  value: string
  onChange: (value: string) => void
}

/** What every text field is made of. Forms take the field for their kind of value: `TextField`, `AmountField` and so on. */
export function LabelledInput({
  label,
  error,
  hint,
  prefix,
  suffix,
  right,
  help,
  readAs,
  unread = false,
  className = '',
  id,
  ...input
}: LabelledInputProps) {
  const own = useId()
  const { en: name } = resolveText(label)
  // The English texts may come after the reader's own.
  const inputId = id ?? (name ? `in-${name.replace(/\W+/g, '-').toLowerCase()}` : own)
  const { ur, dir } = useUiLanguage()
  const isWords = ur && input.dir === 'auto'
  const isUrdu = (text: unknown) => /[\u0600-\u06ff]/.test(String(text))
  const hasUrdu = isWords && isUrdu(input.value || input.placeholder)
  const { message, onInvalid } = useFieldMessage(input.value)
  const wrong = error || message
  const box = fieldBoxClass(Boolean(wrong))
  const hasUnit = Boolean(prefix || suffix)
  // Two dates or times stand side by side on a phone.
  const room = input.type === 'date' || input.type === 'time' ? 'px-3 text-[0.9375rem]!' : 'px-4'
  const field = (
    <input
      dir="ltr"
      {...input}
      onInvalid={(event) => {
        onInvalid(event)
        input.onInvalid?.(event)
      }}
      {...(unread && { pattern: neverMatches })}
      // Nothing typed yet has no direction of its own.
      {...(isWords && !input.value && { dir })}
      // In a field for figures an Urdu hint keeps its own direction: "15 digits" would stand at its end.
      {...(!isWords && isUrdu(input.placeholder) && { placeholder: `\u2067${input.placeholder}\u2069` })}
      id={inputId}
      // By its own id as well: a sheet may show a field of the same name as the page beneath.
      aria-labelledby={`${own}label`}
      aria-invalid={wrong ? true : undefined}
      aria-describedby={wrong || hint ? `${own}note` : undefined}
      className={`w-full min-w-0 ${hasUnit ? 'self-stretch bg-transparent outline-none' : `${box} ${room}`} ${fieldTextClass} ${hasUrdu ? 'urdu' : ''} ${className}`}
    />
  )
  return (
    <div>
      <FieldLabel id={`${own}label`} htmlFor={inputId} label={label} help={help} />
      <div className="flex items-center gap-2">
        <div className="relative w-full min-w-0">
          {hasUnit ? (
            <div dir="ltr" className={`flex w-full min-w-0 items-center gap-2 px-3.5 ${box}`}>
              {prefix && <span className="shrink-0 font-semibold text-muted">{prefix}</span>}
              {field}
              {suffix && <span className="shrink-0 font-semibold text-muted">{suffix}</span>}
            </div>
          ) : (
            field
          )}
          {/* On the frame: nothing moves while somebody types. */}
          {readAs && (
            <span
              data-testid="read-as"
              className="pointer-events-none absolute end-3 -top-2.5 rounded-full border border-line bg-surface px-2 text-sm leading-5 font-bold text-emerald-deep"
            >
              <bdi className="number">{readAs}</bdi>
            </span>
          )}
        </div>
        {right}
      </div>
      <FieldNote id={`${own}note`} error={wrong} hint={hint} />
    </div>
  )
}

export const fieldTextClass =
  'text-lg font-semibold text-ink placeholder:font-normal placeholder:text-muted/85'

/** The frame of a field, coloured by what is wrong with it. */
export const fieldBoxClass = (wrong: boolean) =>
  `min-h-14 rounded-control border bg-surface outline-none transition-colors focus-within:ring-2 focus:ring-2 disabled:opacity-60 ${
    wrong ? 'border-payable ring-payable/25' : 'border-edge ring-emerald/25 focus-within:border-emerald-deep'
  }`

interface LabelProps {
  id?: string
  /** None: the label names a group of buttons. */
  htmlFor?: string
  label: TextValue
  help?: Help
}

export function FieldLabel({ id, htmlFor, label, help }: LabelProps) {
  const { ur } = useUiLanguage()
  const text = <Text text={label} tone="muted" />
  return (
    <div
      data-label={typeof label === 'string' ? label : undefined}
      className={`flex min-h-7 items-center gap-0.5 ${ur ? 'mb-2' : 'mb-1'}`}
    >
      {htmlFor ? (
        <label id={id} htmlFor={htmlFor} className="min-w-0">
          {text}
        </label>
      ) : (
        <span id={id} className="min-w-0">
          {text}
        </span>
      )}
      <HelpMark help={help} />
    </div>
  )
}

export function FieldNote({ id, error, hint }: { id: string; error?: TextValue; hint?: TextValue }) {
  const { pick, cls, dir } = useUiLanguage()
  if (error) {
    return (
      <p id={id} dir={dir} className={`mt-2 font-semibold text-payable ${cls('sm')}`}>
        {pick(error)}
      </p>
    )
  }
  if (!hint) return null
  return (
    <div id={id} className="mt-2">
      <Text text={hint} size="sm" tone="muted" />
    </div>
  )
}
