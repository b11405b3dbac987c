import { type ChangeEvent, useLayoutEffect, useRef, useState } from 'react'
import { formatCnic } from '../format/identity.ts'
import { digitsOnly } from '../format/numbers.ts'
import type { TextValue } from '../text/translator.ts'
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
  const { wrong, leave } = useDigitCheck(value, 13, 'field.badCnic')
  const keepCaret = useDigitCaret()
  return (
    <LabelledInput
      inputMode="numeric"
      maxLength={15}
      placeholder="33100-1234567-1"
      {...rest}
      help={help}
      className={`number ${className}`}
      value={formatCnic(value)}
      error={error || wrong}
      onChange={(event) => {
        keepCaret(event)
        onChange(formatCnic(event.target.value))
      }}
      onBlur={(event) => {
        leave()
        onBlur?.(event)
      }}
    />
  )
}

/** Complains about a number that is begun but not complete, once its field was left. */
export function useDigitCheck(value: string, length: number, message: TextValue) {
  const [left, setLeft] = useState(false)
  const digits = digitsOnly(value).length
  return { wrong: left && digits > 0 && digits !== length ? message : undefined, leave: () => setLeft(true) }
}

/** Dashes come and go while a number is typed: the caret stays behind the digit it stood at. */
function useDigitCaret() {
  const typed = useRef<{ input: HTMLInputElement; digits: number }>(undefined)
  useLayoutEffect(() => {
    if (!typed.current) return
    const { input, digits } = typed.current
    typed.current = undefined
    let caret = 0
    for (let seen = 0; caret < input.value.length && seen < digits; caret++) {
      if (input.value[caret] !== '-') seen++
    }
    input.setSelectionRange(caret, caret)
  })
  return ({ target }: ChangeEvent<HTMLInputElement>) => {
    const before = target.value.slice(0, target.selectionStart ?? undefined)
    typed.current = { input: target, digits: digitsOnly(before).length }
  }
}
