import { Diff } from 'lucide-react'
import { parseAmount } from '../../../contract/typed/amounts.ts'
import { currencySymbol, withCurrency } from '../format/money.ts'
import type { TextValue } from '../text/translator.ts'
import { IconButton } from './Button.tsx'
import { tooLargeMessage } from './fieldMessages.ts'
import { type FieldProps, LabelledInput } from './LabelledInput.tsx'
import { useTypedText } from './typedText.ts'

interface Props extends FieldProps {
  /** The number of decimal places: 0 for pieces, more than 2 for exchange rates. */
  decimals?: number
  /** Allows negative numbers. Adds a button that changes the sign, because a phone's numeric keyboard may have no minus. */
  signed?: boolean
  /** Shows no thousands separators, for example for a year. */
  hidesSeparators?: boolean
  /** The default value. It returns if the user leaves the field empty. */
  fallbackValue?: string | undefined
  /** The highest value. A higher number gets an error, and is lowered when the user leaves the field. */
  maxValue?: number | undefined
  /** The message under the field if the text can't be read as a number. */
  invalidMessage?: TextValue
}

/**
 * A field for a count, a rate or a percentage. Its value is the number as text, or empty. Text that isn't a number blocks the
 * form.
 */
export function NumberField({
  value,
  onChange,
  decimals = 2,
  signed: allowsNegative = false,
  hidesSeparators = false,
  fallbackValue = '',
  maxValue = Infinity,
  invalidMessage = decimals ? 'field.badNumber' : 'field.notWhole',
  error,
  className = '',
  onFocus,
  onBlur,
  onKeyDown,
  onInvalid,
  ...rest
}: Props) {
  const typingState = useTypedText(value)
  const isUnreadable = value !== '' && Number.isNaN(Number(value))
  const isTooLarge = Number(value) > maxValue
  const ungroupedNumber = isTooLarge ? String(maxValue) : value.replace(invalidMark, '') || fallbackValue
  const formattedNumber = isUnreadable || hidesSeparators ? ungroupedNumber : groupDigits(ungroupedNumber)
  const affixes = [rest.prefix, rest.suffix].filter((affix) => affix !== undefined)
  const tooLargeError = isTooLarge ? tooLargeMessage(groupDigits(ungroupedNumber)) : undefined
  const isReadDifferently =
    typingState.text !== undefined && !isUnreadable && typingState.text !== formattedNumber
  return (
    <LabelledInput
      inputMode={decimals ? 'decimal' : 'numeric'}
      // If a barcode is scanned into a field with this attribute, `scanner.ts` removes it again.
      data-figure
      autoComplete="off"
      right={allowsNegative && <PlusMinusButton value={value} onChange={onChange} />}
      {...rest}
      blocksSubmit={isUnreadable || Boolean(rest.blocksSubmit)}
      error={isUnreadable && !typingState.isTyping ? invalidMessage : (tooLargeError ?? error)}
      interpretedText={isReadDifferently ? formattedNumber : undefined}
      className={`number ${className}`}
      value={typingState.text ?? formattedNumber}
      onChange={({ target }) => {
        const parsedValue = parseNumber(target.value, { decimals, signed: allowsNegative, affixes })
        typingState.storeText(target, parsedValue)
        onChange(parsedValue)
      }}
      onTouchStart={typingState.leaveTapsToBrowser}
      onMouseDown={typingState.keepSelectionAtFirstPress}
      onFocus={(event) => {
        // Show no thousands separators while the user edits the number. Otherwise he would have to move them after inserting a
        // digit.
        typingState.startEditing(event.target, ungroupedNumber)
        onFocus?.(event)
      }}
      onBlur={(event) => {
        typingState.stopEditing()
        onBlur?.(event)
      }}
      onInvalid={(event) => {
        typingState.allowErrors()
        onInvalid?.(event)
      }}
      onKeyDown={(event) => {
        if (event.key === 'Enter' && isUnreadable) typingState.allowErrors()
        else onKeyDown?.(event)
      }}
    />
  )
}

const PlusMinusButton = ({ value, onChange }: Pick<Props, 'value' | 'onChange'>) => (
  <IconButton
    icon={<Diff size={20} />}
    label="field.plusMinus"
    tone="border border-line text-ink"
    onClick={() => onChange(value.startsWith('-') ? value.slice(1) : `-${value}`)}
  />
)

interface NumberFormat {
  decimals: number
  signed: boolean
  /** Texts that may stand beside the number, such as "Rs." or "%". */
  affixes: string[]
}

/** Returns the typed number as the field's value. Text that isn't a number gets the `invalidMark`. */
function parseNumber(text: string, { decimals, signed: allowsNegative, affixes }: NumberFormat): string {
  if (!text.trim()) return ''
  const [, minusSign, textWithoutSign = ''] = /^\s*([-−])?(.*)$/s.exec(text) ?? []
  const textWithoutAffixes = affixes.reduce(
    (remainingText, affix) => remainingText.replace(affix, ''),
    textWithoutSign,
  )
  const number = parseAmount(textWithoutAffixes, decimals)
  if (number === undefined || (minusSign && !allowsNegative)) return text.trim() + invalidMark
  return `${minusSign ? '-' : ''}${number}`
}

/** An invisible character that marks text which isn't a valid number, so that no caller reads "25.000" as 25. */
const invalidMark = '\u2060'

const groupDigits = (value: string) =>
  value.replace(/\d+/, (digits) => digits.replace(/\B(?=(\d{3})+$)/g, ','))

/**
 * A field for money, with large digits and the currency, so that an extra zero is noticed. Use `compact` for two such fields side
 * by side.
 */
export function AmountField({ compact = false, className = '', ...rest }: Props & { compact?: boolean }) {
  const currencyProp = withCurrency('0').startsWith('0') ? 'suffix' : 'prefix'
  return (
    <NumberField
      {...{ [currencyProp]: currencySymbol() }}
      invalidMessage="field.badAmount"
      {...rest}
      className={`${compact ? '' : 'min-h-16 text-3xl! font-bold!'} ${className}`}
    />
  )
}
