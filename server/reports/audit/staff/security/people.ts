import type { SecurityKind } from '../../../../../contract/reports/audit-staff.ts'
import { type Sql, sql } from '../../../../core/database/database.ts'
import { happenedIn, type Period } from '../../../figures/periods.ts'
import { columns, logged } from './columns.ts'

/** What people did to records and sign-ins. */
export function peopleSources(shop: string, period: Period) {
  return {
    pin_wrong: logged(shop, period, sql`action = 'pin_wrong'`),

    // A cart that was put aside is no record, and cancelled old stock is among the reversals.
    delete: logged(shop, period, sql`action = 'delete' and entity not in ('held_sale', 'device', 'shop')`),

    // Who resets his password by a code is not signed in, and so leaves nothing in the activity log.
    security: sql`
      ${logged(
        shop,
        period,
        sql`action in ('new_number', 'new_password', 'provider_password', 'provider_pin', 'provider_visit', 'import')
        or (entity = 'shop' and action in ('create', 'delete', 'restore'))`,
      )}
      union all
      select ${columns({
        label: sql`(select name from app_user where id = user_id)`,
        logged: sql`json_build_object('action', 'new_password', 'entity', 'user')`,
      })}
      from credential_event join shop_member using (user_id)
      where shop_id = ${shop} and ${happenedIn(period, 'at')} and kind = 'password' and by_kind = 'code'
      union all
      -- What somebody sent in another's name: beside its number stands whose it is.
      select ${columns({
        label: sql`concat_ws(' · ', ref, (select name from app_user where id = of_user_id))`,
        amount_paisa: sql`amount_paisa`,
        logged: sql`json_build_object('action', action, 'entity', entity)`,
      })}
      from activity where shop_id = ${shop} and ${happenedIn(period, 'at')} and action = 'send' and entity <> 'day_report'`,
  } satisfies Partial<Record<SecurityKind, Sql>>
}
