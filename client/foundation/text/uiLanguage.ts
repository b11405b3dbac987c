import { singular } from './singular.ts'
import {
  inLanguage,
  type Language,
  languageTags,
  resolveText,
  type TextValue,
  useLanguage,
} from './translator.ts'

export type SizeStep = 'sm' | 'md' | 'lg' | 'xl'

// Nastaliq letters stand small in their line: Urdu is one step larger.
const sizes: Record<SizeStep, { latin: string; urdu: string }> = {
  sm: { latin: 'text-xs', urdu: 'urdu text-sm' },
  md: { latin: 'text-sm', urdu: 'urdu text-[0.9375rem]' },
  lg: { latin: 'text-base', urdu: 'urdu text-lg' },
  xl: { latin: 'text-xl', urdu: 'urdu text-2xl' },
}

interface UiLanguage {
  ur: boolean
  roman: boolean
  /** The text of the current language. `count`: the number before it, behind which one person is no "people". */
  pick: (value: TextValue, count?: number | string | null) => string
  /** Size and face of a step in the current language. */
  cls: (step: SizeStep) => string
  dir: 'rtl' | 'ltr'
  /** For the attribute of that name. */
  lang: string
}

export const pickFrom = (language: Language, value: TextValue) => inLanguage(resolveText(value), language)

export function useUiLanguage(): UiLanguage {
  const language = useLanguage()
  const ur = language === 'ur'
  return {
    ur,
    roman: language === 'roman',
    pick(value, count) {
      const text = pickFrom(language, value)
      return String(count) === '1' && language === 'en' ? singular(text) : text
    },
    cls: (step) => (ur ? sizes[step].urdu : sizes[step].latin),
    dir: ur ? 'rtl' : 'ltr',
    lang: languageTags[language],
  }
}
