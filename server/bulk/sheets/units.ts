import { sql } from '../../core/database/database.ts'
import { splitIntoChunks } from '../../core/pagination.ts'
import { listUnits, matchesNumbersSql, type Unit } from '../../stock/units.ts'
import type { ImportContext } from '../sheet.ts'

/**
 * Finds the units with these numbers, including removed ones, the latest last. The search runs in chunks, because other requests
 * wait for each query.
 */
export async function listUnitsByNumbers(
  { database, asker: { shop } }: ImportContext,
  numbers: string[],
): Promise<Unit[]> {
  return database.snapshot(async (tx) => {
    const units: Unit[] = []
    for (const chunk of splitIntoChunks(numbers, 250))
      units.push(
        ...(await listUnits(tx, shop, sql`${matchesNumbersSql(shop, chunk)} order by last_event_at`)),
      )
    return units
  }, true)
}
