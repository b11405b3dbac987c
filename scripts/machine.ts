import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { accessSync, chownSync, constants, existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import pg from 'pg'

/** The programs that the tests need besides Node.js. The keys are the Debian packages that contain them. */
const programs = {
  chromium: { name: 'Chromium', find: () => findOnPath('chromium', 'chromium-browser', 'google-chrome') },
  // This browser needs half the processor time of Chromium, but can't save a page's data on the disk.
  'chromium-headless-shell': {
    name: 'Chromium without windows',
    find: () => findOnPath('chromium-headless-shell'),
  },
  postgresql: { name: 'PostgreSQL', find: findPostgres },
}

/**
 * Returns the path of a program, and installs it if necessary. `missing`: it can't be installed, and this text says what to do.
 */
export function findOrInstall(debianPackage: keyof typeof programs): { path: string } | { missing: string } {
  const { name, find } = programs[debianPackage]
  const path = find() ?? (install(debianPackage) ? find() : undefined)
  if (path) return { path }
  return {
    missing: `${name} is missing on this machine: install it (on Debian as root: apt-get install ${debianPackage}).`,
  }
}

function install(debianPackage: string): boolean {
  if (process.getuid?.() !== 0 || !findOnPath('apt-get')) return false
  console.log(`Installing ${debianPackage} …`)
  const apt = (...args: string[]) =>
    execFileSync('apt-get', ['-qq', ...args], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    })
  try {
    apt('update')
    apt('install', '--yes', '--no-install-recommends', debianPackage)
    return true
  } catch {
    return false
  }
}

function findOnPath(...names: string[]): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter)
  return names.flatMap((name) => folders.map((folder) => join(folder, name))).find(isExecutable)
}

function isExecutable(path: string) {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** Returns the folder with PostgreSQL's programs. Debian has a folder for each version. */
function findPostgres(): string | undefined {
  const versionsFolder = '/usr/lib/postgresql'
  const versions = existsSync(versionsFolder)
    ? readdirSync(versionsFolder).sort((a, b) => Number(a) - Number(b))
    : []
  const folders = [
    ...versions
      .filter((version) => Number(version) >= 15)
      .map((version) => join(versionsFolder, version, 'bin')),
  ]
  return [...folders, ...(process.env.PATH ?? '').split(delimiter)].find((folder) =>
    isExecutable(join(folder, 'initdb')),
  )
}

/** Starts a PostgreSQL server for this work, and removes the server and its data afterwards. */
export async function withPostgres(programFolder: string, work: (url: string) => Promise<void>) {
  const folder = mkdtempSync(join(tmpdir(), 'veltora-postgres-'))
  // PostgreSQL refuses to run as root, so run it as the user that its Debian package has created.
  const userIds = process.getuid?.() === 0 ? { uid: readPostgresId('-u'), gid: readPostgresId('-g') } : {}
  if (userIds.uid) chownSync(folder, userIds.uid, userIds.gid)
  const dataFolder = join(folder, 'data')
  const options = { ...userIds, cwd: folder, stdio: ['ignore', 'ignore', 'inherit'] as const }
  // With this locale, texts are sorted in the same order as in the embedded database.
  const initOptions = ['--username=shop', '--auth=trust', '--encoding=UTF8', '--locale=C.UTF-8', '--no-sync']
  execFileSync(join(programFolder, 'initdb'), ['-D', dataFolder, ...initOptions], {
    ...options,
    stdio: [...options.stdio],
  })

  const port = await findFreePort()
  const settings = [
    'fsync=off',
    'max_connections=300',
    'log_min_messages=fatal',
    `unix_socket_directories=${folder}`,
  ]
  const server = spawn(
    join(programFolder, 'postgres'),
    [
      '-D',
      dataFolder,
      '-h',
      '127.0.0.1',
      '-p',
      String(port),
      ...settings.flatMap((setting) => ['-c', setting]),
    ],
    { ...options, stdio: [...options.stdio] },
  )
  const serverExit = once(server, 'exit')
  try {
    const url = `postgres://shop@127.0.0.1:${port}/postgres`
    await waitUntilReady(url)
    await work(url)
  } finally {
    server.kill('SIGINT')
    await serverExit
    rmSync(folder, { recursive: true })
  }
}

const readPostgresId = (kind: '-u' | '-g') => Number(execFileSync('id', [kind, 'postgres']))

async function waitUntilReady(url: string) {
  for (let attempt = 1; ; attempt++) {
    const client = new pg.Client(url)
    try {
      await client.connect()
      return await client.end()
    } catch (error) {
      if (attempt === 100) throw error
      await wait(100)
    }
  }
}

async function findFreePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as { port: number }
  await new Promise((closed) => server.close(closed))
  return port
}
