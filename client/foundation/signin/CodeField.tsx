import { LabelledInput } from '../kit/index.ts'

/** The one-time code; a phone that receives it offers to fill it in. */
export function CodeField(props: { value: string; onChange: (code: string) => void; autoFocus?: boolean }) {
  return (
    <LabelledInput
      {...props}
      label="otp.code"
      inputMode="numeric"
      autoComplete="one-time-code"
      className="number"
      onChange={(event) => props.onChange(event.target.value.replace(/[^0-9]/g, '').slice(0, 6))}
    />
  )
}
