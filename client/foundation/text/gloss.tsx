import { splitLongWord } from '../../../contract/words/urdu.ts'
import type { TextKey } from '../../texts/index.ts'
import { useUiLanguage } from './uiLanguage.ts'

/** Urdu trade words that can follow an English label in brackets: "I will get (lene hain)". */
export const glossTerms = new Set([
  'lena / dena',
  'paise dein',
  'amanat',
  'amanat par',
  'amanat wapas',
  'bahar hai',
  'de diye',
  'dena',
  'dene baqi',
  'dene hain',
  'kaunsa phone',
  'khate mein rakhein',
  'kis dukaan ko',
  'kis dukaan ko amanat dein',
  'le liye',
  'lena',
  'lene baqi',
  'lene hain',
  'mil gaye',
  'paise lein',
  'purana hisaab',
  'udhaar diya',
  'unhon ne rakh liya',
  'wapas aa gaya',
  'wapas mila',
  'wapsi kab',
])

/** Splits a text such as "I will get (lene hain)" into its label and the Urdu trade word. */
export function splitGloss(text: string): { label: string; term?: string } {
  const [, label, term] = /^(.*\S) \(([^()]+)\)$/s.exec(text) ?? []
  return label && term && glossTerms.has(term) ? { label, term } : { label: text }
}

/** Shows a text such as "I will get (lene hain)", with the Urdu trade word smaller and lighter. */
export function GlossText({ text }: { text: string }) {
  const { label, term } = splitGloss(splitLongWord(text))
  if (!term) return label
  return (
    <>
      {label}{' '}
      <span data-gloss="" className="inline-block text-[0.82em] font-normal">
        ({term})
      </span>
    </>
  )
}

interface LabelExplanationProps {
  k: Extract<TextKey, `say.${string}`>
  /** Shows the line only in English, because the labels in Urdu and Roman Urdu already say the same. */
  englishOnly?: boolean
  className?: string
}

/** Shows one of the texts `say.…`, which explain a label in a shopkeeper's own words, on a line below it. */
export function LabelExplanation({ k: textKey, englishOnly = false, className = '' }: LabelExplanationProps) {
  const { ur, roman, pick, cls, dir } = useUiLanguage()
  if (englishOnly && (ur || roman)) return null
  return (
    <span
      data-say={textKey}
      dir={dir}
      className={`block ${ur ? cls('sm') : 'text-xs font-semibold'} ${className}`}
    >
      {pick(textKey)}
    </span>
  )
}
