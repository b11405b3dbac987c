import { readdirSync, readFileSync } from 'node:fs'
import type { Plugin } from 'vite'

type Leaf = [english: string, roman: string, urdu: string]
interface Tree {
  [key: string]: Leaf | Tree
}

const folder = new URL('../client/texts/', import.meta.url)
const helpFolder = new URL('../client/help/en/', import.meta.url)
const namesIn = (folder: URL) =>
  readdirSync(folder)
    .filter((file) => file.endsWith('.json'))
    .map((file) => file.slice(0, -'.json'.length))
    .sort()

// What only the website says: a quarter of all texts, and nothing that a counter waits for.
const isOfSite = (key: string) => /^(fguide|landing|pguide)\./.test(key)

/** The keys that stand in the code which is loaded before anybody has signed in. */
function findSignInKeys(): Set<string> {
  const folders = ['signin', 'kit'].map((name) => new URL(`../client/foundation/${name}/`, import.meta.url))
  const sources = folders.flatMap((place) =>
    readdirSync(place)
      .filter((name) => !name.includes('.test.'))
      .map((name) => readFileSync(new URL(name, place), 'utf8')),
  )
  return new Set(sources.join().match(/(?<=['"])\w+(\.\w+)+(?=['"])/g))
}

/**
 * Makes the dictionary in three packs: the few texts that a phone needs for its first screen, then all others of the shop,
 * then the website's. Each holds language after language instead of key after key, the keys as an indented list, and
 * nothing for a Roman Urdu text that reads as the English one: a fifth smaller when sent.
 * `virtual:help-topics` names the topics that have help notes, so that a screen knows them without loading any.
 */
export function textsPlugin(): Plugin {
  const packs: Record<string, () => (key: string) => boolean> = {
    'virtual:sign-in-texts': () => {
      const keys = findSignInKeys()
      return (key) => keys.has(key)
    },
    'virtual:texts': () => (key) => !isOfSite(key),
    'virtual:site-texts': () => isOfSite,
  }
  const helpTopics = 'virtual:help-topics'
  return {
    name: 'texts',
    resolveId: (id) => (id in packs || id === helpTopics ? `\0${id}` : undefined),
    load(id) {
      if (id === `\0${helpTopics}`) return `export default ${JSON.stringify(namesIn(helpFolder))}`
      const isInPack = packs[id.slice(1)]?.()
      if (!isInPack) return
      const tree: Tree = {}
      for (const name of namesIn(folder)) {
        const file = new URL(`${name}.json`, folder)
        this.addWatchFile(file.pathname)
        tree[name] = JSON.parse(readFileSync(file, 'utf8'))
      }
      // A template literal keeps the line breaks as they are; escaped ones would cost a kilobyte.
      const literal = packTexts(keep(tree, isInPack)).replace(/[\\`]|\$\{/g, '\\$&')
      return `export default \`${literal}\``
    },
  }
}

function keep(tree: Tree, isWanted: (key: string) => boolean, path = ''): Tree {
  const kept: Tree = {}
  for (const [name, value] of Object.entries(tree)) {
    if (Array.isArray(value)) {
      if (isWanted(path + name)) kept[name] = value
      continue
    }
    const below = keep(value, isWanted, `${path}${name}.`)
    if (Object.keys(below).length) kept[name] = below
  }
  return kept
}

function packTexts(tree: Tree): string {
  const keys: string[] = []
  const columns: [string[], string[], string[]] = [[], [], []]
  const walk = (node: Tree, depth: number) => {
    for (const [key, value] of Object.entries(node)) {
      keys.push(' '.repeat(depth) + key)
      if (!Array.isArray(value)) {
        walk(value, depth + 1)
        continue
      }
      const [english, roman, urdu] = value.map((text) => text.replaceAll('\n', '\v')) as Leaf
      columns[0].push(english)
      columns[1].push(roman === english ? '' : roman)
      columns[2].push(urdu)
    }
  }
  walk(tree, 0)
  return [keys, ...columns].map((lines) => lines.join('\n')).join('\f')
}
