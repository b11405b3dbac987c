import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { connect, createServer } from 'node:net'
import { join, relative } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { StartRefusal } from '../environment.ts'

/**
 * Makes sure that only this process uses the folder. Returns a function that releases the lock.
 *
 * The lock is a local socket on which the process listens. When the process ends, even by a power cut, the socket no longer
 * answers.
 */
export async function lockFolder(folder: string): Promise<() => Promise<void>> {
  // On Windows, the lock is a named pipe, which disappears when its process ends.
  if (process.platform === 'win32') {
    const name = createHash('sha256').update(folder.toLowerCase()).digest('hex')
    return listen(`\\\\.\\pipe\\veltora-${name}`).catch((error) => {
      throw error.code === 'EADDRINUSE' ? folderInUse(folder) : unwritableFolderRefusal(folder, error)
    })
  }
  // Refuse long paths: the system would silently cut them off after about a hundred characters.
  const beside = relative(process.cwd(), folder) || '.'
  const place = beside.length < folder.length ? beside : folder
  if (Buffer.byteLength(place) > 85) {
    throw new StartRefusal(
      `The path of the data folder is too long: ${folder}. Set DATA_DIR to a shorter one.`,
    )
  }
  for (let tries = 1; ; tries++) {
    // Create the lock first, then look for other locks. If two servers start at the same time, at least one of them sees the
    // other.
    const mine = `lock-${randomBytes(4).toString('hex')}`
    const unlock = await listen(join(place, mine)).catch((error) => {
      throw unwritableFolderRefusal(folder, error)
    })
    const others = (await readdir(folder)).filter((name) => name.startsWith('lock-') && name !== mine)
    const living = await Promise.all(others.map((name) => isAnswered(join(place, name))))
    if (!living.includes(true)) return unlock
    await unlock()
    // If two servers started at the same time, both may give up. So try again after a random time.
    if (tries === 3) throw folderInUse(folder)
    await wait(Math.random() * 200)
  }
}

const folderInUse = (folder: string) =>
  new StartRefusal(
    `Another Veltora already works with the data in ${folder}. Stop it first, or set DATA_DIR to another folder.`,
  )

export const unwritableFolderRefusal = (folder: string, { code }: NodeJS.ErrnoException) =>
  new StartRefusal(`The data folder ${folder} can't be written (${code}). Set DATA_DIR to another one.`)

async function listen(address: string): Promise<() => Promise<void>> {
  const lock = createServer((visitor) => visitor.destroy())
  lock.listen(address).unref()
  await once(lock, 'listening')
  const remove = () => rmSync(address, { force: true })
  process.once('exit', remove)
  return async () => {
    process.off('exit', remove)
    await new Promise((done) => lock.close(done))
  }
}

/** Whether a living process has this lock. Deletes the lock of a dead one. */
async function isAnswered(address: string): Promise<boolean> {
  const visitor = connect(address)
  try {
    await once(visitor, 'connect')
    return true
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'ECONNREFUSED') await rm(address, { force: true })
    return code !== 'ECONNREFUSED' && code !== 'ENOENT'
  } finally {
    visitor.destroy()
  }
}
