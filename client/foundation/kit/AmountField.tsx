import { typedAmount } from '../format/numbers.ts'
import { type FieldProps, LabelledInput } from './LabelledInput.tsx'

interface Props extends FieldProps {
  /** More than two for exchange rates. */
  decimals?: number
}

/**
 * An amount of money. Its value is what was typed, so it may be empty: `Number(value)` is the amount. Unlike the browser's
 * number field it knows Urdu digits, and no mouse wheel changes it.
 */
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
