import { useSyncExternalStore } from 'react'
import type { TextKey } from '../../texts/index.ts'
import { readTextFromLocalStorage, writeTextToLocalStorage } from '../connection/localStorage.ts'
import { dictionary, type Language, loadLanguage, type Texts } from './dictionary.ts'
import { stripInvisibleMarks } from './invisibleMarks.ts'
import { findShopText } from './shopTexts.ts'
import { applySingular } from './singular.ts'

export type { Language, Texts }

/** The languages in the order in which they are offered. */
export const uiLanguages: Language[] = ['en', 'ur', 'roman']
/** The short name of each language, in that language. */
export const languageNames: Record<Language, string> = { ur: 'اردو', roman: 'Roman', en: 'English' }

const isLanguage = (value: unknown): value is Language => uiLanguages.includes(value as Language)

// The language before the user has chosen one: Urdu if the device is set to Urdu, otherwise English.
const guessLanguage = (): Language => (navigator.language?.startsWith('ur') ? 'ur' : 'en')

const storedLanguage = readTextFromLocalStorage('locale')
let language = isLanguage(storedLanguage) ? storedLanguage : guessLanguage()
let textsVersion = 0
const listeners = new Set<() => void>()

/** Redraws all components that show texts. */
function redrawTexts() {
  textsVersion++
  document.documentElement.lang = language === 'ur' ? 'ur' : 'en'
  document.documentElement.dir = language === 'ur' ? 'rtl' : 'ltr'
  for (const listener of listeners) listener()
}

/** Looks up texts in all languages. An unknown key is returned as it is. Placeholders are not filled in. */
export const translator = {
  get language() {
    return language
  },
  lookup(key: string, textLanguage: Language = language): string {
    const texts = findShopText(key)
    return texts ? inLanguage(texts, textLanguage) : key
  },
  has: (key: string): boolean => dictionary.has(key),
  /** Adds or replaces a text in one language until the page is closed. */
  add(targetLanguage: Language, key: string, text: string) {
    const existingTexts = dictionary.get(key) ?? { en: key, roman: key, ur: key }
    dictionary.set(key, { ...existingTexts, [targetLanguage]: text })
  },
  redrawTexts,
}

/** Loads the texts of a language, and redraws the screen if it uses them. Returns false if they can't be loaded. */
export async function ensureLanguage(requestedLanguage: Language): Promise<boolean> {
  const pendingLoad = loadLanguage(requestedLanguage)
  try {
    await pendingLoad
  } catch {
    return false
  }
  if (pendingLoad && language === requestedLanguage) redrawTexts()
  return true
}

export function switchLanguage(newLanguage: Language) {
  language = newLanguage
  void ensureLanguage(newLanguage)
  writeTextToLocalStorage('locale', newLanguage)
  redrawTexts()
}

const onTextsChange = (listener: () => void) => {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
/** Returns the current language. The component is redrawn when the language or a text changes. */
export function useLanguage(): Language {
  useSyncExternalStore(onTextsChange, () => textsVersion)
  return language
}

/**
 * Returns a function that looks up a text for use outside the screen: in a message, a link or a file name. The text contains no
 * invisible direction marks.
 */
export const currentTranslator =
  () =>
  (key: string, values: Record<string, string | number> = {}) =>
    stripInvisibleMarks(fillIn(translator.lookup(key), values))

/**
 * A text that isn't in the dictionary: a typed name, or an answer of the server. If a language is missing, another one is shown.
 */
export type InlineText = { [Key in Language]?: string | null }
/** Returns the text in this language, or in another one that exists. */
export const inLanguage = (text: InlineText, language: Language): string =>
  text[language] || text.en || text.ur || text.roman || ''

/** The type of the text properties of all components in `foundation/kit`: a key of the dictionary, or an inline text. */
export type TextValue = TextKey | InlineText

export function resolveText(value: TextValue): InlineText {
  if (typeof value !== 'string') return value
  return findShopText(value) ?? { en: value, roman: value, ur: value }
}

/**
 * Builds a key from a prefix and a value of the server, such as a status. If a newer server sends a value that has no text, the
 * key itself is shown.
 */
export const buildTextKey = (prefix: string, value: string) => `${prefix}${value}` as TextKey

/** Returns a record's name in both scripts: `pick(nameOf(account))`. */
export const nameOf = ({ name, name_ur }: { name: string; name_ur?: string | null }): InlineText => ({
  en: name,
  ur: name_ur,
})

/** Fills in the placeholders of a text for the screen: `fillIn(pick('loan.days'), { n: 5 })`. */
export function fillIn(text: string, values: Record<string, string | number>): string {
  const isUrdu = /[\u0600-\u06FF]/.test(text)
  return applySingular(text, values).replace(
    /Rs\. \{\{\w+\}\}(?: – \{\{\w+\}\})?|\{\{\w+\}\}%?/g,
    (placeholder) => {
      const value = placeholder.replace(/\{\{(\w+)\}\}/g, (match, name) =>
        name in values ? `${values[name]}` : match,
      )
      return isUrdu && value !== placeholder ? isolateValue(value) : value
    },
  )
}

/**
 * Isolates a value in an Urdu text with direction marks, including "Rs." before and "%" after it. Otherwise a date or "Rs. 500"
 * would be reversed.
 */
function isolateValue(value: string): string {
  // Prevent line breaks inside an amount, date or number: its halves would be in the wrong order.
  const unbreakableValue = value.startsWith('Rs. ')
    ? value.replaceAll(' ', '\u00a0')
    : value.replace(/\w-(?=\d)/g, '$&\u2060')
  return `\u2068${unbreakableValue}\u2069`
}

/** Fills in the values in all languages, for properties that take a text: `error={withValues('field.upTo', { n: 60 })}`. */
export function withValues(key: TextKey, values: Record<string, string | number>): InlineText {
  const { en, roman, ur } = resolveText(key)
  return { en: fillIn(en ?? '', values), roman: fillIn(roman ?? '', values), ur: fillIn(ur ?? '', values) }
}
