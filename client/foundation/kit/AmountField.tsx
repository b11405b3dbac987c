import { foldDigits } from '../format/numbers.ts'
import { LabelledInput, type LabelledInputProps } from './LabelledInput.tsx'

interface Props extends Omit<LabelledInputProps, 'value' | 'onChange'> {
  /** As typed, so that it may also be empty. `Number(value)` is the amount. */
  value: string
  onChange: (value: string) => void
}

/** An amount of money. Unlike the browser's number field it knows Urdu digits, and no mouse wheel changes it. */
export const AmountField = ({ value, onChange, className = '', ...rest }: Props) => (
  <LabelledInput
    inputMode="decimal"
    autoComplete="off"
    {...rest}
    className={`number ${className}`}
    value={value}
    onChange={(event) => onChange(amountText(event.target.value))}
  />
)

/** What is left of a typed text as an amount: digits, and at most two decimals. */
export const amountText = (typed: string) =>
  foldDigits(typed)
    .replace('٫', '.')
    .replace(/[^0-9.]/g, '')
    .replace(/^\./, '0.')
    .match(/^\d*(\.\d{0,2})?/)![0]
