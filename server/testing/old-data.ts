import { readFile } from 'node:fs/promises'
import { gunzipSync } from 'node:zlib'
import { type Database, sql } from '../core/database/database.ts'

/**
 * Replaces all tables by those of release 1.3.0, with the data of a business with two branches that has worked for three days. The
 * file is a dump of PostgreSQL, in which the database's settings and the name of the schema were removed.
 */
export async function replaceByOldData(database: Database) {
  const dump = gunzipSync(await readFile(new URL('release-1.3.0.sql.gz', import.meta.url)))
  await database.transaction(async (tx) => {
    const existingParts = await tx.list<{ name: string }>(sql`
      select 'table if exists ' || oid::regclass as name from pg_class
      where relkind = 'r' and relnamespace = current_schema()::regnamespace
      union all
      -- Keep the function now(), which returns the time that a test has set.
      select 'function if exists ' || oid::regprocedure from pg_proc
      where pronamespace = current_schema()::regnamespace and proname <> 'now'`)
    await tx.script(existingParts.map(({ name }) => `drop ${name} cascade;`).join('\n'))
    await tx.script(dump.toString())
  })
}
