import signInTexts from 'virtual:sign-in-texts'

export type Language = 'en' | 'roman' | 'ur'
export type Texts = Record<Language, string>

/** The texts by their paths. Until `loadTexts` these are only what the sign-in screens say. */
export const dictionary = new Map<string, Texts>()
addTexts(signInTexts)

/** What the shop's screens say. */
export const loadTexts = async () => addTexts((await import('virtual:texts')).default)
/** What only the website says: its pages wait for it. */
export const loadSiteTexts = async () => addTexts((await import('virtual:site-texts')).default)

/** The packs are made by scripts/texts-plugin.ts. */
function addTexts(pack: string) {
  const [keys = [], english = [], roman = [], urdu = []] = pack
    .split('\f')
    .map((column) => column.split('\n'))
  const path: string[] = []
  let row = 0
  keys.forEach((line, i) => {
    const key = line.trimStart()
    const depth = line.length - key.length
    path.length = depth
    path.push(key)
    // A key followed by deeper ones is a group; all others are texts.
    const next = keys[i + 1] ?? ''
    if (next.length - next.trimStart().length > depth) return
    const read = (column: string[]) => (column[row] ?? '').replaceAll('\v', '\n')
    dictionary.set(path.join('.'), {
      en: read(english),
      roman: read(roman) || read(english),
      ur: read(urdu),
    })
    row++
  })
}
