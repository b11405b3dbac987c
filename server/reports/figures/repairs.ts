import type { Paisa } from '../../../contract/money.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { labChargesSql } from '../../repairs/repair-sql.ts'
import { dayInPeriodSql, type Period } from './periods.ts'

interface ClosedRepairs {
  /** The number of customers' phones that were returned without repair. */
  not_fixed: number
  /** The number of customers' phones that were returned repaired. `income_paisa` is what was billed for them. */
  bills: number
  income_paisa: Paisa
  /** The part of `income_paisa` that is still owed. */
  due_paisa: Paisa
  parts_paisa: Paisa
  labs_paisa: Paisa
}

/**
 * Sums the repairs that were closed in the period. Leaves out repairs of the shop's own phones, whose costs are a part of the
 * phones' cost.
 */
export const sumClosedRepairs = (tx: Transaction, shop: string, period: Period) =>
  tx.one<ClosedRepairs>(sql`
    select count(party_id) filter (where status = 'returned_unrepaired') as not_fixed,
      count(party_id) filter (where status = 'delivered') as bills,
      coalesce(sum(total_paisa) filter (where party_id is not null and status = 'delivered'), 0)::bigint as income_paisa,
      coalesce(sum((
        select due_paisa from debt where debt.shop_id = repair_job.shop_id and document_id = repair_job.id
      )) filter (where status = 'delivered'), 0)::bigint as due_paisa,
      coalesce(sum(parts_cost_paisa) filter (where party_id is not null), 0)::bigint as parts_paisa,
      coalesce(sum(${labChargesSql}) filter (where party_id is not null), 0)::bigint as labs_paisa
    from repair_job where shop_id = ${shop} and ${dayInPeriodSql(period, 'closed_on')} and voided_at is null`)

/**
 * SQL for the money that customers have paid for repairs, and the shop has paid to labs. The payments come from the ledger, because
 * a repair is paid on several days: an advance first, the rest later. A repair that was given back on udhaar has a payment of 0.
 */
export const repairPaymentsSql = (shop: string) => sql`(
  select entry.party_id, user_id, entry.day, case money_reason when 'repair_parts' then 'out' else 'in' end as direction,
    coalesce(debit_paisa + credit_paisa, 0) as paisa
  from journal_entry entry
  left join journal_line line on line.shop_id = entry.shop_id and line.entry_id = entry.id and money_reason in ('repairs', 'repair_parts')
  where entry.shop_id = ${shop} and type = 'repair' and not reversed and entry.party_id is not null
)`
