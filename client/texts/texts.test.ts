import { expect, test } from 'vitest'
import { splitGloss } from '../foundation/text/gloss.tsx'

type Leaf = [english: string, roman: string, urdu: string]
interface Tree {
  [key: string]: Leaf | Tree
}

// The files themselves: the packed dictionary would fill a missing Roman Urdu text with the English one.
const files = import.meta.glob<Tree>('./*.json', { eager: true, import: 'default' })
const rows = Object.entries(files).flatMap(([file, tree]) => listRows(tree, file.slice(2, -'.json'.length)))

function listRows(tree: Tree, path: string): { key: string; texts: Leaf }[] {
  return Object.entries(tree).flatMap(([name, value]) => {
    const key = `${path}.${name}`
    return Array.isArray(value) ? [{ key, texts: value }] : listRows(value, key)
  })
}

const holes = (text: string) => [...text.matchAll(/\{\{\w+\}\}/g)].map(String).sort().join()

test.each<[string, (texts: Leaf) => boolean]>([
  ['lacks a language', (texts) => texts.length !== 3 || texts.some((text) => !text || text !== text.trim())],
  [
    'asks for other values in one language than in another',
    (texts) => texts.some((text) => holes(text) !== holes(texts[0])),
  ],
  ['has Urdu figures, which no bill of the shop has', ([, , urdu]) => /[٠-٩۰-۹]/.test(urdu)],
])('no text of the dictionary %s', (_, isWrong) => {
  expect(rows.length).toBeGreaterThan(4300)
  expect(rows.filter(({ texts }) => isWrong(texts)).map(({ key }) => key)).toEqual([])
})

test('English labels end in the trade word that the shopkeeper uses, Urdu ones say it themselves', () => {
  const glossed = (language: 0 | 1 | 2) => rows.filter(({ texts }) => splitGloss(texts[language]).term)
  expect(glossed(0)).toHaveLength(71)
  expect(glossed(1).map(({ key }) => key)).toEqual(['acct.t.customers', 'acct.t.suppliers'])
  expect(glossed(2)).toEqual([])
})
