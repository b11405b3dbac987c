import { expect, test } from 'vitest'
import { testApp } from '../testing/shop.ts'
import { sql } from './database.ts'

// The embedded database has no connection that could break.
test.runIf(process.env.TEST_DATABASE_URL)(
  'a database that restarts fails the request under way, and the server goes on',
  async () => {
    const { database } = await testApp()
    const work = database.transaction(async (tx) => {
      const { pid } = await tx.one<{ pid: number }>(sql`select pg_backend_pid() as pid`)
      await database.transaction((other) => other.run(sql`select pg_terminate_backend(${pid}::int)`))
      await new Promise((noticed) => setTimeout(noticed, 100))
      await tx.run(sql`select 1`)
    })
    await expect(work).rejects.toThrow()
    expect(await database.transaction((tx) => tx.find(sql`select 1 as up`))).toEqual({ up: 1 })
  },
)
