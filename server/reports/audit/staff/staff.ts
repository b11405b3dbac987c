/*
 * Builds the staff part of the shop audit: one row per user with his sales, purchases, payments,
 * expenses and security flags in a period. Each kind of figure is read by its own query, grouped
 * by user, into a map keyed by user id. The maps that the asker may see then decide both who is
 * listed and which fields a row has, because the name of a map becomes the name of the field. The
 * totals are added up from the finished rows.
 */
import { sumRupees } from '../../../../contract/money.ts'
import type { AuditStaff, AuditStaffRow } from '../../../../contract/reports/audit-staff.ts'
import { type Sql, sql, type Transaction } from '../../../core/database/database.ts'
import { type Asker, canManage, defineRoutes, shopStaff } from '../../../core/http/requests.ts'
import { initiallyUnpaidPaisaSql, isLiveBillInPeriodSql, withProfit } from '../../figures/by-bill.ts'
import { dayInPeriodSql, type Period, readAuditPeriod } from '../../figures/periods.ts'
import { countSecurityEvents } from './security.ts'

export const auditStaff = defineRoutes((on) => {
  on.get('/shop-audit/staff', { who: shopStaff }, async (tx, asker, query) =>
    readAuditStaff(tx, asker, await readAuditPeriod(tx, asker, query)),
  )
})

/**
 * Lists everybody who entered something in the period, the user with the highest sales first. Returns aren't subtracted from the
 * sales.
 */
export async function readAuditStaff(tx: Transaction, asker: Asker, period: Period): Promise<AuditStaff> {
  const { shop } = asker
  // The column names carry no table name, so this condition fits only a query on a single table
  // with these columns. With a join, `shop_id` would be ambiguous.
  const isLiveInPeriodSql = sql`shop_id = ${shop} and ${dayInPeriodSql(period)} and voided_at is null`
  // `Part` only sets the type of the result and nothing checks it at run time, so the column names
  // in each query must equal the field names of that part of `AuditStaffRow`. Each query must also
  // return a user only once, as a second row would replace the first in the map.
  const readFiguresByUser = async <Part extends keyof AuditStaffRow>(query: Sql) => {
    const rows = await tx.list<{ user_id: string }>(query)
    return new Map(
      rows.map(({ user_id, ...figures }) => [user_id, figures as NonNullable<AuditStaffRow[Part]>]),
    )
  }

  // A user who only took goods back has no sales, but his returns are listed.
  const sales = await readFiguresByUser<'sales'>(sql`
    select user_id, rupees(coalesce(billed, 0)) as billed, coalesce(bills, 0) as bills, rupees(coalesce(discount, 0)) as discount,
      rupees(coalesce(profit, 0)) as profit, rupees(coalesce(on_credit, 0)) as on_credit, coalesce(returns, 0) as returns
    from (
      select user_id, count(*) as bills, sum(total_paisa) as billed, sum(discount_paisa) as discount,
        sum(${initiallyUnpaidPaisaSql.sale}) as on_credit, sum(profit)::bigint as profit
      from sale ${withProfit(shop, period)} where ${isLiveBillInPeriodSql('sale', shop, period)} group by user_id
    ) sold
    full join (select user_id, count(*) as returns from bill_return where ${isLiveInPeriodSql} and kind = 'sale' group by user_id) taken_back
      using (user_id)`)
  const purchases = await readFiguresByUser<'purchases'>(sql`
    select user_id, count(*) as bills, rupees(sum(total_paisa)) as total from purchase where ${isLiveInPeriodSql} group by user_id`)
  const payments = await readFiguresByUser<'payments'>(sql`
    select user_id, count(*) filter (where direction = 'in') as in_count, count(*) filter (where direction = 'out') as out_count
    from payment where ${isLiveInPeriodSql} group by user_id`)
  const expenses = await readFiguresByUser<'expenses'>(sql`
    select user_id, count(*) as count, rupees(sum(amount_paisa)) as amount from expense where ${isLiveInPeriodSql} group by user_id`)

  const isOwner = asker.user.role === 'owner'
  // For anybody but the owner the events aren't even counted. `security_shown` in the result tells
  // "hidden" from "nothing happened".
  const securityCounts = isOwner ? (await countSecurityEvents(tx, shop, period)).by_user : []
  const security = new Map(securityCounts.map(({ user_id, flags, kinds }) => [user_id, { flags, kinds }]))

  // Leave out purchases if the asker may not see them.
  const figureMaps = Object.entries({
    sales,
    ...(canManage(asker) && { purchases }),
    payments,
    expenses,
    security,
  })
  // A user found in several maps is still listed once, since `any` only tests whether his id
  // occurs. Somebody who only entered purchases is missing for an asker who may not see purchases,
  // because that map was left out above.
  const people = await tx.list<AuditStaffRow>(sql`
    select id as user_id, name as user_name from app_user
    where id = any(${figureMaps.flatMap(([, figures]) => [...figures.keys()])}::uuid[]) order by name, id`)
  // The sort is stable, so users with equal sales, or with none (counted as 0), stay in the order
  // by name from the query.
  const rows = people
    .map(
      (person): AuditStaffRow => ({
        ...person,
        ...Object.fromEntries(figureMaps.map(([name, figures]) => [name, figures.get(person.user_id)])),
      }),
    )
    .sort((a, b) => (b.sales?.billed ?? 0) - (a.sales?.billed ?? 0))
  const sumSales = (figure: 'billed' | 'discount') => sumRupees(rows.map((row) => row.sales?.[figure] ?? 0))
  return {
    totals: { sales_billed: sumSales('billed'), people: rows.length, discount: sumSales('discount') },
    security_shown: isOwner,
    rows,
  }
}
