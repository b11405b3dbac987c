/*
 * Answers requests for a stylesheet and for the font files that it names. Both come from the one
 * list `fonts`, whose files are located in installed npm packages when the module loads. The
 * stylesheet text is built once, while a font file is read from disk on each request.
 */
import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { FileAnswer } from '../http/answers.ts'
import { Refusal } from '../http/refusal.ts'
import { anonymous, defineRoutes } from '../http/requests.ts'

/** Serves the fonts of printed pages. They don't come from another server, so that a shop can print without internet. */
export const documentFonts = defineRoutes((on) => {
  const routeOptions = { who: anonymous, ownTransactions: true } as const
  on.get(
    '/documents/fonts.css',
    routeOptions,
    async () => new FileAnswer('text/css; charset=utf-8', fontFaces),
  )
  on.get('/documents/fonts/:name', routeOptions, async (_, __, { name }) => {
    // The requested name is only compared with the list and never becomes part of a path, so no
    // other file can be read through this route.
    const font = fonts.find((candidate) => candidate.name === name)
    if (!font) throw new Refusal('unknown_address')
    return new FileAnswer('font/woff2', await readFile(font.file))
  })
})

/**
 * An ES module has no `require` of its own; this one finds the folder of an installed package.
 */
const require = createRequire(import.meta.url)
const packageFile = (name: string, file: string) =>
  join(dirname(require.resolve(`${name}/package.json`)), 'files', file)

/**
 * A browser uses each font only for characters in its range, so mixed text gets its digits and
 * English letters from Inter.
 */
const latinCharacters = 'U+0000-024F, U+2000-206F, U+20A0-20CF'
const arabicCharacters = 'U+0600-06FF, U+0750-077F, U+200C-200E, U+FB50-FDFF, U+FE70-FEFC'
const interFile = packageFile('@fontsource-variable/inter', 'inter-latin-wght-normal.woff2')
const nastaliqFile = (weight: number) =>
  packageFile('@fontsource/noto-nastaliq-urdu', `noto-nastaliq-urdu-arabic-${weight}-normal.woff2`)
// `ascent` and `descent` set the height of a line. Nastaliq stacks its letters, and needs much more height than English text.
const latinFace = { family: 'Inter', ascent: 105, descent: 30, unicodeRange: latinCharacters }
const urduFace = { family: 'Noto Nastaliq Urdu', ascent: 150, descent: 60, unicodeRange: arabicCharacters }
/**
 * `name` is both the end of the address in the stylesheet and the key that the route looks up. One
 * Inter file covers all weights from 100 to 900, but Nastaliq needs a file for each weight.
 */
const fonts = [
  { ...latinFace, name: 'inter.woff2', weight: '100 900', file: interFile },
  { ...urduFace, name: 'nastaliq-400.woff2', weight: '400', file: nastaliqFile(400) },
  { ...urduFace, name: 'nastaliq-700.woff2', weight: '700', file: nastaliqFile(700) },
]
const fontFaces = fonts
  .map(
    ({ name, family, weight, ascent, descent, unicodeRange }) => `@font-face {
  font-family: '${family}'; font-weight: ${weight}; font-display: swap;
  src: url(fonts/${name}) format('woff2'); unicode-range: ${unicodeRange};
  ascent-override: ${ascent}%; descent-override: ${descent}%; line-gap-override: 0%;
}`,
  )
  .join('\n')
