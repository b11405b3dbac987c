import { sumOf } from '../../../../contract/money.ts'
import {
  type AuditSecurity,
  type SecurityEvent,
  SecurityKind,
} from '../../../../contract/reports/audit-staff.ts'
import { joinSql, sql, type Transaction } from '../../../core/database/database.ts'
import { defineRoutes, owner } from '../../../core/http/requests.ts'
import { readShopSettings } from '../../../core/shop-settings.ts'
import { type Period, readAuditPeriod, readInChunks } from '../../figures/periods.ts'
import { securityQueries } from './security/queries.ts'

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
  const securityCounts = await countSecurityEvents(tx, shop, period)
  const shownKinds = securityKinds.filter(
    (eventKind) => securityCounts.counts[eventKind] && (!kind || eventKind === kind),
  )
  if (!shownKinds.length) return { ...securityCounts, rows: [] }

  const queriesByKind = securityQueries(shop, period)
  const events: SecurityEvent[] = []
  // Read each kind of record with a statement of its own, so that other requests get their turn in between.
  for (const eventKind of shownKinds)
    events.push(
      ...(await tx.list<SecurityEvent>(sql`
        select ${eventKind}::text as kind, label, ref, (select name from app_user where id = user_id) as user_name, moment(at) as at,
          coalesce(to_json(was), to_json(before)) as before, coalesce(to_json(becomes), to_json(after)) as after,
          reason, approved_by, rupees(amount_paisa) as amount, link, logged
        from (select * from (${queriesByKind[eventKind]}) source order by at desc limit ${maxRows}) event
        order by event.at desc, ref, label`)),
    )
  const rows = events.sort((a, b) => (a.at < b.at ? 1 : a.at > b.at ? -1 : 0)).slice(0, maxRows)
  return { ...securityCounts, rows }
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
  const flag_at: AuditSecurity['flag_at'] = {
    asking_changed: 5,
    below_asking: 3,
    below_cost: 2,
    discount: 5,
    void: 3,
    bypass: audit_prefs.bypass_min,
    pin_wrong: 3,
    price_refused: 5,
  }
  const chunkCounts = await readInChunks(period, (chunk) => {
    const queriesByKind = securityQueries(shop, chunk)
    const countQueries = securityKinds.map(
      (kind) =>
        sql`select ${kind}::text as kind, user_id, count(*) from (${queriesByKind[kind]}) source group by user_id`,
    )
    return tx.list<{ kind: SecurityKind; user_id: string; user_name: string; count: number }>(sql`
      select kind, user_id, name as user_name, count
      from (${joinSql(countQueries, ' union all ')}) counted join app_user on app_user.id = user_id`)
  })
  const eventCounts = chunkCounts.flat().sort((a, b) => a.user_name.localeCompare(b.user_name))

  const sumCounts = (rows: typeof eventCounts) => sumOf(rows, (row) => row.count)
  const countByKind = (rows: typeof eventCounts): AuditSecurity['counts'] =>
    Object.fromEntries(
      securityKinds
        .map((kind) => [kind, sumCounts(rows.filter((row) => row.kind === kind))])
        .filter(([, count]) => count),
    )
  const by_user = [...new Set(eventCounts.map((row) => row.user_id))]
    .map((user) => eventCounts.filter((row) => row.user_id === user))
    .sort((a, b) => sumCounts(b) - sumCounts(a))
    .map((rows) => {
      const { user_id, user_name } = rows[0]!
      const kindCounts = countByKind(rows)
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
