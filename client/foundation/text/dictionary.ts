import { importWithRetry } from '../connection/importWithRetry.ts'

export type Language = 'en' | 'roman' | 'ur'
export type Texts = Record<Language, string>

/** All texts by key. Languages that haven't loaded yet are empty. */
export const dictionary = new Map<string, Texts>()

const missingText = ''

/** Texts that the shop has replaced by its own words. */
export const shopWords = new Map<string, Texts>()

/**
 * Adds the texts of a file that `scripts/texts-plugin.ts` has built. Its columns are separated by form feeds, and their lines by
 * vertical tabs: first the languages, then the keys, then the texts of each language.
 */
export function addTexts(pack: string) {
  const [languages = [], keys = [], ...columns] = pack.split('\f').map((lines) => lines.split('\v'))
  const keyPath: string[] = []
  let textIndex = 0
  keys.forEach((line, index) => {
    const key = line.trimStart()
    const depth = line.length - key.length
    keyPath.length = depth
    keyPath.push(key)
    // A key followed by more indented keys is a group. All others are texts.
    const nextLine = keys[index + 1] ?? ''
    if (nextLine.length - nextLine.trimStart().length > depth) return
    const name = keyPath.join('.')
    const texts = { en: missingText, roman: missingText, ur: missingText, ...dictionary.get(name) }
    languages.forEach((language, languageIndex) => {
      texts[language as Language] = columns[languageIndex]![textIndex]!
    })
    dictionary.set(name, texts)
    textIndex++
  })
}

const packLoaders = {
  en: () => import('virtual:texts/en'),
  roman: () => import('virtual:texts/roman'),
  ur: () => import('virtual:texts/ur'),
}
const loadedLanguages = new Set<Language>()
const pendingLoads: { [Key in Language]?: Promise<void> } = {}

export function loadLanguage(language: Language): Promise<void> | undefined {
  if (loadedLanguages.has(language)) return
  pendingLoads[language] ??= importWithRetry(packLoaders[language])
    .then((pack) => {
      addTexts(pack.default)
      loadedLanguages.add(language)
    })
    .finally(() => delete pendingLoads[language])
  return pendingLoads[language]
}
