import { readdirSync, readFileSync } from 'node:fs'
import type { Plugin } from 'vite'

type Leaf = [english: string, roman: string, urdu: string]
interface Tree {
  [key: string]: Leaf | Tree
}

const textsFolder = new URL('../client/texts/', import.meta.url)

const listTextNames = (textsFolder: URL) =>
  readdirSync(textsFolder)
    .filter((file) => file.endsWith('.json'))
    .map((file) => file.slice(0, -'.json'.length))
    .sort()

/**
 * For each guide, the keys of the texts that other screens need, too. All other texts of a guide are loaded only with the guide.
 * `pguide` is the printer guide, `fguide` the FBR guide.
 */
const guideKeysUsedElsewhere: Record<string, string[]> = { pguide: [], fguide: ['open', 'openHint'] }

const languages = ['en', 'roman', 'ur']

/**
 * A Vite plugin that creates modules with the client's texts: one for each language (`virtual:texts/ur`), and one for each guide
 * in all languages.
 */
export function textsPlugin(): Plugin {
  return {
    name: 'texts',
    resolveId: (id) => (id.startsWith('virtual:texts/') ? `\0${id}` : undefined),
    load(id) {
      if (!id.startsWith('\0virtual:texts/')) return
      const languageOrGuide = id.split('/')[1]!
      const isLanguage = languages.includes(languageOrGuide)
      const tree: Tree = {}
      for (const name of isLanguage ? listTextNames(textsFolder) : [languageOrGuide]) {
        const file = new URL(`${name}.json`, textsFolder)
        this.addWatchFile(file.pathname)
        const texts: Tree = JSON.parse(readFileSync(file, 'utf8'))
        const keys = (isLanguage && guideKeysUsedElsewhere[name]) || Object.keys(texts)
        if (keys.length) tree[name] = Object.fromEntries(keys.map((key) => [key, texts[key]!]))
      }
      // In a template literal, line breaks need no escaping. That saves a kilobyte.
      const literal = packTexts(tree, isLanguage ? [languageOrGuide] : languages).replace(
        /[\\`]|\$\{/g,
        '\\$&',
      )
      return `export default \`${literal}\``
    },
  }
}

/** Joins the languages, the keys and the texts into one string. In the client, `addTexts` splits it again. */
function packTexts(tree: Tree, wantedLanguages: string[]): string {
  const keys: string[] = []
  const leaves: Leaf[] = []
  const walk = (node: Tree, depth: number) => {
    for (const [key, value] of Object.entries(node)) {
      keys.push(' '.repeat(depth) + key)
      if (Array.isArray(value)) leaves.push(value)
      else walk(value, depth + 1)
    }
  }
  walk(tree, 0)
  const columns = wantedLanguages.map((language) =>
    leaves.map((texts) => texts[languages.indexOf(language)]!),
  )
  return [wantedLanguages, keys, ...columns].map((lines) => lines.join('\v')).join('\f')
}
