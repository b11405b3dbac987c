import { Diff } from 'lucide-react'
import { currencySymbol, withCurrency } from '../format/money.ts'
import { typedAmount } from '../format/numbers.ts'
import { IconButton } from './Button.tsx'
import { useKeptCaret } from './caret.ts'
import { type FieldProps, LabelledInput } from './LabelledInput.tsx'

interface Props extends FieldProps {
  /** None for pieces, more than two for exchange rates. */
  decimals?: number
  /** It may be below 0. A phone's number pad may have no minus, so a button beside it turns the sign. */
  signed?: boolean
}

/**
 * A count, a rate or a percentage, grouped in thousands. Its value is what was typed without the commas, so it may be
 * empty: `Number(value)` is the number. Unlike the browser's number field it knows Urdu digits, and no mouse wheel changes it.
 */
export function NumberField({
  value,
  onChange,
  decimals = 2,
  signed = false,
  className = '',
  ...rest
}: Props) {
  const bare = (text: string) => {
    const number = (signed && /^\s*[-−]/.test(text) ? '-' : '') + typedAmount(text, decimals)
    return decimals ? number : number.replace('.', '')
  }
  const keepCaret = useKeptCaret(bare)
  return (
    <LabelledInput
      inputMode={decimals ? 'decimal' : 'numeric'}
      autoComplete="off"
      right={
        signed && (
          <IconButton
            icon={<Diff size={20} />}
            label={{ en: 'Plus or minus', roman: 'Plus ya minus', ur: 'پلس یا مائنس' }}
            tone="border border-line text-ink"
            onClick={() => onChange(value.startsWith('-') ? value.slice(1) : `-${value}`)}
          />
        )
      }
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
