import { TextField } from '../kit/index.ts'

/** The field for a one-time code. A phone that receives the code offers to fill it in. */
export function CodeField(props: { value: string; onChange: (code: string) => void; autoFocus?: boolean }) {
  return (
    <TextField
      {...props}
      label="otp.code"
      dir="ltr"
      inputMode="numeric"
      autoComplete="one-time-code"
      className="number"
      onChange={(text) => props.onChange(text.replace(/[^0-9]/g, '').slice(0, 6))}
    />
  )
}
