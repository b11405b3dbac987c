import { TextField } from '../kit/index.ts'

/** The one-time code; a phone that receives it offers to fill it in. */
export function CodeField(props: { value: string; onChange: (code: string) => void; autoFocus?: boolean }) {
  return (
    <TextField
      {...props}
      label="otp.code"
      dir="ltr"
      inputMode="numeric"
      autoComplete="one-time-code"
      className="number"
      onChange={(typed) => props.onChange(typed.replace(/[^0-9]/g, '').slice(0, 6))}
    />
  )
}
