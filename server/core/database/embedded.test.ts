import fs from 'node:fs'
import { mkdir, mkdtemp, rm, stat, writeFile } from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { copyRows } from './copy-rows.ts'
import { sql, type Transaction, wrapPool } from './database.ts'
import { openEmbeddedDatabase } from './embedded.ts'
import { runUpkeep } from './upkeep.ts'

let folder: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'veltora-embedded-'))
})
afterEach(() => rm(folder, { recursive: true }))

test('a commit is flushed to disk before it returns, and only the server’s account can read the data', async () => {
  const flushes = vi.spyOn(fs, 'fdatasyncSync')
  syncBuiltinESMExports()
  const { pool, close } = await openEmbeddedDatabase(folder)
  // Only the server's own account can read the folder.
  expect((await stat(join(folder, 'database'))).mode & 0o777).toBe(0o700)
  await pool.query('create table sale (no int)')
  for (let no = 1; no <= 20; no++) {
    flushes.mockClear()
    await pool.query('insert into sale values ($1)', [no])
    expect(flushes).toHaveBeenCalled()
  }
  await close()
  flushes.mockRestore()
  syncBuiltinESMExports()
})

test.each([
  ['18', 'written by an older Veltora'],
  ['99', 'written by a newer Veltora'],
  ['my recipes', 'no database of this Veltora'],
])('a database folder of version "%s" is refused as "%s"', async (version, sentence) => {
  await mkdir(join(folder, 'database'))
  await writeFile(join(folder, 'database/PG_VERSION'), `${version}\n`)
  await expect(openEmbeddedDatabase(folder)).rejects.toThrow(sentence)
})

test('starting the database on a full disk fails with "The disk is full"', async () => {
  await (await openEmbeddedDatabase(folder)).close()
  const write = vi.spyOn(fs, 'writeSync').mockImplementation(() => {
    throw Object.assign(new Error('No room'), { code: 'ENOSPC' })
  })
  syncBuiltinESMExports()
  await expect(openEmbeddedDatabase(folder)).rejects.toThrow('The disk is full')
  write.mockRestore()
  syncBuiltinESMExports()
})

test('database maintenance vacuums tables, updates their row counts and writes a checkpoint', async () => {
  const { pool, close } = await openEmbeddedDatabase(folder)
  await pool.query('create table sale (no int)')
  // Each switch starts a new log file of 16 MB, though the old one is almost empty.
  for (let file = 0; file < 3; file++) {
    await pool.query('insert into sale select generate_series(1, 1000)')
    await pool.query('select pg_switch_wal()')
  }
  const read = async () => {
    const { rows } = await pool.query(`
      select reltuples as rows, relallvisible as vacuumed_pages, redo_lsn from pg_class, pg_control_checkpoint() where relname = 'sale'`)
    return rows[0]
  }
  const before = await read()
  await runUpkeep(pool)
  const after = await read()
  await close()
  expect(before.rows).toBe(-1)
  expect(after.rows).toBe(3000)
  expect(after.vacuumed_pages).toBeGreaterThan(before.vacuumed_pages)
  expect(after.redo_lsn).not.toBe(before.redo_lsn)
})

test('tills can save sales during a long report, which then starts again to be consistent, but not endlessly', async () => {
  const { pool, close } = await openEmbeddedDatabase(folder)
  const database = wrapPool(pool, console.error)
  await database.transaction((tx) => tx.script('create table sale (no int); insert into sale values (1)'))
  const sell = () => database.transaction((tx) => tx.run(sql`insert into sale values (1)`))
  // This query takes 70 ms. A report pauses for the tills after each such query, but in its last attempt only after two.
  const count = async (tx: Transaction) =>
    (await tx.one<{ sales: number }>(sql`select count(*) as sales, pg_sleep(0.07)::text from sale`)).sales
  const log: string[] = []
  const read = (whenHalfDone: (times: number) => void) => {
    let times = 0
    return database.snapshot(async (tx) => {
      const before = await count(tx)
      whenHalfDone(++times)
      const after = await count(tx)
      log.push('read')
      return { before, after, atLast: await count(tx), times }
    })
  }
  const sales: Promise<unknown>[] = []
  const sellOnce = (times: number) => times === 1 && sales.push(sell().then(() => log.push('sold')))
  expect(await read(sellOnce)).toEqual({ before: 2, after: 2, atLast: 2, times: 2 })
  expect(log).toEqual(['sold', 'read'])
  // While the tills sell without a pause, the last attempt of a report continues after its pause. Only the queries before that
  // pause read the same state.
  const { before, after, atLast } = await read(() => sales.push(sell()))
  expect([after, atLast]).toEqual([before, before + 1])
  await Promise.all(sales)

  // While many reports run, a till waits for one query, not for one query of each report.
  let statements = 0
  const reports = Array.from({ length: 6 }, () =>
    database.snapshot(async (tx) => {
      for (let statement = 0; statement < 3; statement++) {
        await count(tx)
        statements++
      }
    }),
  )
  await vi.waitUntil(() => statements > 6, 10_000)
  const statementsBeforeSale = statements
  await sell()
  expect(statements - statementsBeforeSale).toBeLessThan(3)
  await Promise.all(reports)
  await close()
})

test('database maintenance that starts during a copy to another database doesn’t disturb the copy', async () => {
  const [shops, server] = [
    await openEmbeddedDatabase(join(folder, 'shops')),
    await openEmbeddedDatabase(join(folder, 'server')),
  ]
  const [from, to] = [wrapPool(shops.pool, console.error), wrapPool(server.pool, console.error)]
  for (const { pool } of [shops, server]) await pool.query('create table sale (no int)')
  await shops.pool.query('insert into sale select generate_series(1, 30000)')
  await runUpkeep(shops.pool)
  const moved = copyRows(from, to)
  const tidied = runUpkeep(shops.pool)
  expect(await moved).toBe(30_000)
  await tidied
  await shops.close()
  await server.close()
})
