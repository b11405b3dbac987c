import { Diff } from 'lucide-react'
import { parseAmount } from '../../../contract/typed/amounts.ts'
import { currencySymbol, withCurrency } from '../format/money.ts'
import type { TextValue } from '../text/translator.ts'
import { IconButton } from './Button.tsx'
import { tooLargeMessage } from './fieldMessages.ts'
import { type FieldProps, LabelledInput } from './LabelledInput.tsx'
import { useTypedText } from './typedText.ts'

interface Props extends FieldProps {
  /** None for pieces, more than two for exchange rates. */
  decimals?: number
  /** It may be below 0. A phone's number pad may have no minus, so a button beside it turns the sign. */
  signed?: boolean
  /** Without commas: a year has no thousands. */
  plain?: boolean
  /** What counts while nothing is typed. It stands there, can be erased, and is back when the field is left empty. */
  usual?: string | undefined
  /** More doesn't count, and the field says so. Once it is left it shows this, and not under the fingers. */
  most?: number | undefined
  /** Stands under the field when what was typed can't be read. */
  unclear?: TextValue
}

/**
 * A count, a rate or a percentage. Its value is the bare number, so `Number(value)` is what was meant, or empty. What can't be
 * read stays its value as it was typed, and the form is not sent with it. No mouse wheel changes it.
 */
export function NumberField({
  value,
  onChange,
  decimals = 2,
  signed = false,
  plain = false,
  usual = '',
  most = Infinity,
  unclear = decimals ? 'field.badNumber' : 'field.notWhole',
  error,
  className = '',
  onFocus,
  onBlur,
  onKeyDown,
  onInvalid,
  ...rest
}: Props) {
  const typed = useTypedText(value)
  const isUnread = value !== '' && Number.isNaN(Number(value))
  const isTooMuch = Number(value) > most
  const bare = isTooMuch ? String(most) : value.replace(noNumber, '') || usual
  const shown = isUnread || plain ? bare : grouped(bare)
  const storedAs = (text: string) => {
    if (!text.trim()) return ''
    const [, minus, written = ''] = /^\s*([-−])?(.*)$/s.exec(text) ?? []
    const units = [rest.prefix, rest.suffix].filter(Boolean) as string[]
    const number = parseAmount(
      units.reduce((left, unit) => left.replace(unit, ''), written),
      decimals,
    )
    return number === undefined || (minus && !signed)
      ? text.trim() + noNumber
      : `${minus ? '-' : ''}${number}`
  }
  return (
    <LabelledInput
      inputMode={decimals ? 'decimal' : 'numeric'}
      // No scanned code is meant for it.
      data-figure
      autoComplete="off"
      right={
        signed && (
          <IconButton
            icon={<Diff size={20} />}
            label="field.plusMinus"
            tone="border border-line text-ink"
            onClick={() => onChange(value.startsWith('-') ? value.slice(1) : `-${value}`)}
          />
        )
      }
      {...rest}
      unread={isUnread || Boolean(rest.unread)}
      error={isUnread && !typed.isBegun ? unclear : isTooMuch ? tooLargeMessage(grouped(bare)) : error}
      readAs={typed.text === undefined || isUnread || typed.text === shown ? undefined : shown}
      className={`number ${className}`}
      value={typed.text ?? shown}
      onChange={({ target }) => {
        const stored = storedAs(target.value)
        typed.keep(target, stored)
        onChange(stored)
      }}
      onMouseDown={typed.tap}
      onFocus={(event) => {
        // Without its commas: whoever puts a digit into the middle would have to move them.
        typed.begin(event.target, bare)
        onFocus?.(event)
      }}
      onBlur={(event) => {
        typed.end()
        onBlur?.(event)
      }}
      onInvalid={(event) => {
        typed.pause()
        onInvalid?.(event)
      }}
      onKeyDown={(event) => {
        if (event.key === 'Enter' && isUnread) typed.pause()
        else onKeyDown?.(event)
      }}
    />
  )
}

/** Unseen, behind what could not be read: "25.000" must be a 25 to nobody. */
const noNumber = '\u2060'

const grouped = (value: string) => value.replace(/\d+/, (whole) => whole.replace(/\B(?=(\d{3})+$)/g, ','))

/** Money: large and with its currency, so that a zero too many is seen. `compact` is for two side by side. */
export function AmountField({ compact = false, className = '', ...rest }: Props & { compact?: boolean }) {
  const side = withCurrency('0').startsWith('0') ? 'suffix' : 'prefix'
  return (
    <NumberField
      {...{ [side]: currencySymbol() }}
      unclear="field.badAmount"
      {...rest}
      className={`${compact ? '' : 'min-h-16 text-3xl! font-bold!'} ${className}`}
    />
  )
}
