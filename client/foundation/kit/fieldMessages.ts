import { type FormEvent, useState } from 'react'
import { formatDate } from '../format/dates.ts'
import { digitsOnly } from '../format/numbers.ts'
import type { InlineText } from '../text/translator.ts'

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

/**
 * What a field still wants when its form is sent (`required`, `minLength`, `min`, `max`). The browser would tell it in a
 * bubble, in its own language and face; this is told under the field, until its value changes.
 */
export function useFieldMessage(value: unknown) {
  const [told, setTold] = useState<{ message: InlineText; value: unknown }>()
  if (told && told.value !== value) setTold(undefined)
  return {
    message: told?.message,
    onInvalid(event: FormEvent<Field>) {
      event.preventDefault()
      const field = event.currentTarget
      setTold({ message: wishOf(field), value })
      const fields = [...(field.form?.elements ?? [])] as Field[]
      if (fields.find((other) => other.willValidate && !other.validity.valid) === field) field.focus()
    },
  }
}

/**
 * A number takes no more digits than it can have. Whoever typed one of them twice has another number before him, which looks
 * right: the field says so, until it changes.
 */
export function useCutNote(value: string) {
  const [cut, setCut] = useState<string>()
  return {
    cutNote: cut !== undefined && cut === value ? tooManyDigits : undefined,
    noteCut: (typed: string, kept: string, value: string) =>
      setCut(digitsOnly(typed).endsWith(digitsOnly(kept)) ? undefined : value),
  }
}

const tooManyDigits: InlineText = {
  en: 'That was a digit too many. Check the number',
  roman: 'Hindse zyada ho gaye. Number dobara dekhein',
  ur: 'ہندسے زیادہ ہو گئے۔ نمبر دوبارہ دیکھیں',
}

function wishOf(field: Field): InlineText {
  const { validity, minLength, min, max, type } = field as HTMLInputElement
  const written = (limit: string) => (type === 'date' ? formatDate(limit) : limit)
  if (validity.valueMissing) return empty
  if (validity.tooShort) return shorterThan(minLength)
  if (validity.rangeUnderflow) return atLeast(written(min))
  if (validity.rangeOverflow) return atMost(written(max))
  return wrong
}

const empty: InlineText = { en: 'Fill this in', roman: 'Yeh khana bharein', ur: 'یہ خانہ بھریں' }
const wrong: InlineText = { en: 'Check this again', roman: 'Isay dobara dekhein', ur: 'اسے دوبارہ دیکھیں' }
export const shorterThan = (least: number): InlineText => ({
  en: `At least ${least} characters`,
  roman: `Kam az kam ${least} harf likhein`,
  ur: `کم از کم ${least} حروف لکھیں`,
})
const atLeast = (limit: string): InlineText => ({
  en: `From ${limit} on`,
  roman: `${limit} ya us se aage`,
  ur: `\u2066${limit}\u2069 یا اس سے آگے`,
})
export const atMost = (limit: string): InlineText => ({
  en: `Up to ${limit} only`,
  roman: `Sirf ${limit} tak`,
  ur: `صرف \u2066${limit}\u2069 تک`,
})
