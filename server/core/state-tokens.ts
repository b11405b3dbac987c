import { createHash } from 'node:crypto'
import { type Sql, sql } from './database/database.ts'
import { Refusal } from './http/refusal.ts'

/*
 * A write that follows from a look says which state it has seen. An answer gives the state of its record as a token, the write
 * brings it back, and is refused once the record has changed. No cost may be in it: it could be found by trying.
 */

export const createStateToken = (...state: unknown[]) =>
  createHash('sha256').update(JSON.stringify(state)).digest('base64url')

/** The same of what the database holds: any `json_build_array(…)`. */
export const stateTokenSql = (state: Sql) => sql`md5(${state}::text)`

/** Of an edited record it says which one took its place: that one can be loaded, and the answer to the edit may have been lost. */
export function checkNotVoided({ successor, is_void }: { successor: string | null; is_void: boolean }) {
  if (successor) throw new Refusal('already_replaced', { no: successor })
  if (is_void) throw new Refusal('already_voided')
}

export function checkStateToken(seen: string | null | undefined, now: string) {
  if (seen && seen !== now) throw new Refusal('preview_stale')
}
