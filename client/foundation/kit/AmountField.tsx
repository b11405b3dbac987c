import { typedAmount } from '../format/numbers.ts'
import { LabelledInput, type LabelledInputProps } from './LabelledInput.tsx'

interface Props extends Omit<LabelledInputProps, 'value' | 'onChange'> {
  /** As typed, so that it may also be empty. `Number(value)` is the amount. */
  value: string
  onChange: (value: string) => void
  /** More than two for exchange rates. */
  decimals?: number
}

/** An amount of money. Unlike the browser's number field it knows Urdu digits, and no mouse wheel changes it. */
export const AmountField = ({ value, onChange, decimals, className = '', ...rest }: Props) => (
  <LabelledInput
    inputMode="decimal"
    autoComplete="off"
    {...rest}
    className={`number ${className}`}
    value={value}
    onChange={(event) => onChange(typedAmount(event.target.value, decimals))}
  />
)
