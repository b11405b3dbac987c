import { currencySymbol, withCurrency } from '../format/money.ts'
import { typedAmount } from '../format/numbers.ts'
import { useKeptCaret } from './caret.ts'
import { type FieldProps, LabelledInput } from './LabelledInput.tsx'

interface Props extends FieldProps {
  /** None for pieces, more than two for exchange rates. */
  decimals?: number
}

/**
 * A count, a rate or a percentage, grouped in thousands. Its value is what was typed without the commas, so it may be
 * empty: `Number(value)` is the number. Unlike the browser's number field it knows Urdu digits, and no mouse wheel changes it.
 */
export function NumberField({ value, onChange, decimals = 2, className = '', ...rest }: Props) {
  const bare = (text: string) => {
    const number = typedAmount(text, decimals)
    return decimals ? number : number.replace('.', '')
  }
  const keepCaret = useKeptCaret(bare)
  return (
    <LabelledInput
      inputMode={decimals ? 'decimal' : 'numeric'}
      autoComplete="off"
      {...rest}
      className={`number ${className}`}
      value={value.replace(/\d+/, (whole) => whole.replace(/\B(?=(\d{3})+$)/g, ','))}
      onChange={(event) => {
        keepCaret(event)
        onChange(bare(event.target.value))
      }}
    />
  )
}

/** Money: large and with its currency, so that a zero too many is seen. `compact` is for two side by side. */
export function AmountField({ compact = false, className = '', ...rest }: Props & { compact?: boolean }) {
  const side = withCurrency('0').startsWith('0') ? 'suffix' : 'prefix'
  return (
    <NumberField
      {...{ [side]: currencySymbol() }}
      {...rest}
      className={`${compact ? '' : 'min-h-16 text-3xl! font-bold!'} ${className}`}
    />
  )
}
