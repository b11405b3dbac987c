import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { StartRefusal } from './settings.ts'

/**
 * Makes this process the only one that works in the folder, until it ends or calls what is returned. The lock of
 * a process that died (a power cut, `kill -9`) is taken over.
 */
export async function lockFolder(folder: string): Promise<() => Promise<void>> {
  const file = join(folder, 'server.lock')
  const me = await nameProcess(process.pid)
  for (let taken = false; ; taken = true) {
    const owner = await writeFile(file, me, { flag: 'wx', mode: 0o600 }).then(
      () => me,
      (error: NodeJS.ErrnoException) => {
        if (error.code === 'EEXIST') return readFile(file, 'utf8').catch(() => '')
        throw new StartRefusal(
          `The data folder ${folder} can't be written (${error.code}). Set DATA_DIR to another one.`,
        )
      },
    )
    if (owner === me) {
      // Two starters may both have cleared the dead one's lock, one of them the other's: who still stands in it wins.
      if (taken) await wait(100)
      if (!taken || (await readFile(file, 'utf8').catch(() => '')) === me)
        return () => rm(file, { force: true })
      continue
    }
    const pid = Number(owner.split(' ')[0])
    if (pid && (await nameProcess(pid)) === owner) {
      throw new StartRefusal(
        `Another Veltora (process ${pid}) already works with the data in ${folder}. Stop it first, or set DATA_DIR to another folder.`,
      )
    }
    await rm(file, { force: true })
  }
}

// A process number comes back after a restart of the machine, its starting time in clock ticks since then hardly ever.
async function nameProcess(pid: number): Promise<string> {
  try {
    process.kill(pid, 0)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ESRCH') return `${pid} gone`
  }
  const stat = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '')
  const boot = await readFile('/proc/sys/kernel/random/boot_id', 'utf8').catch(() => '')
  // The program's name may hold blanks; what follows its bracket is field 3 on, the starting time field 22.
  const started = stat.slice(stat.lastIndexOf(')') + 2).split(' ')[19] ?? ''
  return `${pid} ${started} ${boot.trim()}`.trim()
}
