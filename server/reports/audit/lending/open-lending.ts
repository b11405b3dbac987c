import type { Day } from '../../../../contract/days.ts'
import { type Paisa, sumOf, toRupees } from '../../../../contract/money.ts'
import type { OpenLending } from '../../../../contract/reports/audit-lending.ts'
import { sql, type Transaction } from '../../../core/database/database.ts'
import { shopDaySql } from '../../../core/periods.ts'

/** SQL for the open len-den in rows of `payment`. Positive: the party owes the shop. Negative: the shop owes the party. */
export const openLendingPaisaSql = sql`sum(case direction when 'out' then open_paisa else -open_paisa end)::bigint`

/** Sums the len-den that was open at the end of a day, with entries that were deleted later. */
export async function sumOpenLendingOn(tx: Transaction, shop: string, day: Day): Promise<OpenLending> {
  const openAmounts = await tx.list<{ paisa: Paisa }>(sql`
    select ${openLendingPaisaSql} as paisa from (
      select party_id, direction, amount_paisa - coalesce((
        select sum(repaid.amount_paisa) from (
          select amount_paisa, at, null as undone_at from settlement
          where settlement.shop_id = ${shop} and payment.id in (debit_id, credit_id)
          union all
          select amount_paisa, at, undone_at from undone_repayment where shop_id = ${shop} and lending_id = payment.id
        ) repaid
        where ${shopDaySql(sql`repaid.at`)} <= ${day} and (undone_at is null or ${shopDaySql(sql`undone_at`)} > ${day})
      ), 0) as open_paisa
      from payment where shop_id = ${shop} and is_lending and day <= ${day} and (voided_at is null or exists (
        select from journal_entry reversal
        where reversal.shop_id = payment.shop_id and reversal.document_id = payment.id and reverses_id is not null and reversal.day > ${day}
      ))
    ) entry group by party_id`)
  return sumOwedAndOwing(openAmounts.map(({ paisa }) => paisa))
}

/** Whether a voided row of `payment` was replaced by an edited one. */
export const wasEditedSql = sql`exists (
  select from journal_entry reversal
  where reversal.shop_id = payment.shop_id and reversal.document_id = payment.id and reversal.reversal_kind = 'correction'
)`

/** Sums the open len-den of all parties, separately for what they owe the shop and what the shop owes them. */
export function sumOwedAndOwing(openAmounts: Paisa[]): OpenLending {
  const sumSide = (sign: 1 | -1) => {
    const amounts = openAmounts.filter((paisa) => Math.sign(paisa) === sign)
    return { amount: toRupees(sumOf(amounts, Math.abs)), people: amounts.length }
  }
  return { owed_to_shop: sumSide(1), shop_owes: sumSide(-1) }
}
