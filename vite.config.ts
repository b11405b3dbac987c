import { readdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import tailwind from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig, normalizePath, type Plugin } from 'vite'
import { textsPlugin } from './scripts/texts-plugin.ts'

const { version } = JSON.parse(readFileSync('package.json', 'utf8'))

/** Screens take only types and plain values from `contract`: its schemas would cost every phone 60 KB. */
const noSchemas: Plugin = {
  name: 'no-schemas',
  enforce: 'pre',
  resolveId(name, importer) {
    if (name === 'zod')
      throw new Error(`A screen takes a value from ${importer}. Put it into a file without schemas.`)
  },
}

/**
 * The oldest browsers in which the shops work, as `docs/running.md` names them. Windows 7 ends at Chrome 109 and Firefox 115, an
 * iPhone 7 at Safari 15.
 */
const browsers = ['chrome104', 'safari15.4', 'firefox115']

/**
 * JavaScript features that the oldest supported browsers lack and that the build can't replace. If a browser can't parse a
 * regular expression, the whole page stays empty.
 */
const tooNew =
  /\(\?<[=!]|\bAbortSignal\.(timeout|any)\b|\bObject\.groupBy\b|\bPromise\.withResolvers\b|\bURL\.parse\b|\.(toSorted|toReversed|toSpliced|checkVisibility|isSubsetOf)\(|\brequestIdleCallback\(/

const forTheseBrowsers: Plugin = {
  name: 'for-these-browsers',
  renderChunk(code, { name }) {
    const [found] = tooNew.exec(code) ?? []
    if (found)
      throw new Error(
        `${name} holds ${found}, which the oldest browsers don't know (${browsers.join(', ')}).`,
      )
  },
}

/**
 * The files that every screen needs. The HTML page names them, so that they are downloaded while a slow phone still parses the
 * first file.
 */
const everyScreen = ['main', 'shared']

const namedInPage: Plugin = {
  name: 'named-in-page',
  transformIndexHtml: {
    order: 'post',
    handler: (_, { bundle = {} }) =>
      Object.values(bundle)
        .filter(({ type, name }) => type === 'chunk' && everyScreen.includes(name))
        .map(({ fileName }) => ({
          tag: 'link',
          attrs: { rel: 'modulepreload', crossorigin: true, href: `/${fileName}` },
        })),
  },
}

/** The screens contain code, fonts and data of other projects, whose licences require their notices to be included. */
const notices: Plugin = {
  name: 'notices',
  generateBundle(_, bundle) {
    const sources = Object.values(bundle).flatMap((file) =>
      file.type === 'chunk'
        ? file.moduleIds
        : file.originalFileNames.map((name) => normalizePath(resolve('client', name))),
    )
    const packages = new Set(
      sources.flatMap((path) => /^[^\0].*node_modules\/(?:@[^/]+\/)?[^/]+/.exec(path)?.[0] ?? []),
    )
    const source = [...packages].sort().map(noticeOf).join('\n\n')
    this.emitFile({ type: 'asset', fileName: 'licences.txt', source })
  },
}

function noticeOf(folder: string): string {
  const { name, version, license } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
  const texts = readdirSync(folder)
    .filter((file) => /^(licen[cs]e|copying|notice)/i.test(file))
    .map((file) => readFileSync(join(folder, file), 'utf8').trim())
  return [`== ${name} ${version} (${license})`, ...texts].join('\n\n')
}

export default defineConfig({
  root: 'client',
  plugins: [react(), tailwind(), textsPlugin(), noSchemas, forTheseBrowsers, namedInPage, notices],
  // Pages send their release with each request (`client/foundation/connection/newRelease.ts`).
  define: { 'import.meta.env.VITE_RELEASE': JSON.stringify(version) },
  build: {
    outDir: '../dist',
    emptyOutDir: true,
    target: browsers,
    rolldownOptions: {
      // Put the code of each screen into few files, because every additional request takes long on a slow connection.
      output: {
        codeSplitting: {
          groups: [
            { name: 'start', tags: ['$initial'], priority: 2 },
            {
              name: 'shared',
              test: /[\\/](client|contract|lucide-react)[\\/]/,
              minShareCount: 2,
              priority: 1,
            },
          ],
        },
      },
      // Without this the sign-in page loads everything that the kit exports, used there or not.
      treeshake: { moduleSideEffects: [{ test: /\/client\/.*\.tsx?$/, sideEffects: false }] },
    },
  },
  // Pass an object: with a plain URL, Vite would replace the request's host. The server needs the host that the browser shows,
  // because passkeys are valid only for that host.
  server: { proxy: { '/api': { target: 'http://localhost:4600' } } },
})
