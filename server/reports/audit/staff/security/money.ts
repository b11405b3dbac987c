import { toPaisa } from '../../../../../contract/money.ts'
import type { SecurityKind } from '../../../../../contract/reports/audit-staff.ts'
import { type Sql, sql } from '../../../../core/database/database.ts'
import { drawerDifferencePaisaSql } from '../../../../money/day-close.ts'
import { dayInPeriodSql, type Period, timestampInPeriodSql } from '../../../figures/periods.ts'
import { entryAccountsSql, eventColumnsSql, fromEntryLinesSql, linkSql, partyNameSql } from './columns.ts'

/**
 * Money that changed without a bill, payment or expense: opening balances, transfers between own accounts, and differences in the
 * counted cash.
 */
export function moneyQueries(shop: string, period: Period) {
  /**
   * SQL for the opening balance of a money account before an entry (`<`) or after it (`<=`). Each entry books only a difference,
   * so the differences are added up.
   */
  const openingBalanceSql = (operatorSql: Sql) => sql`(
    select rupees(sum(debit_paisa - credit_paisa)) from journal_entry part
    join journal_line line on line.shop_id = part.shop_id and line.entry_id = part.id and account = 'cash'
    where part.shop_id = entry.shop_id and part.document_id = entry.document_id and part.written_at ${operatorSql} entry.written_at
  )`

  return {
    opening_balance: sql`
      select ${eventColumnsSql({
        at: sql`written_at`,
        label: sql`coalesce(${partyNameSql(shop, sql`entry.party_id`)}, ${entryAccountsSql}, '')`,
        ref: sql`document_no`,
        before: openingBalanceSql(sql`<`),
        after: openingBalanceSql(sql`<=`),
        reason: sql`memo`,
        amount_paisa: fromEntryLinesSql(
          sql`sum(debit_paisa - credit_paisa)`,
          sql`account in ('people', 'cash')`,
        ),
        link: sql`case when party_id is not null then ${linkSql('party', sql`party_id`)} end`,
      })}
      from journal_entry entry
      where shop_id = ${shop} and type = 'opening_balance' and ${timestampInPeriodSql(period, 'written_at')} and reverses_id is null`,

    transfer: sql`
      select ${eventColumnsSql({
        label: entryAccountsSql,
        ref: sql`document_no`,
        reason: sql`memo`,
        amount_paisa: fromEntryLinesSql(sql`sum(debit_paisa)`),
      })}
      from journal_entry entry where shop_id = ${shop} and type = 'transfer' and ${dayInPeriodSql(period)} and reverses_id is null`,

    // Ignore differences below 100 rupees: counted cash is never exact to the rupee.
    drawer: sql`
      select ${eventColumnsSql({
        label: sql`''`,
        before: sql`rupees(counted_paisa - difference)`,
        after: sql`rupees(counted_paisa)`,
        amount_paisa: sql`difference`,
      })}
      from day_close, lateral (select ${drawerDifferencePaisaSql} as difference) drawer
      where shop_id = ${shop} and ${dayInPeriodSql(period)} and abs(difference) >= ${toPaisa(100)}`,
  } satisfies Partial<Record<SecurityKind, Sql>>
}
