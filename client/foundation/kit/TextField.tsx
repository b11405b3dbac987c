import { type ComponentProps, useId } from 'react'
import { formatLongDate } from '../format/dates.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { useFieldMessage } from './fieldMessages.ts'
import { FieldLabel, FieldNote, type FieldProps, fieldBoxClass, LabelledInput } from './LabelledInput.tsx'

/** A field for text: names, notes, reasons. The direction follows its language; use `dir="ltr"` for codes. */
export const TextField = ({ onChange, ...rest }: FieldProps) => (
  <LabelledInput dir="auto" {...rest} onChange={(event) => onChange(event.target.value)} />
)

/**
 * A field for a date in the format YYYY-MM-DD, or empty. The chosen date is written out under the field, in place of the hint.
 */
export function DateField({ onChange, hint, ...rest }: FieldProps) {
  const { ur } = useUiLanguage()
  const note = rest.value ? { en: formatLongDate(rest.value.slice(0, 10), ur) } : hint
  return (
    <LabelledInput
      type="date"
      {...rest}
      {...(note && { hint: note })}
      onChange={(event) => onChange(event.target.value)}
    />
  )
}

/** A field for a time in the format `HH:MM`, with 24 hours. */
export const TimeField = (props: FieldProps) => <TextField type="time" dir="ltr" {...props} />

interface AreaProps
  extends Omit<ComponentProps<'textarea'>, 'value' | 'onChange'>,
    Pick<FieldProps, 'label' | 'help' | 'hint' | 'error' | 'value' | 'onChange'> {}

/** A field for several lines of text. Its height grows with the text. */
export function TextArea({ label, help, hint, error, value, onChange, className = '', ...rest }: AreaProps) {
  const id = useId()
  const { ur, dir } = useUiLanguage()
  const { message, onInvalid } = useFieldMessage(value)
  const errorText = error || message
  return (
    <div>
      <FieldLabel htmlFor={rest.id ?? id} label={label} help={help} />
      <textarea
        id={id}
        dir={value ? 'auto' : dir}
        rows={3}
        {...rest}
        value={value}
        aria-invalid={errorText ? true : undefined}
        aria-describedby={errorText || hint ? `${id}note` : undefined}
        onChange={(event) => onChange(event.target.value)}
        onInvalid={onInvalid}
        className={`block field-sizing-content max-h-80 min-h-28! w-full px-4 py-3 text-ink placeholder:text-muted ${fieldBoxClass(Boolean(errorText))} ${ur ? 'urdu' : ''} ${className}`}
      />
      <FieldNote id={`${id}note`} error={errorText} hint={hint} />
    </div>
  )
}
