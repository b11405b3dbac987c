import { setTimeout as pause } from 'node:timers/promises'
import type pg from 'pg'
import { businessDayEnds, shopClock } from '../../../contract/days.ts'
import { splitIntoChunks } from '../pagination.ts'

const everyFewMinutes = 5 * 60_000

/**
 * Writes checkpoints, cleans up deleted rows and collects statistics. A PostgreSQL server does this in the background, but the
 * embedded database doesn't.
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
  // After a power cut, PostgreSQL repeats all changes since the last checkpoint. Write one after 32 MB of changes, so that this
  // doesn't take long.
  const { rows: grown } = await pool.query(`
    select from pg_control_checkpoint() where pg_wal_lsn_diff(pg_current_wal_lsn(), redo_lsn) > 32 * 1024 * 1024`)
  if (grown.length) await inTurn('checkpoint')

  // Update PostgreSQL's counters first. Otherwise the query below would miss the changes of the last second.
  await pool.query('select pg_stat_force_next_flush()')
  // Find the tables that need a vacuum. Tables with only new rows need one, too: index-only scans work only for rows that a
  // vacuum has seen. The indexes of large tables are cleaned only at night, because that takes half a second.
  //
  // Cleaning the indexes of a large table takes half a second, so that is done only at night.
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
  // Analyze few rows, and only some columns at a time. A till then has to wait at most 150 ms.
  await pool.query('set default_statistics_target = 50')
  for (const { id, name, columns, waits } of changed) {
    await inTurn(`vacuum ${waits ? '(index_cleanup off) ' : ''}${name}`)
    // Analyzing only some columns doesn't reset PostgreSQL's count of changed rows.
    await pool.query('select pg_stat_reset_single_table_counters($1)', [id])
    // JSON columns are left out: no query searches in them, and they would take longest.
    for (const part of splitIntoChunks(columns, 3)) await inTurn(`analyze ${name} (${part})`)
  }
}

/**
 * Waits until the database has been idle for a moment, at most two seconds. A sale needs several transactions, and must not be
 * delayed between them.
 */
async function waitForQuiet(pool: pg.Pool) {
  const end = Date.now() + 2000
  for (let quiet = 0; quiet < 10 && Date.now() < end; quiet++) {
    await pause(5)
    if (pool.waitingCount || !pool.idleCount) quiet = 0
  }
}
