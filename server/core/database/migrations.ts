import { readdir, readFile } from 'node:fs/promises'
import { isDiskFull } from '../disk.ts'
import { StartRefusal } from '../environment.ts'
import { type Database, sql, type Transaction } from './database.ts'

const folder = new URL('../../migrations/', import.meta.url)

/**
 * Brings the tables up to this release: each numbered file runs once, in its own transaction. `beforeChange` comes before
 * the first of them, where there is data of an older release.
 */
export async function migrate(database: Database, beforeChange?: (step: string) => Promise<void>) {
  const files = (await readdir(folder)).filter((name) => name.endsWith('.sql')).sort()
  const ran = await database.transaction(async (tx) => {
    await waitForOtherStarts(tx)
    await tx.script(
      'create table if not exists migration (name text primary key, ran_at timestamptz not null default now())',
    )
    return new Set((await tx.list<{ name: string }>(sql`select name from migration`)).map((row) => row.name))
  })
  const unknown = [...ran].find((name) => !files.includes(name))
  if (unknown) {
    throw new StartRefusal(
      `This data was written by a newer Veltora (it knows ${unknown}). Update this one. Nothing was changed.`,
    )
  }
  const missing = files.filter((name) => !ran.has(name))
  if (ran.size && missing[0]) await beforeChange?.(missing[0].replace(/_.*/, ''))
  for (const name of missing) {
    const text = await readFile(new URL(name, folder), 'utf8')
    await database.transaction(async (tx) => {
      await waitForOtherStarts(tx)
      if (await tx.find(sql`select 1 as ran from migration where name = ${name}`)) return
      await tx.script(text).catch((error) => {
        if (isDiskFull(error)) throw error
        throw new StartRefusal(
          `The data could not be made ready for this release: ${name} failed (${error.message}). Nothing that was saved is lost. Whoever gave you Veltora can mend this.`,
        )
      })
      await tx.run(sql`insert into migration (name) values (${name})`)
    })
  }
}

/**
 * Several servers may start at once over one database: one after the other brings its data up to date, however long that
 * takes for years of trade. Requests wait less patiently.
 */
export async function waitForOtherStarts(tx: Transaction) {
  await tx.run(sql`set local lock_timeout = 0`)
  await tx.run(sql`select pg_advisory_xact_lock(4600)`)
  await tx.run(sql`set local lock_timeout to default`)
}
