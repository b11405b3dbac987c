import { setTimeout as pause } from 'node:timers/promises'
import type pg from 'pg'
import { businessDayEnds, shopClock } from '../../../contract/days.ts'
import { splitIntoChunks } from '../pagination.ts'

const everyFewMinutes = 5 * 60_000

/**
 * A PostgreSQL server has helpers that write checkpoints, count rows for its plans and clear dead ones away. Inside
 * this process there are none: without this the log of changes grows until the disk is full, and years of trade
 * are read by plans that were made for empty tables.
 */
export function startUpkeep(pool: pg.Pool): () => Promise<void> {
  let underWay = Promise.resolve()
  const timer = setInterval(() => {
    underWay = underWay.then(() => runUpkeep(pool)).catch(console.error)
  }, everyFewMinutes)
  timer.unref()
  return () => {
    clearInterval(timer)
    return underWay
  }
}

export async function runUpkeep(pool: pg.Pool) {
  const inTurn = async (statement: string) => {
    await waitForQuiet(pool)
    await pool.query(statement)
  }
  // What a start after a power cut has to repeat: 32 MB take it less than a second.
  const { rows: grown } = await pool.query(`
    select from pg_control_checkpoint() where pg_wal_lsn_diff(pg_current_wal_lsn(), redo_lsn) > 32 * 1024 * 1024`)
  if (grown.length) await inTurn('checkpoint')

  // Otherwise the latest writes are counted only a second later.
  await pool.query('select pg_stat_force_next_flush()')
  // Also a table that only grows: an index answers by itself only for rows that a vacuum has seen. To clear the
  // indexes of a large table of what is gone takes half a second, and waits for the night. A new table has its turn early: until
  // then it is planned for as if it were empty, and a few hundred bills may stand beside their fifty phones each.
  const isNight = shopClock(new Date()) < businessDayEnds
  const { rows: changed } = await pool.query<{ id: number; name: string; columns: string[]; waits: boolean }>(
    `
    select relid as id, relid::regclass::text as name, waits, array(
      select quote_ident(attname) from pg_attribute
      where attrelid = relid and attnum > 0 and not attisdropped and atttypid not in ('json'::regtype, 'jsonb'::regtype) order by attnum
    ) as columns
    from pg_stat_user_tables join pg_class on pg_class.oid = relid,
      lateral (select not $1 and reltuples > 200000 as waits) clearing
    where greatest(n_mod_since_analyze, n_ins_since_vacuum, case when not waits then n_dead_tup end)
      > case when reltuples < 0 then 50 else 500 + reltuples / 10 end`,
    [isNight],
  )
  // All of a large table at once would hold up the tills for a second. They come in between its parts, each of which looks at
  // few enough rows to be done in 150 ms.
  await pool.query('set default_statistics_target = 50')
  for (const { id, name, columns, waits } of changed) {
    await inTurn(`vacuum ${waits ? '(index_cleanup off) ' : ''}${name}`)
    // By itself the database sets its count of changes back only after a look at all columns at once.
    await pool.query('select pg_stat_reset_single_table_counters($1)', [id])
    // Nobody searches in JSON, which takes longest.
    for (const part of splitIntoChunks(columns, 3)) await inTurn(`analyze ${name} (${part})`)
  }
}

/** A sale takes several transactions: in between two of them the next part would hold it up once more. A rush is not waited out. */
async function waitForQuiet(pool: pg.Pool) {
  const end = Date.now() + 2000
  for (let quiet = 0; quiet < 10 && Date.now() < end; quiet++) {
    await pause(5)
    if (pool.waitingCount || !pool.idleCount) quiet = 0
  }
}
