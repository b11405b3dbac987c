// Runs a script of this house on a machine that has nothing but Node, in a copy that was only just fetched:
//   node scripts/run.mjs scripts/start.ts
// Plain JavaScript without packages, since it is what brings them.
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { fileURLToPath, pathToFileURL } from 'node:url'

const [major, minor] = process.versions.node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`Veltora needs Node 20.19 or newer; this is ${process.versions.node}.`)
  process.exit(1)
}

process.chdir(fileURLToPath(new URL('..', import.meta.url)))
if (!packagesFit()) installPackages()

const { register } = await import('tsx/esm/api')
register()
await import(pathToFileURL(process.argv[2]).href)

/** Whether the installed packages are those of the lock file. npm notes what it installed when it is through. */
function packagesFit() {
  try {
    const read = (file) => JSON.parse(readFileSync(file, 'utf8')).packages
    const installed = read('node_modules/.package-lock.json')
    // Optional ones are there on some machines only.
    return Object.entries(read('package-lock.json')).every(
      ([path, { version, optional, devOptional }]) =>
        path === '' ||
        optional ||
        devOptional ||
        (installed[path]?.version === version && existsSync(`${path}/package.json`)),
    )
  } catch {
    return false
  }
}

function installPackages() {
  console.log('Installing packages …')
  const npm = process.env.npm_execpath
  const order = ['ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error']
  try {
    if (npm) execFileSync(process.execPath, [npm, ...order], { stdio: 'inherit' })
    else execFileSync('npm', order, { stdio: 'inherit', shell: process.platform === 'win32' })
  } catch {
    console.error(
      'The packages could not be installed. Is this machine online? npm says above what went wrong.',
    )
    process.exit(1)
  }
}
