import { sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'
import { isIdCheckOpenSql } from './unit-sql.ts'

/** Records for the audit that this user sold or released units whose ID check was pending or flagged. */
export const recordSkippedIdChecks = (tx: Transaction, asker: Asker, unitIds: string[], reason: string) =>
  tx.run(sql`
    insert into id_check_skip (shop_id, device_id, round, previous, reason, party_id, day, at, user_id)
    select shop_id, id, round, verification_status, ${reason}, source_party_id, ${asker.day}, ${asker.at}, ${asker.user.id}
    from device where shop_id = ${asker.shop} and id = any(${unitIds}::uuid[]) and ${isIdCheckOpenSql}`)
