import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { copyFile, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'

const sources = [
  'client',
  'contract',
  'scripts/texts-plugin.ts',
  'vite.config.ts',
  'package.json',
  'package-lock.json',
]

/** Builds the client into `dist/` if its sources or settings have changed since the last build, and compresses every file. */
export async function buildClient() {
  const sourceHash = hashSources(sources, process.env)
  if (sourceHash === (await readFile('dist/.built-from', 'utf8').catch(() => ''))) return

  console.log('Building the screens …')
  // Build in another folder, and replace `dist` only when the build is complete.
  const buildFolder = resolve(`.cache/dist-${process.pid}`)
  const previousFolder = `${buildFolder}-old`
  try {
    const args = ['build', '--outDir', buildFolder, '--logLevel', 'error', '--bypass-lock']
    // If a test starts this build, `NODE_ENV` is `test`. The shops would then get React's slow development version.
    const env = { ...process.env, NODE_ENV: 'production' }
    const build = spawn(process.execPath, ['node_modules/vite/bin/vite.js', ...args], {
      stdio: 'inherit',
      env,
    })
    const [code] = await once(build, 'exit')
    if (code !== 0) throw new Error('The screens could not be built')
    await Promise.all(listFiles(buildFolder).map(compress))
    await writeFile(join(buildFolder, '.built-from'), sourceHash)
    await keepOldFiles('dist', buildFolder)
    // Rename folders instead of copying files: a running server then always finds its files.
    await rename('dist', previousFolder).catch(() => {})
    await rename(buildFolder, 'dist')
  } finally {
    for (const folder of [buildFolder, previousFolder]) await rm(folder, { recursive: true, force: true })
  }
}

const monthMs = 30 * 86_400_000

/** Keeps replaced files in `assets` for a month, because open screens of the previous release still load them. */
export async function keepOldFiles(previousFolder: string, newFolder: string, now = Date.now()) {
  const readNames = (folder: string) => readdir(join(folder, 'assets')).catch(() => [])
  const savedDates = await readFile(join(previousFolder, '.replaced'), 'utf8').catch(() => '{}')
  const previousDates: Record<string, number> = JSON.parse(savedDates)
  const currentNames = new Set(await readNames(newFolder))
  const replacementDates: typeof previousDates = {}
  for (const name of await readNames(previousFolder)) {
    const replacedAt = previousDates[name] ?? now
    if (currentNames.has(name) || now - replacedAt > monthMs) continue
    await copyFile(join(previousFolder, 'assets', name), join(newFolder, 'assets', name))
    replacementDates[name] = replacedAt
  }
  await writeFile(join(newFolder, '.replaced'), JSON.stringify(replacementDates))
}

export function hashSources(paths: string[], settings: NodeJS.ProcessEnv): string {
  const hash = createHash('sha256')
  // Include these variables in the hash, because Vite writes their values into the screens.
  const viteSettings = Object.entries(settings).filter(([name, value]) => name.startsWith('VITE_') && value)
  hash.update(JSON.stringify(viteSettings.sort()))
  for (const file of paths.flatMap(listFiles)) {
    if (!/\.test\.tsx?$/.test(file)) hash.update(`${file}\0`).update(readFileSync(file))
  }
  return hash.digest('hex')
}

const listFiles = (path: string): string[] =>
  statSync(path).isDirectory()
    ? readdirSync(path)
        .sort()
        .flatMap((name) => listFiles(join(path, name)))
    : [path]

/** Compresses a file with Brotli and with gzip. Browsers accept Brotli only over HTTPS, and a shop's own server has only HTTP. */
async function compress(file: string) {
  if (!/\.(html|js|css|svg|json|txt|xml|wasm)$/.test(file)) return
  const content = await readFile(file)
  const params = {
    [constants.BROTLI_PARAM_SIZE_HINT]: content.length,
    // Very large files (the library that reads ID cards) get a lower quality: the best one would take ten times as long.
    [constants.BROTLI_PARAM_QUALITY]: content.length > 2_000_000 ? 9 : constants.BROTLI_MAX_QUALITY,
  }
  await Promise.all([
    promisify(brotliCompress)(content, { params }).then((compressed) => writeFile(`${file}.br`, compressed)),
    promisify(gzip)(content, { level: 9 }).then((compressed) => writeFile(`${file}.gz`, compressed)),
  ])
}
