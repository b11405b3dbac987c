// Runs a script of this project. Works on a machine that has only Node.js, directly after the sources were downloaded:
//   node scripts/run.mjs scripts/start.ts
// This file is plain JavaScript and imports no packages, because it installs them.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { fileURLToPath, pathToFileURL } from 'node:url'

const [major, minor] = process.versions.node.split('.').map(Number)
// Vite, which builds the screens, doesn't run on other versions of Node.js.
const isSupportedVersion = major === 20 ? minor >= 19 : major === 22 ? minor >= 12 : major > 22
if (!isSupportedVersion) {
  console.error(
    `Veltora needs Node.js 22.12 or newer, or 20.19 or newer of version 20; this is ${process.versions.node}.`,
  )
  process.exit(1)
}

// Without this setting, the report makes DNS requests.
process.report.excludeNetwork = true
const installedLibc = process.report.getReport().header.glibcVersionRuntime ? 'glibc' : 'musl'

process.chdir(fileURLToPath(new URL('..', import.meta.url)))
if (!arePackagesInstalled()) await installPackages()

const { register } = await import('tsx/esm/api')
register()
await import(pathToFileURL(process.argv[2]).href)

/** Whether the installed packages match the lock file. npm writes its own list of installed packages when it has finished. */
function arePackagesInstalled() {
  try {
    const read = (file) => JSON.parse(readFileSync(file, 'utf8')).packages
    const installed = read('node_modules/.package-lock.json')
    return Object.entries(read('package-lock.json')).every(
      ([path, lockedPackage]) =>
        path === '' ||
        !isNeeded(lockedPackage) ||
        (installed[path]?.version === lockedPackage.version && existsSync(`${path}/package.json`)),
    )
  } catch {
    return false
  }
}

/**
 * Whether this machine needs a package. An optional package is needed only if it contains a program for this kind of machine: npm
 * may have skipped all other optional packages.
 */
function isNeeded({ optional, devOptional, os, cpu, libc }) {
  if (!optional && !devOptional) return true
  const isForThisMachine = os?.includes(process.platform) && cpu?.includes(process.arch)
  return isForThisMachine && (!libc || libc.includes(installedLibc))
}

async function installPackages() {
  console.log('Installing packages …')
  const npmArguments = ['ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error']
  // By default, npm's cache is in the home folder, which the user of a service doesn't have.
  npmArguments.push('--cache=.cache/npm')
  // Without these limits, npm tries for minutes to reach a missing network, and may never end.
  npmArguments.push('--no-progress', '--fetch-retries=2', '--fetch-retry-mintimeout=1000')
  npmArguments.push('--fetch-retry-maxtimeout=3000', '--fetch-timeout=30000')
  const path = process.env.npm_execpath
  const npm = path
    ? spawn(process.execPath, [path, ...npmArguments], { stdio: 'inherit' })
    : spawn('npm', npmArguments, { stdio: 'inherit', shell: process.platform === 'win32' })

  // End npm if this process is stopped. Otherwise npm would go on, and disturb the next start in the same folder.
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

  // Check the packages, because npm's exit code is 0 even if it failed.
  if (arePackagesInstalled()) return
  console.error(
    'The packages could not be installed. Is this machine online? npm says above what went wrong.',
  )
  process.exit(1)
}
