import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'

interface Tree {
  [name: string]: string | string[] | Tree
}

const read = (file: string): Tree => JSON.parse(readFileSync(`client/${file}`, 'utf8'))
const filesIn = (folder: string) => readdirSync(`client/${folder}`).filter((file) => file.endsWith('.json'))

function* textsIn(tree: Tree, path: string): Generator<[path: string, text: string | string[]]> {
  for (const [name, text] of Object.entries(tree)) {
    if (typeof text === 'string' || Array.isArray(text)) yield [`${path}.${name}`, text]
    else yield* textsIn(text, `${path}.${name}`)
  }
}

/** Each text with its English, Roman Urdu and Urdu. */
const dictionary = () => filesIn('texts').flatMap((file) => [...textsIn(read(`texts/${file}`), file)])
const helpNotes = () =>
  filesIn('help/en').flatMap((file) => {
    const [english, ...others] = ['en', 'roman', 'ur'].map(
      (language) => new Map(textsIn(read(`help/${language}/${file}`), file)),
    )
    return [...english!].map(([path, text]) => [
      path,
      [text, ...others.map((other) => other.get(path) ?? '')],
    ])
  })

const holesOf = (text: string) =>
  text
    .match(/\{\{\w+\}\}/g)
    ?.sort()
    .join()
const urduLetter = /[\u0600-\u06ff]/
const englishWord = /[A-Za-z][a-z]{3}/
/** Names, codes and what is typed as an example. */
const mayBeAlike = /Ph(\.|$)|\.example$|^landing\.json\.site\.|^fguide\.json\.s5\.r\./

test.each([
  ['the dictionary', dictionary],
  ['the help notes', helpNotes],
])('%s says the same in three languages, each in its own column', (_, list) => {
  const texts = list() as [path: string, columns: [string, string, string]][]
  const wrong = texts.filter(([path, [english, roman, urdu]]) => {
    const isWhole = [english, roman, urdu].every((text) => text.trim() && holesOf(text) === holesOf(english))
    const isUrdu = urduLetter.test(urdu) || !englishWord.test(urdu)
    const isLatin = [english, roman].every((text) => /[A-Za-z]/.test(text) || !urduLetter.test(text))
    return !isWhole || !((isUrdu && isLatin) || mayBeAlike.test(path))
  })
  expect(texts.length).toBeGreaterThan(100)
  expect(wrong).toEqual([])
})
