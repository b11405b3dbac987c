import { useSyncExternalStore } from 'react'
import type { TextKey } from '../../texts/index.ts'
import { readText, writeText } from '../connection/localStorage.ts'
import { withCurrency } from '../format/money.ts'
import { dictionary, type Language, loadLanguage, type Texts } from './dictionary.ts'
import { stripInvisibleMarks } from './invisibleMarks.ts'
import { textOfShop } from './otherGoods.ts'
import { applySingular } from './singular.ts'

export type { Language, Texts }

/** The languages in the order of every language switch. */
export const uiLanguages: Language[] = ['ur', 'roman', 'en']
/** Each by its own name, short enough for a switch. */
export const languageNames: Record<Language, string> = { ur: 'اردو', roman: 'Roman', en: 'English' }

/** What tells a screen reader how to read it. Roman Urdu is no English. */
export const languageTags: Record<Language, string> = { ur: 'ur', roman: 'ur-Latn', en: 'en' }

const isLanguage = (value: unknown): value is Language => uiLanguages.includes(value as Language)

// Most phones in Pakistan run in English; one that runs in Urdu says what its owner reads.
const firstGuess = (): Language => (navigator.language?.startsWith('ur') ? 'ur' : 'en')

const stored = readText('locale')
let language = isLanguage(stored) ? stored : firstGuess()
let version = 0
const listeners = new Set<() => void>()

/** Makes every screen that shows texts draw again. */
function announce() {
  version++
  document.documentElement.lang = languageTags[language]
  document.documentElement.dir = language === 'ur' ? 'rtl' : 'ltr'
  for (const listener of listeners) listener()
}

/** The texts of all languages. A key that no one knows looks up as itself; placeholders come back untouched. */
export const translator = {
  get language() {
    return language
  },
  lookup(key: string, from: Language = language): string {
    const texts = textOfShop(key)
    return texts ? inLanguage(texts, from) : key
  },
  has: (key: string): boolean => dictionary.has(key),
  /** Adds or replaces one text of one language, for as long as the page lives. */
  add(to: Language, key: string, text: string) {
    const known = dictionary.get(key) ?? { en: key, roman: key, ur: key }
    dictionary.set(key, { ...known, [to]: text })
  },
  announce,
}

/** Brings the texts of a language, and onto the screen if it waits for them. False: they can't be had now. */
export async function ensureLanguage(wanted: Language): Promise<boolean> {
  const coming = loadLanguage(wanted)
  try {
    await coming
  } catch {
    return false
  }
  if (coming && language === wanted) announce()
  return true
}

export function switchLanguage(to: Language) {
  language = to
  void ensureLanguage(to)
  writeText('locale', to)
  announce()
}

const subscribe = (listener: () => void) => {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
/** The current language; the component draws again when it, or a text, changes. */
export function useLanguage(): Language {
  useSyncExternalStore(subscribe, () => version)
  return language
}

/**
 * The lookup of the current language, for screens that build keys themselves. It fills in the values as they are, without
 * the marks of `fill`: the one for texts that leave the screen in a message, a link or a file name.
 */
export const currentTranslator =
  () =>
  (key: string, values: Record<string, string | number> = {}) =>
    stripInvisibleMarks(fill(translator.lookup(key), values))

/** What is no text of the dictionary: a name that somebody typed, an answer of the server. A language left empty is read in another one. */
export type InlineText = { [Key in Language]?: string | null }
/** In this language, or else in one that there is. */
export const inLanguage = (text: InlineText, language: Language): string =>
  text[language] || text.en || text.ur || text.roman || ''

/** What every piece of the kit takes as a text. */
export type TextValue = TextKey | InlineText

export function resolveText(value: TextValue): InlineText {
  if (typeof value !== 'string') return value
  return textOfShop(value) ?? { en: value, roman: value, ur: value }
}

/**
 * A key completed with a value of the server, such as a status. The server may know values that this release has no
 * text for; those show their key, or whatever the screen chooses after `translator.has`.
 */
export const keyOf = (prefix: string, value: string) => `${prefix}${value}` as TextKey

/** The name that a shop gave something, in both scripts: `pick(nameOf(account))`. */
export const nameOf = ({ name, name_ur }: { name: string; name_ur?: string | null }): InlineText => ({
  en: name,
  ur: name_ur,
})

/** Fills the placeholders of a text for the screen: `fill(pick('loan.days'), { n: 5 })`. */
export function fill(text: string, values: Record<string, string | number>): string {
  // Among Urdu words a date or "Rs. 500" would read backwards: each value keeps a direction of its own, and its "%" with it.
  const isUrdu = /[\u0600-\u06FF]/.test(text)
  // "Rs." before an amount, or before a span of two, stands for the shop's own sign in its own place.
  return applySingular(text, values).replace(
    /Rs\. (\{\{\w+\}\}(?: – \{\{\w+\}\})?)|\{\{\w+\}\}%?/g,
    (hole, amount?: string) => {
      const filled = (amount ?? hole)
        .replace(/\{\{(\w+)\}\}/g, (one, name) => (name in values ? `${values[name]}` : one))
        // A span from one amount to the same one is that amount.
        .replace(/^(.+) – \1$/, '$1')
      if (filled === (amount ?? hole)) return hole
      const value = amount ? withCurrency(filled) : filled
      if (!isUrdu) return value
      // Nor does a line end within an amount, a date or a number: its halves would stand the wrong way round.
      const whole = amount ? value.replaceAll(' ', '\u00a0') : value.replace(/\w-(?=\d)/g, '$&\u2060')
      return `\u2068${whole}\u2069`
    },
  )
}

/** The same in every language, for what is told as a text: `error={withValues('field.upTo', { n: 60 })}`. */
export function withValues(key: TextKey, values: Record<string, string | number>): InlineText {
  const { en, roman, ur } = resolveText(key)
  return { en: fill(en ?? '', values), roman: fill(roman ?? '', values), ur: fill(ur ?? '', values) }
}
