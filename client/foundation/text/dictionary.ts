import packed from 'virtual:texts'

export type Language = 'en' | 'roman' | 'ur'
export type Texts = Record<Language, string>

/** Every text by its path. The pack is made by scripts/texts-plugin.ts. */
export function unpackTexts(pack: string): Map<string, Texts> {
  const [keys = [], english = [], roman = [], urdu = []] = pack
    .split('\f')
    .map((column) => column.split('\n'))
  const texts = new Map<string, Texts>()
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
    texts.set(path.join('.'), { en: read(english), roman: read(roman) || read(english), ur: read(urdu) })
    row++
  })
  return texts
}

export const dictionary = unpackTexts(packed)

/** For a page that brings its own texts. */
export function addTexts(pack: string) {
  for (const [key, texts] of unpackTexts(pack)) dictionary.set(key, texts)
}
