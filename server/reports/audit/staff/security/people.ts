import type { SecurityKind } from '../../../../../contract/reports/audit-staff.ts'
import { type Sql, sql } from '../../../../core/database/database.ts'
import { type Period, timestampInPeriodSql } from '../../../figures/periods.ts'
import { activityEventsSql, eventColumnsSql } from './columns.ts'

/** The entries of the security list about wrong PINs, deleted records, and changes to passwords and shops. */
export function peopleQueries(shop: string, period: Period) {
  return {
    pin_wrong: activityEventsSql(shop, period, sql`action = 'pin_wrong'`),

    // Leave out held sales: a parked cart isn't a record.
    delete: activityEventsSql(
      shop,
      period,
      sql`action = 'delete' and entity not in ('held_sale', 'device', 'shop')`,
    ),

    // A user who resets his password with a code isn't signed in, so the activity log has no row for it. Read it from
    // `credential_event`.
    security: sql`
      ${activityEventsSql(
        shop,
        period,
        sql`action in ('new_number', 'new_password', 'provider_password', 'provider_pin', 'provider_visit', 'import')
        or (entity = 'shop' and action in ('create', 'delete', 'restore'))`,
      )}
      union all
      select ${eventColumnsSql({
        label: sql`(select name from app_user where id = user_id)`,
        logged: sql`json_build_object('action', 'new_password', 'entity', 'user')`,
      })}
      from credential_event join shop_member using (user_id)
      where shop_id = ${shop} and ${timestampInPeriodSql(period, 'at')} and kind = 'password' and by_kind = 'code'`,
  } satisfies Partial<Record<SecurityKind, Sql>>
}
