import { importWithRetry } from '../connection/importWithRetry.ts'

export type Language = 'en' | 'roman' | 'ur'
export type Texts = Record<Language, string>

/** All texts by key. Languages that haven't loaded yet are empty. */
export const dictionary = new Map<string, Texts>()

const notYet = ''

/** Texts that the shop has replaced by its own words. */
export const shopWords = new Map<string, Texts>()

/** Adds the texts of a file that `scripts/texts-plugin.ts` has built. */
export function addTexts(pack: string) {
  const [languages = [], keys = [], ...columns] = pack.split('\f').map((lines) => lines.split('\v'))
  const path: string[] = []
  let row = 0
  keys.forEach((line, i) => {
    const key = line.trimStart()
    const depth = line.length - key.length
    path.length = depth
    path.push(key)
    // A key followed by more indented keys is a group. All others are texts.
    const next = keys[i + 1] ?? ''
    if (next.length - next.trimStart().length > depth) return
    const name = path.join('.')
    const texts = { en: notYet, roman: notYet, ur: notYet, ...dictionary.get(name) }
    languages.forEach((language, column) => {
      texts[language as Language] = columns[column]![row]!
    })
    dictionary.set(name, texts)
    row++
  })
}

const packs = {
  en: () => import('virtual:texts/en'),
  roman: () => import('virtual:texts/roman'),
  ur: () => import('virtual:texts/ur'),
}
const there = new Set<Language>()
const loading: { [Of in Language]?: Promise<void> } = {}

export function loadLanguage(language: Language): Promise<void> | undefined {
  if (there.has(language)) return
  loading[language] ??= importWithRetry(packs[language])
    .then((pack) => {
      addTexts(pack.default)
      there.add(language)
    })
    .finally(() => delete loading[language])
  return loading[language]
}
