/*
 * Collects the paths, words and trimmed lines of the code, then lists whatever the docs quote that
 * isn't among them.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { expect, test } from 'vitest'

test('every path, name and code example in the docs exists in the code', () => {
  const files = ['client', 'contract', 'journeys', 'scripts', 'server'].flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((file) => `${folder}/${file}`),
  )
  // The recursive listing contains folders too, so docs may name a folder.
  const paths = new Set(files)
  const names = new Set([...files, ...readdirSync('.')].map((file) => basename(file)))
  // The empty string lets blank lines in examples pass, and also docs without any example.
  const lines = new Set([''])
  for (const file of files)
    if (/\.(tsx?|sql|css)$/.test(file)) {
      const code = readFileSync(file, 'utf8')
      for (const word of code.match(/[$\w]+/g) ?? []) names.add(word)
      for (const line of code.split('\n')) lines.add(line.trim())
    }

  const missing = readdirSync('docs').flatMap((file) => {
    const doc = readFileSync(`docs/${file}`, 'utf8')
    const missingPaths = [...doc.matchAll(/`((?:client|contract|journeys|scripts|server)\/[\w./-]*\w)\/?`/g)]
      .map(([, path]) => path!)
      .filter((path) => !paths.has(path))
    // Of the text in backticks, only file names with these endings and camelCase words are
    // checked; a plain word such as `sales` is not.
    const missingNames = [...doc.matchAll(/`([^`\n]+)`/g)]
      .flatMap(([, quotedText]) => quotedText!.match(/[\w.-]+\.(tsx?|sql|css)\b|\b\w*[a-z][A-Z]\w*/g) ?? [])
      .filter((name) => !names.has(name))
    const quotedCode = [...doc.matchAll(/```tsx?\n(.*?)```/gs)].map(([, code]) => code).join('\n')
    // Lines are compared one by one without indentation, so their order and nesting aren't
    // checked.
    const missingLines = quotedCode.split('\n').filter((line) => !lines.has(line.trim()))
    return [...missingPaths, ...missingNames, ...missingLines].map((text) => `${file}: ${text}`)
  })
  expect(missing).toEqual([])
})
