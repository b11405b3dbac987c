import tailwind from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'
import { textsPlugin } from './scripts/texts-plugin.ts'

/** Screens take only types and plain values from `contract`: its schemas would cost every phone 60 KB. */
const noSchemas: Plugin = {
  name: 'no-schemas',
  enforce: 'pre',
  resolveId(name, importer) {
    if (name === 'zod')
      throw new Error(`A screen takes a value from ${importer}. Put it into a file without schemas.`)
  },
}

export default defineConfig({
  root: 'client',
  plugins: [react(), tailwind(), textsPlugin(), noSchemas],
  build: {
    outDir: '../dist',
    emptyOutDir: true,
    target: ['chrome103', 'safari15.4', 'firefox102'],
    // Without this the sign-in page loads everything that the kit exports, used there or not.
    rolldownOptions: {
      // A file of its own: phones keep the texts while the screens get newer.
      output: { codeSplitting: { groups: [{ name: 'texts', test: /virtual:texts$/ }] } },
      treeshake: { moduleSideEffects: [{ test: /\/client\/.*\.tsx?$/, sideEffects: false }] },
    },
  },
  // An object, not the bare address: so the server hears the browser's own address, for which its passkeys count.
  server: { proxy: { '/api': { target: 'http://localhost:4600' } } },
})
