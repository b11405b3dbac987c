import { readdirSync, readFileSync } from 'node:fs'
import type { Plugin } from 'vite'

type Leaf = [english: string, roman: string, urdu: string]
interface Tree {
  [key: string]: Leaf | Tree
}

const folder = new URL('../client/texts/', import.meta.url)

const namesIn = (folder: URL) =>
  readdirSync(folder)
    .filter((file) => file.endsWith('.json'))
    .map((file) => file.slice(0, -'.json'.length))
    .sort()

/**
 * The guides bring their own texts, as `virtual:texts/pguide` and `virtual:texts/fguide`. Named here are the few that
 * the shop's own screens show.
 */
const apart: Record<string, string[]> = { pguide: [], fguide: ['open', 'openHint'] }

/**
 * Makes the module `virtual:texts`, the packed dictionary: language after language instead of key after key, the
 * keys as an indented list, and nothing for a Roman Urdu text that reads as the English one: a fifth smaller when sent.
 */
export function textsPlugin(): Plugin {
  return {
    name: 'texts',
    resolveId: (id) => (id.startsWith('virtual:texts') ? `\0${id}` : undefined),
    load(id) {
      if (!id.startsWith('\0virtual:texts')) return
      const [, only] = id.split('/')
      const tree: Tree = {}
      for (const name of only ? [only] : namesIn(folder)) {
        const file = new URL(`${name}.json`, folder)
        this.addWatchFile(file.pathname)
        const texts: Tree = JSON.parse(readFileSync(file, 'utf8'))
        const keys = (!only && apart[name]) || Object.keys(texts)
        if (keys.length) tree[name] = Object.fromEntries(keys.map((key) => [key, texts[key]!]))
      }
      // A template literal keeps the line breaks as they are; escaped ones would cost a kilobyte.
      const literal = packTexts(tree).replace(/[\\`]|\$\{/g, '\\$&')
      return `export default \`${literal}\``
    },
  }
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
