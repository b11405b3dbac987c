import { useState } from 'react'
import { formatCnic } from '../format/identity.ts'
import { digitsOnly } from '../format/numbers.ts'
import type { TextValue } from '../text/translator.ts'
import { useCaretRestoration } from './caret.ts'
import { useTruncationNote } from './fieldMessages.ts'
import { type FieldProps, LabelledInput } from './LabelledInput.tsx'

export function CnicField({
  value,
  onChange,
  error,
  help = 'common.cnic',
  onBlur,
  className = '',
  ...rest
}: FieldProps) {
  const { lengthError, markFieldLeft } = useDigitCheck(value, 13, 'field.badCnic')
  const keepCaret = useCaretRestoration(digitsOnly)
  const { truncationError, detectTruncation } = useTruncationNote(value)
  return (
    <LabelledInput
      inputMode="numeric"
      // Don't set `maxLength`: the browser would cut off a number that is pasted together with its label.
      placeholder="33100-1234567-1"
      {...rest}
      help={help}
      className={`number ${className}`}
      value={formatCnic(value)}
      error={error || lengthError || truncationError}
      onChange={(event) => {
        keepCaret(event)
        const cnic = formatCnic(event.target.value)
        detectTruncation(event.target.value, cnic, cnic)
        onChange(cnic)
      }}
      onBlur={(event) => {
        markFieldLeft()
        onBlur?.(event)
      }}
    />
  )
}

/** Reports an incomplete number after the user has left the field. */
export function useDigitCheck(value: string, requiredCount: number, message: TextValue) {
  const [hasLeftField, setHasLeftField] = useState(false)
  const digitCount = digitsOnly(value).length
  return {
    lengthError: hasLeftField && digitCount > 0 && digitCount !== requiredCount ? message : undefined,
    markFieldLeft: () => setHasLeftField(true),
  }
}
