import type {
  ActivityEntry,
  ShopActivityEntry,
  StaffActivityRow,
} from '../../contract/reports/staff-activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { type Asker, defineRoutes, owner, type RequestTo } from '../core/http/requests.ts'
import { nextPageSql } from '../core/pagination.ts'
import { repairingLabNameSql } from '../repairs/repair-sql.ts'
import { isStaffOfShopSql } from '../users/staff.ts'
import { isLiveBillInPeriodSql, unreturnedPaisaSql } from './figures/by-bill.ts'
import { dayInPeriodSql, type Period, readPeriod, timestampInPeriodSql } from './figures/periods.ts'
import { repairPaymentsSql } from './figures/repairs.ts'

/** What each user did: his figures, and the activity log behind them. */
export const staffActivity = defineRoutes((on) => {
  on.get('/staff-activity', { who: owner }, (tx, asker, query) =>
    listStaffActivity(tx, asker, readPeriod(asker, query)),
  )
  on.get('/staff-activity/:user_id/log', { who: owner }, listLog)
})

/** Lists what every user of the shop did. Returns are subtracted from sales and purchases. */
const listStaffActivity = (tx: Transaction, { shop, day }: Pick<Asker, 'shop' | 'day'>, period: Period) =>
  tx.list<StaffActivityRow>(sql`
    with sold as (
      select user_id, count(*) as bills, sum(${unreturnedPaisaSql.sale}) as paisa, sum(paid_paisa) as paid_paisa
      from sale where ${isLiveBillInPeriodSql('sale', shop, period)} group by 1
    ),
    bought as (
      select user_id, count(*) as bills, sum(${unreturnedPaisaSql.purchase}) as paisa
      from purchase where ${isLiveBillInPeriodSql('purchase', shop, period)} group by 1
    ),
    received_payments as (
      select user_id, sum(paisa) as paisa from (
        select user_id, amount_paisa as paisa from payment
        where shop_id = ${shop} and ${dayInPeriodSql(period)} and direction = 'in' and voided_at is null
        union all
        select user_id, paisa from ${repairPaymentsSql(shop)} payment where ${dayInPeriodSql(period)} and direction = 'in'
      ) payment group by 1
    ),
    spent as (
      select user_id, sum(amount_paisa) as paisa from expense
      where shop_id = ${shop} and ${dayInPeriodSql(period)} and voided_at is null group by 1
    ),
    -- Repairs that the user took in, and repairs that he did.
    repairs as (
      select user_id, count(*) as jobs from (
        select user_id, id from repair_job where shop_id = ${shop} and ${dayInPeriodSql(period)} and status <> 'cancelled'
        union
        select technician_id, id from repair_job
        where shop_id = ${shop} and ${dayInPeriodSql(period, 'coalesce(ready_on, closed_on)')} and status in ('repaired', 'delivered') and technician_id is not null
          and ${repairingLabNameSql} is null
      ) job group by 1
    ),
    logged as (select user_id, count(*) as entries from activity where shop_id = ${shop} and ${isActivityInPeriodSql(period)} group by 1)
    select user_id, name as user_name, role, is_superuser as is_provider, is_active, moment(last_login_at) as last_login_at,
      (select status from attendance where shop_id = ${shop} and attendance.user_id = staff.user_id and day = ${day}) as today,
      coalesce(sold.bills, 0) as sales_count, rupees(coalesce(sold.paisa, 0)) as sales_total,
      rupees(coalesce(sold.paid_paisa, 0) + coalesce(received_payments.paisa, 0)) as received,
      coalesce(bought.bills, 0) as purchases_count, rupees(coalesce(bought.paisa, 0)) as purchases_total,
      rupees(coalesce(spent.paisa, 0)) as expenses_total, coalesce(repairs.jobs, 0) as repairs_count,
      coalesce(logged.entries, 0) as actions
    from (
      select id as user_id, name, role, is_superuser, is_active, last_login_at from app_user
      where ${isStaffOfShopSql(shop)} or (is_superuser and id in (select user_id from logged))
    ) staff
    left join sold using (user_id) left join bought using (user_id) left join received_payments using (user_id)
    left join spent using (user_id) left join repairs using (user_id) left join logged using (user_id)
    order by is_superuser, not is_active, role <> 'owner', name, user_id`)

async function listLog(
  tx: Transaction,
  asker: Asker,
  { user_id, before, ...requestedPeriod }: RequestTo<'GET /staff-activity/:user_id/log'>,
) {
  return tx.list<ActivityEntry>(sql`
    select id, action, entity, ref, moment(at) as at, rupees(amount_paisa) as amount from activity
    where user_id = ${user_id} and ${isActivityInPeriodSql(readPeriod(asker, requestedPeriod))}
      and ${await nextPageSql(tx, asker.shop, 'activity', before, ['at'])}`)
}

/** Lists the newest activities in the whole shop, including those of the provider's staff. */
export const listLatestActivity = (tx: Transaction, shop: string, maxRows: number) =>
  tx.list<ShopActivityEntry>(sql`
    select name as who, action, entity, ref, moment(at) as at
    from activity join app_user on app_user.id = user_id
    where shop_id = ${shop} order by activity.at desc limit ${maxRows}`)

const isActivityInPeriodSql = (period: Period) => timestampInPeriodSql(period, 'activity.at')
