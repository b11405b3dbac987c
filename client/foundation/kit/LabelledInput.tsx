import { type ComponentPropsWithRef, type ReactNode, useId } from 'react'
import type { Help } from '../../help/terms.ts'
import { resolveText, type TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { useFieldMessage } from './fieldMessages.ts'
import { invalidFieldPattern } from './focusMissingField.ts'
import { HelpMark } from './HelpButton.tsx'
import { Text } from './Text.tsx'

export interface LabelledInputProps extends ComponentPropsWithRef<'input'> {
  label: TextValue
  error?: TextValue
  hint?: TextValue
  /** A currency or unit of measurement that is shown inside the field, before or after the text. */
  prefix?: string
  suffix?: string
  /** Shown next to the field. */
  right?: ReactNode
  /** The help term that the "?" button after the label explains. */
  help?: Help
  /** Shows the number that was read from the typed text, for example "45,000" while the user types "45000". */
  interpretedText?: string | undefined
  /** The typed text couldn't be understood, so the form can't be submitted. */
  blocksSubmit?: boolean
}

/** The properties of all fields that are based on `LabelledInput`. `onChange` receives the value instead of the event. */
export interface FieldProps extends Omit<LabelledInputProps, 'value' | 'onChange'> {
  value: string
  onChange: (value: string) => void
}

/** The base of all text fields. Forms use the specific ones: `TextField`, `AmountField` and so on. */
export function LabelledInput({
  label,
  error,
  hint,
  prefix,
  suffix,
  right,
  help,
  interpretedText,
  blocksSubmit = false,
  className = '',
  id,
  ...inputProps
}: LabelledInputProps) {
  const baseId = useId()
  const { en: labelText } = resolveText(label)
  const inputId = id ?? (labelText ? `in-${labelText.replace(/\W+/g, '-').toLowerCase()}` : baseId)
  const { ur, dir } = useUiLanguage()
  const isFreeText = ur && inputProps.dir === 'auto'
  // Check the letters of the text, because on an Urdu screen a text is still in English while its translation is loading.
  const isUrdu = (text: unknown) => /[\u0600-\u06ff]/.test(String(text))
  const hasUrdu = isFreeText && isUrdu(inputProps.value || inputProps.placeholder)
  const { message: validationMessage, onInvalid } = useFieldMessage(inputProps.value)
  const errorText = error || validationMessage
  const boxClass = fieldBoxClass(Boolean(errorText))
  const hasAffix = Boolean(prefix || suffix)
  // Use less padding, so that two dates or times fit side by side on a phone.
  const paddingClass =
    inputProps.type === 'date' || inputProps.type === 'time' ? 'px-3 text-[0.9375rem]!' : 'px-4'
  const field = (
    <input
      dir="ltr"
      {...inputProps}
      onInvalid={(event) => {
        onInvalid(event)
        inputProps.onInvalid?.(event)
      }}
      {...(blocksSubmit && { pattern: invalidFieldPattern })}
      // With `dir="auto"`, an empty field has no direction, so set the screen's.
      {...(isFreeText && !inputProps.value && { dir })}
      // Isolate an Urdu placeholder in a field for numbers: otherwise a number at its start would move to its end.
      {...(!isFreeText &&
        isUrdu(inputProps.placeholder) && { placeholder: `\u2067${inputProps.placeholder}\u2069` })}
      id={inputId}
      // Refer to the label by its id, because a sheet may contain a field with the same name as the page under it.
      aria-labelledby={`${baseId}label`}
      aria-invalid={errorText ? true : undefined}
      aria-describedby={errorText || hint ? `${baseId}note` : undefined}
      className={`w-full min-w-0 ${hasAffix ? 'self-stretch bg-transparent outline-none' : `${boxClass} ${paddingClass}`} ${fieldTextClass} ${hasUrdu ? 'urdu' : ''} ${className}`}
    />
  )
  return (
    <div>
      <FieldLabel id={`${baseId}label`} htmlFor={inputId} label={label} help={help} />
      <div className="flex items-center gap-2">
        <div className="relative w-full min-w-0">
          {hasAffix ? (
            <div dir="ltr" className={`flex w-full min-w-0 items-center gap-2 px-3.5 ${boxClass}`}>
              {prefix && <span className="shrink-0 font-semibold text-muted">{prefix}</span>}
              {field}
              {suffix && <span className="shrink-0 font-semibold text-muted">{suffix}</span>}
            </div>
          ) : (
            field
          )}
          {/* Show this text on the field's border, so that nothing moves while the user types. */}
          {interpretedText && (
            <span
              data-testid="read-as"
              className="pointer-events-none absolute end-3 -top-2.5 rounded-full border border-line bg-surface px-2 text-sm leading-5 font-bold text-emerald-deep"
            >
              <bdi className="number">{interpretedText}</bdi>
            </span>
          )}
        </div>
        {right}
      </div>
      <FieldNote id={`${baseId}note`} error={errorText} hint={hint} />
    </div>
  )
}

export const fieldTextClass =
  'text-lg font-semibold text-ink placeholder:font-normal placeholder:text-muted/85'

export const fieldBoxClass = (hasError: boolean) =>
  `min-h-14 rounded-control border bg-surface outline-none transition-colors focus-within:ring-2 focus:ring-2 disabled:opacity-60 ${
    hasError
      ? 'border-payable ring-payable/25'
      : 'border-edge ring-emerald/25 focus-within:border-emerald-deep'
  }`

interface LabelProps {
  id?: string
  /** Absent: the label belongs to a group of buttons. */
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
