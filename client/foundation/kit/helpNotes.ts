import { readTextFromLocalStorage, writeTextToLocalStorage } from '../connection/localStorage.ts'
import { type Language, languageNames, translator } from '../text/translator.ts'

/* Loads the texts behind the "?" buttons when the user opens the first of them. */

const helpImports: Record<Language, () => Promise<{ default: Record<string, unknown> }>> = {
  ur: () => import('../../help/ur.ts'),
  roman: () => import('../../help/roman.ts'),
  en: () => import('../../help/en.ts'),
}

export const helpLanguages = (['ur', 'roman', 'en'] as const).map((code) => ({
  code,
  name: languageNames[code],
}))

const storageKey = 'veltora.helpLang'

/** The language in which the user last read an explanation. It can differ from the screen's language. */
export const readHelpLanguage = (): Language | undefined =>
  helpLanguages.find(({ code }) => code === readTextFromLocalStorage(storageKey))?.code

export const writeHelpLanguage = (language: Language) => void writeTextToLocalStorage(storageKey, language)

const loadedLanguages = new Set<Language>()
export const isHelpLoaded = (language: Language) => loadedLanguages.has(language)

export async function loadHelpTexts(language: Language): Promise<void> {
  if (loadedLanguages.has(language)) return
  const { default: files } = await helpImports[language]()
  for (const [file, texts] of Object.entries(files)) {
    const topic = file.slice(file.lastIndexOf('/') + 1, -'.json'.length)
    addHelpTexts(language, `help.${topic}`, texts)
  }
  loadedLanguages.add(language)
}

function addHelpTexts(language: Language, path: string, texts: unknown) {
  if (typeof texts === 'string') return translator.add(language, path, texts)
  for (const [key, value] of Object.entries(texts as object)) addHelpTexts(language, `${path}.${key}`, value)
}

// Matches amounts, phone numbers and calculations, which run from left to right even in Urdu sentences.
const numberPattern =
  /\*#\d+#|(?:Rs\. )?\d[\d,.]*(?: [+−×] (?:Rs\. )?\d[\d,.]*)+ = −?(?:Rs\. )?\d[\d,.]*|[+−]?Rs\. \d(?:[\d,.]*\d)?|\d+(?:[ -]\d{3,})+(?:-\d)?|[+−]\d[\d,]*/g

/**
 * Adds direction marks to an Urdu text, so that the browser shows amounts and English names in the right order. Also prevents a
 * line break after "Rs.".
 */
export const addDirectionMarks = (text: string) =>
  text.replace(numberPattern, '\u2066$&\u2069').replace(/[←،]/g, '$&\u200f').replaceAll('Rs. ', 'Rs.\u00a0')
