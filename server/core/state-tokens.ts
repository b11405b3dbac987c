import { createHash } from 'node:crypto'
import { type Sql, sql } from './database/database.ts'
import { Refusal } from './http/refusal.ts'

/* Creates a state token. Never include a cost: users could find it by trying values. */

export const createStateToken = (...state: unknown[]) =>
  createHash('sha256').update(JSON.stringify(state)).digest('base64url')

/** SQL for a state token of any `json_build_array(…)`. */
export const stateTokenSql = (state: Sql) => sql`md5(${state}::text)`

/** Refuses changes of a voided record. If an edit has replaced the record, the refusal names the new one. */
export function checkNotVoided({ successor, is_void }: { successor: string | null; is_void: boolean }) {
  if (successor) throw new Refusal('already_replaced', { no: successor })
  if (is_void) throw new Refusal('already_voided')
}

export function checkStateToken(seenToken: string | null | undefined, latestToken: string) {
  if (seenToken && seenToken !== latestToken) throw new Refusal('preview_stale')
}
