// Runs a script of this house on a machine that has nothing but Node, in a copy that was only just fetched:
//   node scripts/run.mjs scripts/start.ts
// Plain JavaScript without packages, since it is what brings them.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { fileURLToPath, pathToFileURL } from 'node:url'

const [major, minor] = process.versions.node.split('.').map(Number)
// What builds the screens runs on no version between.
const isFit = major === 20 ? minor >= 19 : major === 22 ? minor >= 12 : major > 22
if (!isFit) {
  console.error(
    `Veltora needs Node.js 22.12 or newer, or 20.19 or newer of version 20; this is ${process.versions.node}.`,
  )
  process.exit(1)
}

// Else the report looks up names in the network.
process.report.excludeNetwork = true
const libcHere = process.report.getReport().header.glibcVersionRuntime ? 'glibc' : 'musl'

process.chdir(fileURLToPath(new URL('..', import.meta.url)))
if (!packagesFit()) await installPackages()

const { register } = await import('tsx/esm/api')
register()
await import(pathToFileURL(process.argv[2]).href)

/** Whether the installed packages are those of the lock file. npm notes what it installed when it is through. */
function packagesFit() {
  try {
    const read = (file) => JSON.parse(readFileSync(file, 'utf8')).packages
    const installed = read('node_modules/.package-lock.json')
    return Object.entries(read('package-lock.json')).every(
      ([path, wanted]) =>
        path === '' ||
        !isNeeded(wanted) ||
        (installed[path]?.version === wanted.version && existsSync(`${path}/package.json`)),
    )
  } catch {
    return false
  }
}

/** Of the optional packages only the binaries for this machine: npm leaves them out under a Node.js that they don't know. */
function isNeeded({ optional, devOptional, os, cpu, libc }) {
  if (!optional && !devOptional) return true
  const isForHere = os?.includes(process.platform) && cpu?.includes(process.arch)
  return isForHere && (!libc || libc.includes(libcHere))
}

async function installPackages() {
  console.log('Installing packages …')
  const order = ['ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error']
  // Its own place is the home folder, and the user of a service has none.
  order.push('--cache=.cache/npm')
  // Left to itself npm tries for minutes to reach a network that isn't there, and may never come back.
  order.push('--no-progress', '--fetch-retries=2', '--fetch-retry-mintimeout=1000')
  order.push('--fetch-retry-maxtimeout=3000', '--fetch-timeout=30000')
  const path = process.env.npm_execpath
  const npm = path
    ? spawn(process.execPath, [path, ...order], { stdio: 'inherit' })
    : spawn('npm', order, { stdio: 'inherit', shell: process.platform === 'win32' })

  // Stopped with its start: it would work on, and the next start meet it in the same folder.
  let isStopped = false
  const stop = () => {
    isStopped = true
    npm.kill('SIGKILL')
  }
  const shell = process.ppid
  const watch = setInterval(() => process.ppid !== shell && stop(), 500)
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, stop)
  await once(npm, 'close').catch(() => {})
  clearInterval(watch)
  if (isStopped) process.exit(1)
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.off(signal, stop)

  // Its exit code is 0 also after it gave up.
  if (packagesFit()) return
  console.error(
    'The packages could not be installed. Is this machine online? npm says above what went wrong.',
  )
  process.exit(1)
}
