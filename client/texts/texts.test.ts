import { expect, test } from 'vitest'
import { glossTerms, splitGloss } from '../foundation/text/gloss.tsx'

type Leaf = [english: string, roman: string, urdu: string]
interface Tree {
  [key: string]: Leaf | Tree
}

// Read the source files, because the packed dictionary replaces a missing Roman Urdu text by the English one.
const files = import.meta.glob<Tree>('./*.json', { eager: true, import: 'default' })
const rows = Object.entries(files).flatMap(([file, tree]) => listRows(tree, file.slice(2, -'.json'.length)))

function listRows(tree: Tree, path: string): { key: string; texts: Leaf }[] {
  return Object.entries(tree).flatMap(([name, value]) => {
    const key = `${path}.${name}`
    return Array.isArray(value) ? [{ key, texts: value }] : listRows(value, key)
  })
}

/** The help notes, in the same form as the texts. Each language has its own folder of help notes. */
const helpFiles = import.meta.glob<object>('../help/*/*.json', { eager: true, import: 'default' })
const notes = Object.entries(helpFiles).flatMap(([file, english]) => {
  const [, topic] = /\/en\/(\w+)\.json$/.exec(file) ?? []
  if (!topic) return []
  const read = (tree: object, path: string): [path: string, text: string][] =>
    Object.entries(tree).flatMap(([name, value]) =>
      typeof value === 'string' ? [[`${path}.${name}`, value]] : read(value, `${path}.${name}`),
    )
  const others = ['roman', 'ur'].map(
    (language) => new Map(read(helpFiles[`../help/${language}/${topic}.json`]!, topic)),
  )
  return read(english, topic).map(([key, text]) => ({
    key,
    texts: [text, ...others.map((other) => other.get(key) ?? '')] as Leaf,
  }))
})

/** Keys of texts that can be the same in every language: names, codes and examples of input. */
const mayBeAlike = /Ph(\.|$)|\.example$|^landing\.site\.|^fguide\.s5\.r\./
const urduLetter = /[\u0600-\u06ff]/

const listPlaceholders = (text: string) => [...text.matchAll(/\{\{\w+\}\}/g)].map(String).sort().join()

test.each<[string, (texts: Leaf, key: string) => boolean]>([
  [
    'is missing in one of the languages',
    (texts) => texts.length !== 3 || texts.some((text) => !text || text !== text.trim()),
  ],
  [
    'has different placeholders in different languages',
    (texts) => texts.some((text) => listPlaceholders(text) !== listPlaceholders(texts[0])),
  ],
  ['contains Urdu digits', ([, , urdu]) => /[٠-٩۰-۹]/.test(urdu)],
  [
    'is stored under another language',
    ([english, roman, urdu], key) =>
      !mayBeAlike.test(key) &&
      ((/[A-Za-z][a-z]{3}/.test(urdu) && !urduLetter.test(urdu)) ||
        [english, roman].some((text) => urduLetter.test(text) && !/[A-Za-z]/.test(text))),
  ],
])('no text of the dictionary and no help note %s', (_, isWrong) => {
  expect(rows.length).toBeGreaterThan(4300)
  expect(notes.length).toBeGreaterThan(1000)
  const wrong = [...rows, ...notes].filter(({ texts, key }) => isWrong(texts, key))
  expect(wrong.map(({ key }) => key)).toEqual([])
})

const wordsOf = (text: string) => text.split(/[ /]+/)

test('a trade term in brackets after an English label is a known one, and Urdu labels have none', () => {
  const english = new Set(rows.flatMap(({ texts }) => wordsOf(texts[0].replace(/\(.*\)/, '').toLowerCase())))
  const glossWords = [...glossTerms].flatMap(wordsOf).filter((word) => !english.has(word))
  // The screens recognise a trade term by its spelling. A misspelt term would be shown as large as the label.
  const misspelt = rows.filter(({ texts: [label] }) => {
    const [, inBrackets = ''] = /\(([^()]+)\)$/.exec(label) ?? []
    return wordsOf(inBrackets).some((word) => glossWords.includes(word)) && !splitGloss(label).term
  })
  // In these two labels, the brackets contain a question, not a trade term.
  expect(misspelt.map(({ key }) => key)).toEqual(['loan.toShop', 'loan.whichShop'])
  const glossed = (language: 1 | 2) => rows.filter(({ texts }) => splitGloss(texts[language]).term)
  expect(glossed(1).map(({ key }) => key)).toEqual(['acct.t.customers', 'acct.t.suppliers'])
  expect(glossed(2)).toEqual([])
})
