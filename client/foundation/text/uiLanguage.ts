import { singular } from './singular.ts'
import { inLanguage, type Language, resolveText, type TextValue, useLanguage } from './translator.ts'

export type TextSize = 'sm' | 'md' | 'lg' | 'xl'

// The text sizes. Nastaliq letters are small for their font size, so Urdu is one step larger.
const sizeClasses: Record<TextSize, { latin: string; urdu: string }> = {
  sm: { latin: 'text-xs', urdu: 'urdu text-sm' },
  md: { latin: 'text-sm', urdu: 'urdu text-[0.9375rem]' },
  lg: { latin: 'text-base', urdu: 'urdu text-lg' },
  xl: { latin: 'text-xl', urdu: 'urdu text-2xl' },
}

interface UiLanguage {
  ur: boolean
  roman: boolean
  /** Returns the text in the current language. With `count`, an English plural after the number 1 becomes singular. */
  pick: (value: TextValue, count?: number | string | null) => string
  /** Returns the classes for the size and font of a text in the current language. */
  cls: (size: TextSize) => string
  dir: 'rtl' | 'ltr'
  /** The value of the `lang` attribute. */
  lang: string
}

export const pickInLanguage = (language: Language, value: TextValue) =>
  inLanguage(resolveText(value), language)

export function useUiLanguage(): UiLanguage {
  const language = useLanguage()
  const ur = language === 'ur'
  return {
    ur,
    roman: language === 'roman',
    pick(value, count) {
      const text = pickInLanguage(language, value)
      return String(count) === '1' && language === 'en' ? singular(text) : text
    },
    cls: (size) => (ur ? sizeClasses[size].urdu : sizeClasses[size].latin),
    dir: ur ? 'rtl' : 'ltr',
    lang: language === 'ur' ? 'ur' : 'en',
  }
}
