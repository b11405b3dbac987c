import { readdirSync, readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { expect, test } from 'vitest'

test('what the docs name stands in the code under that name', () => {
  const files = ['client', 'contract', 'journeys', 'scripts', 'server'].flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((file) => `${folder}/${file}`),
  )
  const names = new Set([...files, ...readdirSync('.')].map((file) => basename(file)))
  for (const file of files)
    if (/\.(tsx?|sql|css)$/.test(file))
      for (const word of readFileSync(file, 'utf8').match(/[$\w]+/g) ?? []) names.add(word)

  const missingNames = readdirSync('docs').flatMap((file) =>
    [...readFileSync(`docs/${file}`, 'utf8').matchAll(/`([^`\n]+)`/g)]
      .flatMap(([, quotedText]) => quotedText!.match(/[\w.-]+\.(tsx?|sql|css)\b|\b\w*[a-z][A-Z]\w*/g) ?? [])
      .filter((name) => !names.has(name))
      .map((name) => `${file}: ${name}`),
  )
  expect(missingNames).toEqual([])
})
