import { ChevronDown } from 'lucide-react'
import { useId, useState } from 'react'
import { isLandline } from '../../../contract/typed/phones.ts'
import type { Help } from '../../help/terms.ts'
import { type Country, countries, countryByIso, countryName, pakistan } from '../format/countries.ts'
import { digitsOnly, foldDigits } from '../format/numbers.ts'
import {
  composePhone,
  countryOfNumber,
  isValidPhone,
  nationalPart,
  parseInternational,
} from '../format/phones.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { useFieldMessage, useTruncationNote } from './fieldMessages.ts'
import {
  FieldLabel,
  FieldNote,
  fieldBoxClass,
  fieldTextClass,
  type LabelledInputProps,
} from './LabelledInput.tsx'
import { useTypedText } from './typedText.ts'

interface Props extends Omit<LabelledInputProps, 'value' | 'onChange' | 'hint' | 'right'> {
  /** The stored format: 03001234567, +971501234567 or empty. */
  value: string
  onChange: (phone: string) => void
  /** `null` hides the "?" button. */
  help?: Help
  /** Also accepts landline numbers, for a shop's own phone. */
  allowsLandline?: boolean
}

/**
 * A field for a mobile number with its country. It understands pasted numbers in any format, and reports errors only after the
 * user has left the field.
 */
export function PhoneField({
  label,
  value,
  onChange,
  error,
  id,
  help = 'common.phone',
  allowsLandline = false,
  className = '',
  onBlur,
  placeholder = '3001234567',
  ...inputProps
}: Props) {
  const baseId = useId()
  const inputId = id ?? baseId
  const [country, setCountry] = useCountry(value)
  const [hasLeftField, setHasLeftField] = useState(false)
  const isPakistani = country === pakistan
  const nationalNumber = value && nationalPart(value)
  const typingState = useTypedText(value)
  const { truncationError, detectTruncation } = useTruncationNote(value)

  const handleTyping = (field: HTMLInputElement) => {
    const text = foldDigits(field.value).trim()
    const { phone, country: typedCountry } = parsePhone(text, country)
    setCountry(typedCountry)
    // If the text contains letters or too many digits, show the recognized number instead.
    const isFullyParsed = /^[+\d\s().-]*$/.test(text) && digitsOnly(text).endsWith(nationalPart(phone))
    if (isFullyParsed) typingState.storeText(field, phone)
    else typingState.stopEditing()
    detectTruncation(text, nationalPart(phone), phone)
    onChange(phone)
  }
  const changeCountry = (newCountry: Country) => {
    setCountry(newCountry)
    onChange(composePhone(newCountry, nationalNumber.slice(0, newCountry.max)))
  }

  const isValid = !nationalNumber || isValidPhone(value) || (allowsLandline && isLandline(value))
  const numberError =
    hasLeftField && !isValid ? (isPakistani ? 'field.badMobile' : 'field.badMobileIntl') : undefined
  const validation = useFieldMessage(value)
  const message = error || numberError || truncationError || validation.message
  return (
    <div>
      <FieldLabel id={`${baseId}label`} htmlFor={inputId} label={label} help={help} />
      <div dir="ltr" className={`flex overflow-hidden ${fieldBoxClass(Boolean(message))}`}>
        <CountryChoice
          labelId={`${baseId}label`}
          country={country}
          onChange={changeCountry}
          disabled={inputProps.disabled}
        />
        <input
          type="tel"
          inputMode="numeric"
          autoComplete="tel-national"
          onInvalid={validation.onInvalid}
          {...inputProps}
          id={inputId}
          value={typingState.text ?? nationalNumber}
          placeholder={isPakistani ? placeholder : country.example}
          aria-invalid={message ? true : undefined}
          aria-describedby={`${baseId}note`}
          onChange={(event) => handleTyping(event.target)}
          onBlur={(event) => {
            setHasLeftField(true)
            typingState.stopEditing()
            onBlur?.(event)
          }}
          className={`number w-full min-w-0 bg-transparent px-3 outline-none ${fieldTextClass} ${className}`}
        />
      </div>
      {message || isPakistani ? (
        <FieldNote id={`${baseId}note`} error={message} />
      ) : (
        <CountryHint id={`${baseId}note`} country={country} />
      )}
    </div>
  )
}

/** Reads a typed number. Unless it names a country, it belongs to the selected one. */
function parsePhone(text: string, selectedCountry: Country): { phone: string; country: Country } {
  const { country, national } = parseInternational(text) ?? { country: selectedCountry, national: text }
  return { phone: composePhone(country, national), country }
}

/**
 * Returns the selected country. A foreign number selects its own country. Canada and the United States share a calling code, so
 * there the user's choice stays.
 */
function useCountry(value: string) {
  const [country, setCountry] = useState(() => countryOfNumber(value))
  const [previousValue, setPreviousValue] = useState(value)
  if (value !== previousValue) {
    setPreviousValue(value)
    const numberCountry = countryOfNumber(value)
    if (value && numberCountry.dial !== country.dial) setCountry(numberCountry)
  }
  return [country, setCountry] as const
}

interface ChoiceProps {
  /** The id of the phone field's label, which also names the list of countries for screen readers. */
  labelId: string
  country: Country
  onChange: (country: Country) => void
  disabled?: boolean
}

/** Shows the calling code, with an invisible browser select on top of it. */
function CountryChoice({ labelId, country, onChange, disabled }: ChoiceProps) {
  const { ur, pick } = useUiLanguage()
  return (
    <span className="relative flex shrink-0 items-center gap-1 border-e border-line bg-ground ps-3 pe-2 has-focus-visible:bg-emerald-tint">
      <span data-testid="phone-dial" className="number text-lg font-semibold">
        +{country.dial}
      </span>
      <ChevronDown size={16} className="text-muted" />
      <select
        aria-label={pick('field.country')}
        aria-describedby={labelId}
        data-testid="phone-country"
        disabled={disabled}
        value={country.iso}
        onChange={(event) => onChange(countryByIso(event.target.value))}
        className="absolute inset-0 size-full cursor-pointer bg-surface text-ink opacity-0"
      >
        {countryList(ur ? 'ur' : 'en').map(({ iso, name }) => (
          <option key={iso} value={iso}>
            {name}
          </option>
        ))}
      </select>
    </span>
  )
}

const cachedCountryLists = new Map<string, { iso: string; name: string }[]>()

/**
 * Lists the 17 countries from which customers often call, then all others by name. `countries` begins with these 17.
 */
function countryList(language: 'ur' | 'en') {
  const cachedList = cachedCountryLists.get(language)
  if (cachedList) return cachedList
  const frequentCount = 17
  // A left-to-right mark keeps the code readable after an Urdu name.
  const directionMark = language === 'ur' ? '\u200e' : ''
  const allCountries = countries.map(({ iso, dial }) => ({
    iso,
    name: `${countryName(iso, language)}${directionMark} (+${dial})`,
  }))
  const { compare } = new Intl.Collator(language)
  const list = [
    ...allCountries.slice(0, frequentCount),
    ...allCountries.slice(frequentCount).sort((a, b) => compare(a.name, b.name)),
  ]
  cachedCountryLists.set(language, list)
  return list
}

function CountryHint({ id, country }: { id: string; country: Country }) {
  const { ur, pick, cls, dir } = useUiLanguage()
  return (
    <p id={id} dir={dir} data-testid="phone-country-hint" className={`mt-2 text-muted ${cls('sm')}`}>
      {countryName(country.iso, ur ? 'ur' : 'en')}
      {country.example && (
        <>
          {` · ${pick('field.mobileEg')} `}
          <span dir="ltr" className="number">{`+${country.dial} ${country.example}`}</span>
        </>
      )}
    </p>
  )
}
