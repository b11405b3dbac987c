import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { buildApp } from '../../app.ts'
import { createEmptySchema, newPhoneNumber, signInAsOwner } from '../../testing/shop.ts'
import { type Environment, readEnvironment } from '../environment.ts'
import { copyRows } from './copy-rows.ts'
import { sql } from './database.ts'
import { openDatabase } from './open-database.ts'

test.runIf(process.env.TEST_DATABASE_URL)(
  'a shop’s records are copied to a PostgreSQL server, and the shop can continue there',
  { timeout: 300_000 },
  async () => {
    const DATA_DIR = await mkdtemp(join(tmpdir(), 'veltora-move-'))
    const phone = newPhoneNumber()
    const open = async (environment: Environment) => {
      const opened = await openDatabase(environment)
      const app = await buildApp(opened, environment)
      return { database: opened, app, ...(await signInAsOwner(app, phone)) }
    }
    const readShop = async ({ ask }: Awaited<ReturnType<typeof open>>) => ({
      parties: await ask('/parties'),
      items: await ask('/accessories'),
      bills: await ask('/sales'),
      accounts: await ask('/ledger/accounts'),
      checks: await ask('/shop-audit/reconcile?preset=all_time'),
    })

    const old = await open(readEnvironment({ DATA_DIR }))
    const { id } = await old.ask('/parties', { name: 'علی', kinds: ['customer'] })
    await old.ask('/accessories', {
      name: 'Cable',
      category: 'cable',
      price: 300,
      opening_qty: 9,
      opening_cost: 150,
    })
    const misc = [{ description: 'Charger', qty: 1, unit_price: 900 }]
    await old.ask('/sales', { devices: [], misc, party_id: id, paid: 400 })
    const before = await readShop(old)

    const environment = readEnvironment({ DATA_DIR, DATABASE_URL: await createEmptySchema() })
    const target = await openDatabase(environment)
    await copyRows(old.database, target)
    await target.close()
    await old.app.close()
    await old.database.close()

    const moved = await open(environment)
    expect(await readShop(moved)).toEqual(before)
    await moved.sell('Cover')
    const checks = await moved.ask('/shop-audit/reconcile?preset=all_time')
    expect(checks.ok).toBe(true)
    // Foreign keys and triggers were switched off during the copy, and must work again.
    await expect(
      moved.database.transaction((tx) => tx.run(sql`delete from party where id = ${id}`)),
    ).rejects.toMatchObject({ code: '23503' })
    await expect(moved.database.transaction((tx) => tx.run(sql`delete from journal_line`))).rejects.toThrow()
    await moved.app.close()
    await moved.database.close()
    await rm(DATA_DIR, { recursive: true })
  },
)
