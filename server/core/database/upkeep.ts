import type pg from 'pg'

const everyFewMinutes = 5 * 60_000

/**
 * A PostgreSQL server has helpers that write checkpoints, count rows for its plans and clear dead ones away. Inside
 * this process there are none: without this the log of changes grows until the disk is full, and years of trade
 * are read by plans that were made for empty tables.
 */
export function startUpkeep(pool: pg.Pool): () => Promise<void> {
  let underWay = Promise.resolve()
  const timer = setInterval(() => {
    underWay = tidy(pool).catch(console.error)
  }, everyFewMinutes)
  timer.unref()
  return () => {
    clearInterval(timer)
    return underWay
  }
}

export async function tidy(pool: pg.Pool) {
  // What a start after a power cut has to repeat: 32 MB take it less than a second.
  const { rows: grown } = await pool.query(`
    select from pg_control_checkpoint() where pg_wal_lsn_diff(pg_current_wal_lsn(), redo_lsn) > 32 * 1024 * 1024`)
  if (grown.length) await pool.query('checkpoint')

  // Otherwise the latest writes are counted only a second later.
  await pool.query('select pg_stat_force_next_flush()')
  // Also a table that only grows: an index answers by itself only for rows that a vacuum has seen.
  const { rows: changed } = await pool.query<{ name: string; is_untidy: boolean }>(`
    select relid::regclass::text as name, is_untidy
    from pg_stat_user_tables, lateral (select n_dead_tup + n_ins_since_vacuum > 500 + n_live_tup / 10 as is_untidy) found
    where n_mod_since_analyze > 500 + n_live_tup / 10 or is_untidy`)
  // One table at a time: requests come in between.
  for (const { name, is_untidy } of changed)
    await pool.query(`${is_untidy ? 'vacuum analyze' : 'analyze'} ${name}`)
}
