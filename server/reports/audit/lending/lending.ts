import type { Day } from '../../../../contract/days.ts'
import { toPaisa } from '../../../../contract/money.ts'
import type { AuditLending } from '../../../../contract/reports/audit-lending.ts'
import { type Sql, sql, type Transaction } from '../../../core/database/database.ts'
import { type Asker, defineRoutes, shopStaff } from '../../../core/http/requests.ts'
import { dueLendings, lendingEntries } from '../../../money/lending.ts'
import {
  type AuditPeriod,
  bucketSql,
  chooseGranularity,
  dayInPeriodSql,
  fillBuckets,
  type Period,
  readAuditPeriod,
} from '../../figures/periods.ts'
import { openLendingPaisaSql, sumOpenLendingOn, sumOwedAndOwing, wasEditedSql } from './open-lending.ts'

export const auditLending = defineRoutes((on) => {
  on.get('/shop-audit/lending', { who: shopStaff }, async (tx, asker, query) => {
    const period = await readAuditPeriod(tx, asker, query)
    return {
      ...(await readAuditLending(tx, asker, period)),
      ...(query.as_of && { as_of: await sumOpenLendingOn(tx, asker.shop, period.as_of) }),
    }
  })
})

type RowOf<List extends keyof AuditLending> = AuditLending[List] extends (infer Row)[] ? Row : never

/** Money that was lent or borrowed without a bill. Voided entries are included only in `voided`. */
export async function readAuditLending(
  tx: Transaction,
  { shop, day: today }: Asker,
  period: AuditPeriod,
  maxEntries = 500,
): Promise<AuditLending> {
  const isLendingSql = sql`payment.shop_id = ${shop} and is_lending`
  const isLiveLendingSql = sql`${isLendingSql} and voided_at is null`
  const isLiveLendingInPeriodSql = sql`${isLiveLendingSql} and ${dayInPeriodSql(period)}`
  const partyNameSql = sql`(select name from party where shop_id = ${shop} and id = party_id)`
  const lentAndBorrowedSql = sql`${sumPaymentsSql('out', period)} as lent, ${sumPaymentsSql('in', period)} as borrowed`

  const people = await tx.list<RowOf<'people'>>(sql`
    select party_id, ${partyNameSql} as name, ${lentAndBorrowedSql},
      (select max(day) from payment where ${isLiveLendingSql} and party_id = entry.party_id) as last_date, rupees(${openLendingPaisaSql}) as open,
      (select rupees(balance_paisa) from party where shop_id = ${shop} and id = party_id) as khata
    from (select * from ${lendingEntries} where ${isLiveLendingSql} and (open_paisa > 0 or ${dayInPeriodSql(period)})) entry
    group by party_id having ${openLendingPaisaSql} <> 0 or bool_or(${dayInPeriodSql(period)})
    order by abs(${openLendingPaisaSql}) desc, last_date desc, name, party_id`)
  const series = await tx.list<RowOf<'series'>>(
    sql`select ${bucketSql(period)} as bucket, ${lentAndBorrowedSql} from payment where ${isLiveLendingInPeriodSql} group by 1`,
  )
  return {
    ...sumOwedAndOwing(people.map(({ open }) => toPaisa(open))),
    totals: await tx.one<AuditLending['totals']>(sql`
      select ${lentAndBorrowedSql}, ${sumPaymentsSql('out', period.previous)} as previous_lent, ${sumPaymentsSql('in', period.previous)} as previous_borrowed,
        count(*) filter (where direction = 'out' and ${dayInPeriodSql(period)}) as lent_count,
        count(*) filter (where direction = 'in' and ${dayInPeriodSql(period)}) as borrowed_count,
        (
          select rupees(coalesce(sum(settled_part.amount_paisa), 0)::bigint)
          from debt join settlement settled_part on settled_part.shop_id = debt.shop_id and document_id in (debit_id, credit_id)
          where debt.shop_id = ${shop} and document_type = 'lending' and made_by is null
        ) as adjusted_on_bills,
        (select count(*) from payment where ${isLendingSql} and ${dayInPeriodSql(period)} and voided_at is not null and not ${wasEditedSql}) as voided
      from payment where ${isLiveLendingSql} and (${dayInPeriodSql(period)} or ${dayInPeriodSql(period.previous)})`),
    series: fillBuckets(period, series, { lent: 0, borrowed: 0 }),
    granularity: chooseGranularity(period),
    by_method: await tx.list<RowOf<'by_method'>>(sql`
      select (select kind from cash_account where shop_id = ${shop} and id = cash_account_id) as method, ${lentAndBorrowedSql}
      from payment where ${isLiveLendingInPeriodSql} group by 1 order by sum(amount_paisa) desc, 1`),
    due: await tx.list<RowOf<'due'>>(sql`
      select party_id, party_name as name, ${dueStatusSql(today)} as status, case direction when 'in' then 'we_owe' else 'they_owe' end as side,
        due_date, case when late_paisa > 0 then ${today}::date - due_date else 0 end as days_late,
        rupees(case when late_paisa > 0 then late_paisa else open_paisa end) as amount
      from ${dueLendings(shop, today)} order by due_date, amount desc, no`),
    people,
    entries: await tx.list<RowOf<'entries'>>(sql`
      select id, party_id, ${partyNameSql} as party_name, direction, no, day as date, (select name from app_user where id = user_id) as by,
        notes, rupees(amount_paisa) as amount
      from payment where ${isLiveLendingInPeriodSql} order by day desc, at desc, no desc limit ${maxEntries}`),
  }
}

const sumPaymentsSql = (direction: 'in' | 'out', period: Period): Sql =>
  sql`rupees(coalesce(sum(amount_paisa) filter (where direction = ${direction} and ${dayInPeriodSql(period)}), 0))`

const dueStatusSql = (today: Day) => sql`case
  when late_paisa > 0 then 'late' when due_date = ${today} then 'today'
  when due_date between ${today} and ${today}::date + 3 then 'soon' else 'later'
end`
