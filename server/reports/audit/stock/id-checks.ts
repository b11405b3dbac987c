/*
 * Reports the results of ID checks and the cases in which a check was skipped. `readIdChecks`
 * counts the units by status, counts the checks saved in the period and lists the skipped ones. If
 * there are any, `listUsersSkippingChecks` compares each user's skips with the units he bought and
 * marks those that stand out. `checkStatuses` fixes which statuses are reported and in which
 * order.
 */
import type { AuditVerification } from '../../../../contract/reports/audit-goods.ts'
import type { VerificationStatus } from '../../../../contract/stock/values.ts'
import { listViaJson, sql, type Transaction } from '../../../core/database/database.ts'
import { defineRoutes, shopStaff } from '../../../core/http/requests.ts'
import { readShopSettings } from '../../../core/shop-settings.ts'
import { isNotRemovedSql, isOnShelfSql, joinedUnitLabelSql, withNames } from '../../../stock/unit-sql.ts'
import { isLiveBillInPeriodSql } from '../../figures/by-bill.ts'
import { dayInPeriodSql, type Period, readAuditPeriod } from '../../figures/periods.ts'
import { sharePct } from '../../figures/shares.ts'

export const auditIdChecks = defineRoutes((on) => {
  on.get('/shop-audit/verification', { who: shopStaff }, async (tx, asker, query) =>
    readIdChecks(tx, asker.shop, await readAuditPeriod(tx, asker, query)),
  )
})

/** The results of ID checks, in the order in which the screen shows them. */
export const checkStatuses = ['clear', 'pending', 'flagged', 'not_required'] as const

/**
 * The period applies only to the saved checks and the skipped ones. The counts for the stock and
 * for all devices show the present status of the units, whatever period was chosen.
 */
export async function readIdChecks(
  tx: Transaction,
  shop: string,
  period: Period,
): Promise<AuditVerification> {
  type Count = { status: VerificationStatus; units: number }
  const inStockCounts = await tx.list<Count>(sql`
    select verification_status as status, count(*) as units from device where shop_id = ${shop} and ${isOnShelfSql} group by 1`)
  // Count each status separately: the index makes this faster than grouping the units of all years.
  const allTimeCounts = await tx.list<Count>(sql`
    select counted_status as status, (select count(*) from device where shop_id = ${shop} and ${isNotRemovedSql} and verification_status = counted_status) as units
    from unnest(${checkStatuses}::text[]) counted_status`)
  const savedCheckCounts = await tx.list<{ status: VerificationStatus; saved: number }>(sql`
    select result as status, count(*) as saved from id_check where shop_id = ${shop} and ${dayInPeriodSql(period)} group by 1`)
  // Reads one row per skip, not per unit: a unit whose check was skipped twice is listed twice and
  // counts twice in `bypasses`.
  const rows = await listViaJson<AuditVerification['rows'][number]>(
    tx,
    sql`
    select device_id, ${joinedUnitLabelSql} as label, imei1, moment(at) as at, reason, previous,
      (select name from app_user where id = user_id) as user_name,
      (select name from party where shop_id = ${shop} and id = party_id) as party_name
    from id_check_skip skip join device on device.shop_id = skip.shop_id and device.id = device_id ${withNames}
    where skip.shop_id = ${shop} and ${dayInPeriodSql(period)} order by skip.at desc, imei1`,
  )
  // A grouped query returns no row for a status without units, so fill the gaps with 0. If only
  // `clear` came back with 12, the result is 12 for `clear` and 0 for the other three.
  const valuesByStatus = <Row extends { status: string }>(rows: Row[], column: keyof Row) =>
    Object.fromEntries(
      checkStatuses.map((status) => [status, rows.find((row) => row.status === status)?.[column] ?? 0]),
    )
  // The counts for the period go out without `not_required`; the two counts of units keep it.
  const { not_required, ...checks_in_period } = valuesByStatus(savedCheckCounts, 'saved')
  return {
    in_stock: valuesByStatus(inStockCounts, 'units'),
    all_devices: valuesByStatus(allTimeCounts, 'units'),
    checks_in_period,
    bypasses: rows.length,
    by_user: rows.length ? await listUsersSkippingChecks(tx, shop, period) : [],
    rows,
  }
}

/**
 * Starts from the users who skipped a check, so a user who bought units but skipped nothing isn't
 * listed. `intakes` counts the purchase lines that have a device, not the bills.
 */
async function listUsersSkippingChecks(tx: Transaction, shop: string, period: Period) {
  const { bypass_min, bypass_share } = (await readShopSettings(tx, shop)).audit_prefs
  const users = await tx.list<Omit<AuditVerification['by_user'][number], 'share' | 'unusual'>>(sql`
    select (select name from app_user where id = user_id) as user_name, bypasses, flagged_bypassed, coalesce(intakes, 0) as intakes
    from (
      select user_id, count(*) as bypasses, count(*) filter (where previous = 'flagged') as flagged_bypassed
      from id_check_skip where shop_id = ${shop} and ${dayInPeriodSql(period)} group by user_id
    ) skipped left join (
      select user_id, count(*) as intakes
      from purchase join purchase_line line on line.shop_id = purchase.shop_id and purchase_id = purchase.id
      where ${isLiveBillInPeriodSql('purchase', shop, period)} and device_id is not null group by user_id
    ) bought using (user_id)
    order by bypasses desc, user_name`)
  // One skipped check on a flagged unit is enough to be unusual. Otherwise both limits must be
  // reached: with a minimum of 3 and a share of 20, 4 skips on 15 units count (400 >= 300), but 4
  // on 25 don't (400 < 500). Without purchases the right side is 0, so the minimum alone decides.
  return users.map((user) => ({
    ...user,
    share: sharePct(user.bypasses, user.intakes),
    // Don't use `share` here: it is empty for a user who entered no purchases in this period, even if he skipped ID checks.
    unusual:
      user.flagged_bypassed > 0 ||
      (user.bypasses >= bypass_min && user.bypasses * 100 >= bypass_share * user.intakes),
  }))
}
