/*
 * Ranks the parties of a shop by one metric and counts its customers, suppliers and other shops.
 * `rankedValuesSql` chooses a query that gives a value and a count for each party, and
 * `rankParties` wraps it to add totals, order, limit and names. Values are paisa or plain counts
 * inside SQL and are converted only for the answer. `countParties` works independently of the
 * metric, and the route joins both results.
 */
import { sumOf, toRupees } from '../../../../contract/money.ts'
import type { AuditPeopleMetric, AuditRankings } from '../../../../contract/reports/audit-people.ts'
import { rawSql, type Sql, sql, type Transaction } from '../../../core/database/database.ts'
import { Refusal } from '../../../core/http/refusal.ts'
import { type Asker, canManage, defineRoutes, shopStaff } from '../../../core/http/requests.ts'
import type { BillKind } from '../../../trade/bill-kinds.ts'
import { isUnreturnedLineSql } from '../../../trade/bill-sql.ts'
import {
  isLiveBillInPeriodSql,
  lineProfitPaisaSql,
  unreturnedPaisaSql,
  withProfit,
} from '../../figures/by-bill.ts'
import { isUnpaidBillSql, khatasOnDaySql } from '../../figures/khatas.ts'
import { countPartiesByKinds, periodEndSql } from '../../figures/people.ts'
import { type AuditPeriod, dayInPeriodSql, readAuditPeriod } from '../../figures/periods.ts'
import { sharePct } from '../../figures/shares.ts'

export const auditRankings = defineRoutes((on) => {
  on.get('/shop-audit/rankings', { who: shopStaff }, async (tx, asker, { metric, limit, ...query }) => {
    // Covers a new profit metric only if its name has this ending. `rankParties` makes no such
    // check, so any other caller must itself keep profits from people who may not see them.
    if (metric.endsWith('_profit') && !canManage(asker)) throw new Refusal('forbidden')
    const period = await readAuditPeriod(tx, asker, query)
    return {
      ...(await rankParties(tx, asker, period, metric, limit)),
      counts: await countParties(tx, asker.shop, period),
    }
  })
})

/**
 * The counts are the same for each metric, so a caller that needs several rankings can read them
 * once.
 */
export type Ranking = Omit<AuditRankings, 'counts'>

export const isCountMetric = (metric: AuditPeopleMetric) =>
  metric === 'customers_bills' || metric === 'suppliers_devices'

/** Ranks the parties by a figure, and returns the first `maxRows` of them. Parties with the value 0 are left out. */
export async function rankParties(
  tx: Transaction,
  asker: Asker,
  period: AuditPeriod,
  metric: AuditPeopleMetric,
  maxRows: number,
): Promise<Ranking> {
  // Sort suppliers by the number of bills if the user may not see what was paid to them: an order by amount would reveal it.
  const orderColumn = rawSql(metric === 'suppliers_purchases' && !canManage(asker) ? 'count' : 'value')
  // The window functions run before `limit`, so `parties` and `total` cover all ranked parties.
  // With the values 500, 300 and 200 and `maxRows` 2, two rows come back with `parties` 3 and
  // `total` 1,000. Negative values stay in, since only 0 is dropped. The order is repeated outside
  // because a join doesn't keep it, and `party_id` settles ties so that ranks don't change between
  // reads.
  const rows = await tx.list<
    Omit<Ranking['rows'][number], 'rank' | 'share'> & Record<'value' | 'parties' | 'total', number>
  >(sql`
    select party_id, name, name_ur, phone, value, count, parties, total from (
      select party_id, value::bigint, count::int, count(*) over () as parties, (sum(value) over ())::bigint as total
      from (${rankedValuesSql(metric, asker, period)}) party (party_id, value, count) where value <> 0
      order by ${orderColumn} desc, count desc, party_id limit ${maxRows}
    ) ranked join party on party.shop_id = ${asker.shop} and party.id = party_id
    order by ${orderColumn} desc, count desc, party_id`)
  const toDisplayValue = (value: number) => (isCountMetric(metric) ? value : toRupees(value))
  // Without rows there is nothing to read the totals from, so they become 0. Parties with equal
  // values still get different ranks. Shares are measured against all parties, so those of a
  // shortened list needn't add up to the whole.
  return {
    metric,
    parties: rows[0]?.parties ?? 0,
    total: toDisplayValue(rows[0]?.total ?? 0),
    rows: rows.map(({ parties, total, value, ...party }, index) => ({
      ...party,
      rank: index + 1,
      value: toDisplayValue(value),
      share: sharePct(value, total) ?? 0,
    })),
  }
}

/** SQL for the value by which each party is ranked, and the number of its bills or phones. */
function rankedValuesSql(metric: AuditPeopleMetric, { shop, day: today }: Asker, period: AuditPeriod): Sql {
  // Gives one row for each party and skips bills without one. Joined tables may have at most one
  // row per bill, or else the sums and the bill count would be multiplied.
  const billValuesSql = (kind: BillKind, valueSql: Sql, joinedTablesSql = sql``) => sql`
    select party_id, ${valueSql}, count(*) from ${rawSql(kind)} ${joinedTablesSql}
    where ${isLiveBillInPeriodSql(kind, shop, period)} and party_id is not null group by party_id`
  // Refers to the alias `line`, so each query that uses it must give its table of lines that name.
  const isUnreturnedInPeriodSql = sql`line.shop_id = ${shop} and ${dayInPeriodSql(period, 'line.day')} and ${isUnreturnedLineSql}`
  // The number of unpaid bills is known only for today. On past days it is 0.
  const khataValuesSql = (sign: 1 | -1, direction: 'in' | 'out') => sql`
    select party_id, balance_paisa * ${sign}, coalesce(bills, 0) from ${khatasOnDaySql(shop, period.as_of)} khata
    left join (
      select party_id, count(*) as bills from debt
      where shop_id = ${shop} and ${period.as_of === today} and direction = ${direction} and ${isUnpaidBillSql} group by party_id
    ) unpaid using (party_id)
    where balance_paisa * ${sign} > 0`

  // Each case must return party, value and count in this order, because `rankParties` names the
  // columns by position.
  switch (metric) {
    case 'customers_sales':
      return billValuesSql('sale', sql`sum(${unreturnedPaisaSql.sale})`)
    case 'customers_bills':
      return billValuesSql('sale', sql`count(*)`)
    case 'customers_profit':
      return billValuesSql('sale', sql`sum(profit)`, withProfit(shop, period))
    case 'suppliers_purchases':
      return billValuesSql('purchase', sql`sum(${unreturnedPaisaSql.purchase})`)
    // Counts the phones of each purchase first, so that the join keeps one row per bill: two bills
    // with 3 and 2 phones give the value 5 and the count 2. Bills with no phone left after returns
    // drop out.
    case 'suppliers_devices':
      return billValuesSql(
        'purchase',
        sql`sum(units)`,
        sql`join (
          select purchase_id, count(*) as units from purchase_line line where ${isUnreturnedInPeriodSql} and device_id is not null group by purchase_id
        ) kept on purchase_id = purchase.id`,
      )
    // Starts from the phones sold in the period and looks up the purchase each came from, which
    // may be older than the period. Matching `round` as well as the device credits the right
    // supplier when the shop has bought the same phone more than once. The count is of sold
    // phones, not bills.
    case 'suppliers_profit':
      return sql`
        select purchase.party_id, sum(${lineProfitPaisaSql}), count(*) from sale_line line
        join purchase_line bought on (bought.shop_id, bought.device_id, bought.round) = (line.shop_id, line.device_id, line.round)
        join purchase on purchase.shop_id = bought.shop_id and purchase.id = bought.purchase_id
        where ${isUnreturnedInPeriodSql} group by purchase.party_id`
    case 'receivable':
      return khataValuesSql(1, 'in')
    // The sign turns a balance of -5,000 paisa into the value 5,000. Balances in the other
    // direction become negative and are filtered out.
    case 'payable':
      return khataValuesSql(-1, 'out')
  }
}

/** Counts customers, suppliers and other shops: all of them, the new ones, and those with a bill in the period. */
export async function countParties(
  tx: Transaction,
  shop: string,
  period: AuditPeriod,
): Promise<AuditRankings['counts']> {
  const partyGroups = await countPartiesByKinds(tx, shop, period)
  // A sale means that the party has bought, a purchase that it has sold. Grouping by `party_id`
  // first makes a party with many bills count once. `offset 0` keeps Postgres from merging the
  // subquery into the outer query. Bills without a party find no match and drop out, as do deleted
  // parties and those added after the period.
  const activeGroups = await tx.list<{
    kinds: string[]
    has_bought: boolean
    has_sold: boolean
    people: number
  }>(sql`
    select kinds, has_bought, has_sold, count(*) as people from (
      select party_id, bool_or(is_sale) as has_bought, bool_or(not is_sale) as has_sold from (
        select party_id, true as is_sale from sale where ${isLiveBillInPeriodSql('sale', shop, period)}
        union all
        select party_id, false from purchase where ${isLiveBillInPeriodSql('purchase', shop, period)}
      ) bill group by party_id
    ) dealt cross join lateral (select * from party where shop_id = ${shop} and id = party_id offset 0) party
    where deleted_at is null and created_at < ${periodEndSql(period)} group by 1, 2, 3`)
  // A party with several kinds counts under each of them, so the results overlap and mustn't be
  // added up. If 4 people are both customer and supplier but only bought, they add 4 to the active
  // customers and 0 to the active suppliers.
  const countKind = (kind: string, isActive: (group: (typeof activeGroups)[number]) => boolean) => {
    const groupsOfKind = partyGroups.filter(({ kinds }) => kinds.includes(kind))
    return {
      total: sumOf(groupsOfKind, ({ count_at_end }) => count_at_end),
      new: sumOf(groupsOfKind, ({ added_count }) => added_count),
      active: sumOf(activeGroups, (group) =>
        group.kinds.includes(kind) && isActive(group) ? group.people : 0,
      ),
    }
  }
  return {
    customer: countKind('customer', ({ has_bought }) => has_bought),
    supplier: countKind('supplier', ({ has_sold }) => has_sold),
    shop: countKind('shop', ({ has_bought, has_sold }) => has_bought || has_sold),
  }
}
