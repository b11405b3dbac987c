import { createHash } from 'node:crypto'
import { cp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { openEmbeddedDatabase } from '../server/core/database/embedded.ts'
import { createTempFolder, launchServer, type Server, startServer } from './harness.ts'

/* If the server can't start, it must print one clear sentence, exit with code 1, and leave all data unchanged. */

let server: Server
beforeAll(async () => {
  server = await startServer()
})

async function expectRefusedStart(settings: Record<string, string>, sentence: string) {
  const start = await launchServer(settings)
  expect(await start.ended).toBe(1)
  expect(start.readOutput()).toContain(sentence)
  expect(start.readOutput()).not.toMatch(/^ +at /m)
}

test('a second server on the same data folder refuses to start, and the first keeps running', async () => {
  await expectRefusedStart({ DATA_DIR: server.folder }, 'Another Veltora already works with the data in')
  expect((await fetch(server.baseUrl)).status).toBe(200)
})

test('a server whose port is taken exits before it creates a data folder', async () => {
  const { port } = new URL(server.baseUrl)
  const folder = join(await createTempFolder(), 'data')
  await expectRefusedStart({ DATA_DIR: folder, PORT: port }, `Port ${port} is taken`)
  await expect(stat(folder)).rejects.toThrow('ENOENT')
})

test('the server refuses to start if its data folder is not writable', async () => {
  // Use a path inside a file: unlike a read-only folder, not even root can write there.
  const file = join(await createTempFolder(), 'a file')
  await writeFile(file, 'notes')
  await expectRefusedStart({ DATA_DIR: join(file, 'data') }, "can't be written")
  expect(await readFile(file, 'utf8')).toBe('notes')
})

test('the server refuses to start on data that is damaged, newer than this release or too old', async () => {
  const first = await startServer()
  await first.stop()
  const copyData = async () => {
    const folder = join(await createTempFolder(), 'data')
    await cp(first.folder, folder, { recursive: true })
    return folder
  }
  const readAll = async (folder: string) => {
    const hash = createHash('sha256')
    for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
      const path = join(entry.parentPath, entry.name)
      hash.update(path).update(entry.isFile() ? await readFile(path) : '')
    }
    return hash.digest('hex')
  }

  const damaged = await copyData()
  await rm(join(damaged, 'database/pg_wal'), { recursive: true })
  const newer = await copyData()
  await writeFile(join(newer, 'database/PG_VERSION'), '99\n')
  for (const [folder, sentence] of [
    [damaged, "can't be opened"],
    [newer, 'was written by a newer Veltora'],
  ] as const) {
    const before = await readAll(folder)
    await expectRefusedStart({ DATA_DIR: folder }, sentence)
    expect(await readAll(folder)).toBe(before)
  }

  const { pool, close } = await openEmbeddedDatabase(first.folder)
  await pool.query("update migration set name = '999_later.sql'")
  await close()
  await expectRefusedStart({ DATA_DIR: first.folder }, 'was written by a newer Veltora')

  const again = await openEmbeddedDatabase(first.folder)
  await again.pool.query("update migration set name = '221_schema'")
  await again.close()
  await expectRefusedStart({ DATA_DIR: first.folder }, 'open it once with release 1.3.0')
})
