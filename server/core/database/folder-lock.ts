import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { connect, createServer } from 'node:net'
import { join, relative } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { StartRefusal } from '../environment.ts'

/**
 * Makes this process the only one that works in the folder, until it ends or calls what is returned.
 *
 * The lock is a local socket that the process listens on. However the process ends (a power cut, `kill -9`), nobody
 * answers there any more, so a dead one is never taken for a living one. A process number in a file can't promise
 * that: numbers come back after a restart, and mean nothing in another container.
 */
export async function lockFolder(folder: string): Promise<() => Promise<void>> {
  // A pipe of Windows has no file that could outlive its process.
  if (process.platform === 'win32') {
    const name = createHash('sha256').update(folder.toLowerCase()).digest('hex')
    return listen(`\\\\.\\pipe\\veltora-${name}`).catch((error) => {
      throw error.code === 'EADDRINUSE' ? folderInUse(folder) : cannotWrite(folder, error)
    })
  }
  // The system cuts a socket's name off after a hundred letters without a word.
  const beside = relative(process.cwd(), folder) || '.'
  const place = beside.length < folder.length ? beside : folder
  if (Buffer.byteLength(place) > 85) {
    throw new StartRefusal(
      `The path of the data folder is too long: ${folder}. Set DATA_DIR to a shorter one.`,
    )
  }
  for (let tries = 1; ; tries++) {
    // Each puts up its own lock before it looks for others: of two that start together, none can miss the other.
    const mine = `lock-${randomBytes(4).toString('hex')}`
    const unlock = await listen(join(place, mine)).catch((error) => {
      throw cannotWrite(folder, error)
    })
    const others = (await readdir(folder)).filter((name) => name.startsWith('lock-') && name !== mine)
    const living = await Promise.all(others.map((name) => isAnswered(join(place, name))))
    if (!living.includes(true)) return unlock
    await unlock()
    // Two that started together both step back once; the next time one of them is first.
    if (tries === 3) throw folderInUse(folder)
    await wait(Math.random() * 200)
  }
}

const folderInUse = (folder: string) =>
  new StartRefusal(
    `Another Veltora already works with the data in ${folder}. Stop it first, or set DATA_DIR to another folder.`,
  )

export const cannotWrite = (folder: string, { code }: NodeJS.ErrnoException) =>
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

/** Whether a living process holds this lock. A dead one's is cleared away. */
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
