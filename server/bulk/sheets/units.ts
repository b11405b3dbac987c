import { sql } from '../../core/database/database.ts'
import { splitIntoChunks } from '../../core/pagination.ts'
import { listUnits, matchesNumbersSql, type Unit } from '../../stock/units.ts'
import type { ImportContext } from '../sheet.ts'

/**
 * Finds the units with these numbers, including removed ones, the latest last. The search runs in chunks, because other requests
 * wait for each query.
 */
export async function findUnits(
  { database, asker: { shop } }: ImportContext,
  numbers: string[],
): Promise<Unit[]> {
  return database.snapshot(async (tx) => {
    const found: Unit[] = []
    for (const some of splitIntoChunks(numbers, 250))
      found.push(...(await listUnits(tx, shop, sql`${matchesNumbersSql(shop, some)} order by last_event_at`)))
    return found
  }, true)
}
