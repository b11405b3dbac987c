import { type FieldProps, LabelledInput } from './LabelledInput.tsx'

/** Words: names, notes, reasons. They run in the direction of their own script; `dir="ltr"` is for codes. */
export const TextField = ({ onChange, ...rest }: FieldProps) => (
  <LabelledInput dir="auto" {...rest} onChange={(event) => onChange(event.target.value)} />
)

/** A day, written YYYY-MM-DD, or nothing. */
export const DateField = ({ onChange, ...rest }: FieldProps) => (
  <LabelledInput type="date" {...rest} onChange={(event) => onChange(event.target.value)} />
)
