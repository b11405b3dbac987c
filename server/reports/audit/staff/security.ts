/*
 * Answers an owner's request for one audit period with a list of security events and their totals
 * by kind and by user. The route resolves the period first, then `readSecurityEvents` fetches the
 * rows and merges in the figures of `countSecurityEvents`. Both read `security_event` in the same
 * transaction, but the counts ignore the `kind` filter and the row limit, so `total` can be higher
 * than the number of rows.
 */
import { sumOf } from '../../../../contract/money.ts'
import {
  type AuditSecurity,
  type SecurityEvent,
  SecurityKind,
} from '../../../../contract/reports/audit-staff.ts'
import { emptySql, sql, type Transaction } from '../../../core/database/database.ts'
import { defineRoutes, owner } from '../../../core/http/requests.ts'
import { readShopSettings } from '../../../core/shop-settings.ts'
import { type Period, readAuditPeriod, timestampInPeriodSql } from '../../figures/periods.ts'

/** Lists every record that changed a price or broke a rule, and flags users who have too many of them. */
export const auditSecurity = defineRoutes((on) => {
  on.get('/shop-audit/security', { who: owner }, async (tx, asker, { kind, ...query }) =>
    readSecurityEvents(tx, asker.shop, await readAuditPeriod(tx, asker, query), { kind }),
  )
})

const securityKinds = SecurityKind.options

export async function readSecurityEvents(
  tx: Transaction,
  shop: string,
  period: Period,
  { kind, maxRows = 500 }: { kind?: SecurityKind | undefined; maxRows?: number },
): Promise<AuditSecurity> {
  // The sort names `security_event.at` in full because a bare `at` would mean the output column,
  // which holds the result of `moment(at)`.
  const rows = await tx.list<SecurityEvent>(sql`
    select kind, coalesce(label, ref, '') as label, ref, (select name from app_user where id = user_id) as user_name, moment(at) as at,
      before, after, reason, approved_by, rupees(amount_paisa) as amount, link, log_entry
    from security_event
    where shop_id = ${shop} and ${timestampInPeriodSql(period, 'at')} ${kind ? sql`and kind = ${kind}` : emptySql}
    order by security_event.at desc, ref, label limit ${maxRows}`)
  return { ...(await countSecurityEvents(tx, shop, period)), rows }
}

/**
 * Counts for each user the events that the owner should check, such as discounts and deleted bills. Flagged users come first,
 * then those with the most events.
 */
export async function countSecurityEvents(
  tx: Transaction,
  shop: string,
  period: Period,
): Promise<Omit<AuditSecurity, 'rows'>> {
  const { audit_prefs } = await readShopSettings(tx, shop)
  // The count from which a kind is flagged for a user, that number included: two `below_cost`
  // events are enough. A kind that is not listed here is never flagged.
  const flag_at: AuditSecurity['flag_at'] = {
    asking_changed: 5,
    below_asking: 3,
    below_cost: 2,
    discount: 5,
    void: 3,
    bypass: audit_prefs.bypass_min,
    pin_wrong: 3,
  }
  const eventCounts = await tx.list<{
    kind: SecurityKind
    user_id: string
    user_name: string
    count: number
  }>(sql`
    select kind, user_id, name as user_name, count(*) from security_event join app_user on app_user.id = user_id
    where shop_id = ${shop} and ${timestampInPeriodSql(period, 'at')} group by kind, user_id, name order by name`)

  const sumCounts = (rows: typeof eventCounts) => sumOf(rows, (row) => row.count)
  // Kinds without events are left out, so a lookup can return undefined.
  const countByKind = (rows: typeof eventCounts): AuditSecurity['counts'] =>
    Object.fromEntries(
      securityKinds
        .map((kind) => [kind, sumCounts(rows.filter((row) => row.kind === kind))])
        .filter(([, count]) => count),
    )
  // Users start in name order, and sorting is stable, so equal totals stay in that order. The last
  // sort below only compares whether a user has flags at all: one flag with 9 events comes before
  // three flags with 6.
  const by_user = [...new Set(eventCounts.map((row) => row.user_id))]
    .map((user) => eventCounts.filter((row) => row.user_id === user))
    .sort((a, b) => sumCounts(b) - sumCounts(a))
    .map((rows) => {
      const { user_id, user_name } = rows[0]!
      const kindCounts = countByKind(rows)
      // The fallback of -1 keeps a kind without events unflagged even if its threshold is 0.
      const flags = securityKinds.filter(
        (kind) => (kindCounts[kind] ?? -1) >= (flag_at[kind] ?? Number.POSITIVE_INFINITY),
      )
      return { user_id, user_name, flags, kinds: kindCounts }
    })
    .sort((a, b) => Math.sign(b.flags.length) - Math.sign(a.flags.length))
  return {
    total: sumCounts(eventCounts),
    kinds: securityKinds,
    counts: countByKind(eventCounts),
    by_user,
    flag_at,
  }
}
