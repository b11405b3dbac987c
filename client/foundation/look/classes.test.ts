import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { __unstable__loadDesignSystem } from 'tailwindcss'
import { expect, test } from 'vitest'

const sources = import.meta.glob<string>(['../../**/*.tsx', '!../../**/*.test.tsx'], {
  eager: true,
  query: '?raw',
  import: 'default',
})
const theme = readFileSync(join(import.meta.dirname, 'theme.css'), 'utf8')

/** Returns the class names in a source file, except those that are composed at run time. */
function classesOf(source: string): string[] {
  const texts = [...source.matchAll(/className="([^"]*)"/g)].map(([, text]) => text!)
  for (const [, text] of source.matchAll(/className=\{`([^`]*)`\}/g)) {
    texts.push(text!.replace(/\S*\$\{[^}]*\}\S*/g, ' '))
    // Add the class names from both branches of a condition inside the template string.
    for (const [, side] of text!.replace(/\w\[[^\]]*\]/g, '').matchAll(/[?:] '([^']*)'/g)) texts.push(side!)
  }
  return texts.flatMap((text) => text.split(/\s+/)).filter(Boolean)
}

test('every CSS class that a screen uses has a style', async () => {
  const { resolve } = createRequire(import.meta.url)
  const design = await __unstable__loadDesignSystem(theme, {
    base: import.meta.dirname,
    async loadStylesheet(id, base) {
      const path = id === 'tailwindcss' ? resolve('tailwindcss/index.css') : null
      return {
        path: path ?? id,
        base: path ? dirname(path) : base,
        content: path ? readFileSync(path, 'utf8') : '',
      }
    },
  })
  const themeClasses = new Set([...theme.matchAll(/\.([a-z][\w-]*)/g)].map(([, name]) => name))
  const used = Object.entries(sources).flatMap(([file, source]) =>
    classesOf(source).map((name) => ({ file: file.replace('../../', ''), name })),
  )
  expect(used.length).toBeGreaterThan(1000)
  const names = [...new Set(used.map(({ name }) => name))].filter(
    (name) => !themeClasses.has(name) && !/^(group|peer|@container)(\/\w+)?$/.test(name),
  )
  const css = design.candidatesToCss(names)
  const unstyledNames = new Set(names.filter((_, index) => !css[index]))
  expect(
    used.filter(({ name }) => unstyledNames.has(name)).map(({ file, name }) => `${file}: ${name}`),
  ).toEqual([])
})
