import { sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'
import { saveSecurityEvents } from '../core/security-events.ts'
import { isIdCheckOpenSql } from './unit-sql.ts'
import { describeUnit, type Unit } from './units.ts'

/** Records for the audit that this user sold units whose ID check was pending or flagged, or skipped their check. */
export async function recordSkippedIdChecks(tx: Transaction, asker: Asker, units: Unit[], reason: string) {
  await tx.run(sql`
    insert into id_check_skip (shop_id, device_id, round, previous, reason, party_id, day, at, user_id)
    select shop_id, id, round, verification_status, ${reason}, source_party_id, ${asker.day}, ${asker.at}, ${asker.user.id}
    from device where shop_id = ${asker.shop} and id = any(${units.map(({ id }) => id)}::uuid[]) and ${isIdCheckOpenSql}`)
  await saveSecurityEvents(
    tx,
    asker,
    units.map((unit) => ({ ...describeUnit(unit), kind: 'bypass', reason })),
  )
}
