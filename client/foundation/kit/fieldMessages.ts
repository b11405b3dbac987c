import { type FormEvent, useState } from 'react'
import { formatDate } from '../format/dates.ts'
import { digitsOnly } from '../format/numbers.ts'
import { type TextValue, withValues } from '../text/translator.ts'

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

/**
 * Shows under a field what is wrong with it, for example that it is empty. The browser's own message may be in another language
 * than the screen.
 */
export function useFieldMessage(value: unknown) {
  const [shownMessage, setShownMessage] = useState<{ message: TextValue; value: unknown }>()
  if (shownMessage && shownMessage.value !== value) setShownMessage(undefined)
  return {
    message: shownMessage?.message,
    onInvalid(event: FormEvent<Field>) {
      event.preventDefault()
      const field = event.currentTarget
      setShownMessage({ message: validationMessage(field), value })
      const fields = [...(field.form?.elements ?? [])] as Field[]
      if (fields.find((other) => other.willValidate && !other.validity.valid) === field) field.focus()
    },
  }
}

/**
 * Reports that digits were cut off because the number was too long. Otherwise a digit typed twice would leave a wrong number that
 * looks right.
 */
export function useTruncationNote(value: string) {
  const [truncatedValue, setTruncatedValue] = useState<string>()
  return {
    truncationError:
      truncatedValue !== undefined && truncatedValue === value ? ('field.tooManyDigits' as const) : undefined,
    detectTruncation: (typedText: string, keptText: string, storedValue: string) =>
      setTruncatedValue(digitsOnly(typedText).endsWith(digitsOnly(keptText)) ? undefined : storedValue),
  }
}

function validationMessage(field: Field): TextValue {
  const { validity, minLength, min, max, type } = field as HTMLInputElement
  const formatLimit = (limit: string) => (type === 'date' ? formatDate(limit) : limit)
  if (validity.valueMissing) return 'field.empty'
  if (validity.tooShort) return tooShortMessage(minLength)
  if (validity.rangeUnderflow) return withValues('field.from', { n: formatLimit(min) })
  if (validity.rangeOverflow) return tooLargeMessage(formatLimit(max))
  return 'field.wrong'
}

export const tooShortMessage = (minLength: number) => withValues('field.tooShort', { n: minLength })
export const tooLargeMessage = (limit: string) => withValues('field.upTo', { n: limit })
