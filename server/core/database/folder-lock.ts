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
    return createLock(`\\\\.\\pipe\\veltora-${name}`).catch((error) => {
      throw error.code === 'EADDRINUSE' ? folderInUseRefusal(folder) : unwritableFolderRefusal(folder, error)
    })
  }
  // Refuse long paths: the system would silently cut them off after about a hundred characters.
  const relativePath = relative(process.cwd(), folder) || '.'
  const shorterPath = relativePath.length < folder.length ? relativePath : folder
  if (Buffer.byteLength(shorterPath) > 85) {
    throw new StartRefusal(
      `The path of the data folder is too long: ${folder}. Set DATA_DIR to a shorter one.`,
    )
  }
  for (let tries = 1; ; tries++) {
    // Create the lock first, then look for other locks. If two servers start at the same time, at least one of them sees the
    // other.
    const ownLock = `lock-${randomBytes(4).toString('hex')}`
    const unlock = await createLock(join(shorterPath, ownLock)).catch((error) => {
      throw unwritableFolderRefusal(folder, error)
    })
    const otherLocks = (await readdir(folder)).filter((name) => name.startsWith('lock-') && name !== ownLock)
    const areOthersInUse = await Promise.all(otherLocks.map((name) => isLockInUse(join(shorterPath, name))))
    if (!areOthersInUse.includes(true)) return unlock
    await unlock()
    // If two servers started at the same time, both may give up. So try again after a random time.
    if (tries === 3) throw folderInUseRefusal(folder)
    await wait(Math.random() * 200)
  }
}

const folderInUseRefusal = (folder: string) =>
  new StartRefusal(
    `Another Veltora already works with the data in ${folder}. Stop it first, or set DATA_DIR to another folder.`,
  )

export const unwritableFolderRefusal = (folder: string, { code }: NodeJS.ErrnoException) =>
  new StartRefusal(`The data folder ${folder} can't be written (${code}). Set DATA_DIR to another one.`)

async function createLock(socketPath: string): Promise<() => Promise<void>> {
  const server = createServer((socket) => socket.destroy())
  server.listen(socketPath).unref()
  await once(server, 'listening')
  const removeLockFile = () => rmSync(socketPath, { force: true })
  process.once('exit', removeLockFile)
  return async () => {
    process.off('exit', removeLockFile)
    await new Promise((done) => server.close(done))
  }
}

/** Whether a living process has this lock. Deletes the lock of a dead one. */
async function isLockInUse(socketPath: string): Promise<boolean> {
  const socket = connect(socketPath)
  try {
    await once(socket, 'connect')
    return true
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'ECONNREFUSED') await rm(socketPath, { force: true })
    return code !== 'ECONNREFUSED' && code !== 'ENOENT'
  } finally {
    socket.destroy()
  }
}
