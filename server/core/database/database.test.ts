import { expect, test } from 'vitest'
import { testApp } from '../../testing/shop.ts'
import { sql } from './database.ts'
import { waitForOtherServerStarts } from './migrations.ts'

// The embedded database has no connection that could break.
test.runIf(process.env.TEST_DATABASE_URL)(
  'a transaction that loses its database connection is retried, and takes effect once',
  async () => {
    const { database } = await testApp()
    await database.transaction((tx) => tx.script('create table entry (no int)'))
    let tries = 0
    await database.transaction(async (tx) => {
      await tx.run(sql`insert into entry values (1)`)
      if (++tries > 1) return
      const { pid } = await tx.one<{ pid: number }>(sql`select pg_backend_pid() as pid`)
      await database.transaction((other) => other.run(sql`select pg_terminate_backend(${pid}::int)`))
      await new Promise((noticed) => setTimeout(noticed, 100))
      await tx.run(sql`insert into entry values (2)`)
    })
    expect(tries).toBe(2)
    expect(await database.transaction((tx) => tx.list(sql`select no from entry`))).toEqual([{ no: 1 }])
  },
)

test.runIf(process.env.TEST_DATABASE_URL)(
  'a starting server waits for another server’s migration, even beyond the lock timeout of requests',
  async () => {
    const { database } = await testApp()
    let isMigrated = false
    let begin = () => {}
    const began = new Promise<void>((resolve) => (begin = resolve))
    const first = database.transaction(async (tx) => {
      await waitForOtherServerStarts(tx)
      begin()
      await new Promise((changed) => setTimeout(changed, 500))
      isMigrated = true
    })
    await began
    await database.transaction(async (tx) => {
      await tx.run(sql`set local lock_timeout = 50`)
      await waitForOtherServerStarts(tx)
      expect(isMigrated).toBe(true)
      expect(await tx.one(sql`show lock_timeout`)).toEqual({ lock_timeout: '10s' })
    })
    await first
  },
)
