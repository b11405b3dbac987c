import { setTimeout as pause } from 'node:timers/promises'
import type pg from 'pg'
import { businessDayEndTime, shopTimeOfDay } from '../../../contract/days.ts'
import { splitIntoChunks } from '../pagination.ts'

const upkeepInterval = 5 * 60_000

/**
 * Writes checkpoints, cleans up deleted rows and collects statistics. A PostgreSQL server does this in the background, but the
 * embedded database doesn't.
 */
export function startUpkeep(pool: pg.Pool): () => Promise<void> {
  let currentRun = Promise.resolve()
  const timer = setInterval(() => {
    currentRun = currentRun.then(() => runUpkeep(pool)).catch(console.error)
  }, upkeepInterval)
  timer.unref()
  return () => {
    clearInterval(timer)
    return currentRun
  }
}

/**
 * Writes a checkpoint if one is due, then cleans up and analyzes the tables that have changed much. Each statement waits until no
 * request needs the database.
 */
export async function runUpkeep(pool: pg.Pool) {
  const runWhenIdle = async (statement: string) => {
    await waitUntilIdle(pool)
    await pool.query(statement)
  }
  // After a power cut, PostgreSQL repeats all changes since the last checkpoint. Write one after 32 MB of changes, so that this
  // doesn't take long.
  const { rows: dueCheckpointRows } = await pool.query(`
    select from pg_control_checkpoint() where pg_wal_lsn_diff(pg_current_wal_lsn(), redo_lsn) > 32 * 1024 * 1024`)
  if (dueCheckpointRows.length) await runWhenIdle('checkpoint')

  // Update PostgreSQL's counters first. Otherwise the query below would miss the changes of the last second.
  await pool.query('select pg_stat_force_next_flush()')
  // Find the tables that need a vacuum. Tables with only new rows need one, too: index-only scans work only for rows that a vacuum
  // has seen.
  //
  // Cleaning the indexes of a large table takes half a second, so it waits until the night (`waits`).
  const isNight = shopTimeOfDay(new Date()) < businessDayEndTime
  const { rows: tablesToVacuum } = await pool.query<{
    id: number
    name: string
    columns: string[]
    waits: boolean
  }>(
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
  for (const { id, name, columns, waits } of tablesToVacuum) {
    await runWhenIdle(`vacuum ${waits ? '(index_cleanup off) ' : ''}${name}`)
    // Analyzing only some columns doesn't reset PostgreSQL's count of changed rows.
    await pool.query('select pg_stat_reset_single_table_counters($1)', [id])
    // JSON columns are left out: no query searches in them, and they would take longest.
    for (const someColumns of splitIntoChunks(columns, 3))
      await runWhenIdle(`analyze ${name} (${someColumns})`)
  }
}

/**
 * Waits until the database has been idle for a moment, at most two seconds. A sale needs several transactions, and must not be
 * delayed between them.
 */
async function waitUntilIdle(pool: pg.Pool) {
  const deadline = Date.now() + 2000
  for (let idleChecks = 0; idleChecks < 10 && Date.now() < deadline; idleChecks++) {
    await pause(5)
    if (pool.waitingCount || !pool.idleCount) idleChecks = 0
  }
}
