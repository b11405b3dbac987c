import { expect, test } from 'vitest'
import english from '../../help/en.ts'
import roman from '../../help/roman.ts'
import urdu from '../../help/ur.ts'
import { addDirectionMarks } from './helpNotes.ts'

/** Returns every text with its path, such as `sale.price.body`. */
function flatten(notes: unknown, path = ''): Map<string, string> {
  if (typeof notes === 'string') return new Map([[path, notes]])
  return new Map(
    Object.entries(notes as object).flatMap(([key, value]) => {
      const name = key.replace(/^\.\/\w+\/|\.json$/g, '')
      return [...flatten(value, path ? `${path}.${name}` : name)]
    }),
  )
}
const texts = flatten(english)

test('every note has a title, a body and an example in all three languages', () => {
  const paths = [...texts.keys()]
  expect([...flatten(roman).keys()]).toEqual(paths)
  expect([...flatten(urdu).keys()]).toEqual(paths)
  const notes = new Set(paths.map((path) => path.slice(0, path.lastIndexOf('.'))))
  const expectedPaths = [...notes].flatMap((note) =>
    ['title', 'body', 'example'].map((part) => `${note}.${part}`),
  )
  expect(paths.toSorted()).toEqual(expectedPaths.toSorted())
  const invalidTexts = [english, roman, urdu].flatMap((notes) =>
    [...flatten(notes)].filter(([, text]) => !text || text !== text.trim() || /[٠-٩۰-۹]/.test(text)),
  )
  expect(invalidTexts).toEqual([])
})

const code = import.meta.glob<string>(
  ['../../**/*.{ts,tsx}', '!../../**/*.test.{ts,tsx}', '!../../{help,texts,testing}/**'],
  { query: '?raw', import: 'default', eager: true },
)
const screens = Object.fromEntries(Object.entries(code).filter(([file]) => file.endsWith('.tsx')))

// This test finds only terms that are written directly in a component. For all others, the type `HelpTerm` requires an existing
// note.
test('every "?" on a screen opens an existing help note', () => {
  const missing = Object.entries(screens).flatMap(([file, code]) =>
    [...code.matchAll(/\b(?:term|help) ?= ?["']([\w.]+)["']/g)]
      .map(([, term]) => term!)
      .filter((term) => !texts.has(`${term}.body`))
      .map((term) => `${file}: ${term}`),
  )
  expect(Object.keys(screens).length).toBeGreaterThan(20)
  expect(missing).toEqual([])
})

/**
 * Returns the terms whose notes a file may open. Many notes have the same key as a label, so the key of a label counts only if
 * the file also uses its labels as help terms.
 */
function termsIn(source: string): string[] {
  const givesLabelAsHelp = /help=\{(?:title|label|\w+\.label)\}/.test(source)
  const asText = /(?:\b(?:label|title|text|k|hint|placeholder|empty)\s*[=:]\s*\{?|\b(?:pick|say)\()$/
  return [...source.matchAll(/(["'`])(\w+(?:\.(?:\w|\$\{[^}]*\})+)*)\1/g)]
    .filter(({ index }) => givesLabelAsHelp || !asText.test(source.slice(Math.max(0, index - 20), index)))
    .map(([, , term]) => term!)
}

/** Explained in the glossaries, although no screen asks for it. */
const notesWithoutButton = ['common.account']

test('every help note is opened by a "?"', () => {
  const opened = new Set(Object.values(code).flatMap(termsIn))
  const composed = [...opened]
    .filter((term) => /^\w.*\$/.test(term))
    .map((term) => new RegExp(`^${term.replaceAll('.', '\\.').replace(/\$\{[^}]*\}/g, '\\w+')}$`))
  const notes = [...texts.keys()].filter((path) => path.endsWith('.body')).map((path) => path.slice(0, -5))
  expect(notes.filter((note) => !opened.has(note) && !composed.some((term) => term.test(note)))).toEqual(
    notesWithoutButton,
  )
})

test('help notes group the digits of large amounts in lakhs: 1,00,000 instead of 100,000', () => {
  const inThousands = [english, roman, urdu]
    .flatMap((notes) => [...flatten(notes)])
    // The notes about the price code write amounts as the preview of the code does. Three examples group in thousands.
    .filter(([path]) => !/^(settings\.priceCode(Style)?\.|(audit|cut|inHand)\.example$)/.test(path))
    .filter(([, text]) => /\d{3},\d{3}/.test(text))
  expect(inThousands).toEqual([])
})

test.each([
  { what: 'amounts between words', marked: 'بل [Rs. 900] − رعایت [Rs. 100] = [Rs. 800]۔' },
  { what: 'a calculation without words', marked: '[Rs. 40,000 − Rs. 15,000 = Rs. 25,000] باقی۔' },
  { what: 'a minus sign and its amount', marked: 'فرق [−Rs. 100] ہے۔' },
  { what: 'the parts of a phone number', marked: 'نمبر [0300 1234567] لکھیں۔' },
  { what: 'Latin names beside an arrow', marked: 'A15 ←| A25' },
])('the direction marks in an Urdu help note keep the order of $what', ({ marked }) => {
  const shown = addDirectionMarks(marked.replace(/[[\]|]/g, ''))
  expect(shown.replaceAll('\u2066', '[').replaceAll('\u2069', ']').replaceAll('\u200f', '|')).toBe(
    marked.replaceAll('Rs. ', 'Rs.\u00a0'),
  )
})
