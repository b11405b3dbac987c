import type { Day } from '../../../../contract/days.ts'
import { type Paisa, sumOf, toRupees } from '../../../../contract/money.ts'
import type { OpenLending } from '../../../../contract/reports/audit-lending.ts'
import { sql, type Transaction } from '../../../core/database/database.ts'
import { type OpenAmount, replayFreeMoney, sortByAge } from '../../../money/free-money.ts'
import { readFreeMoney } from '../../../money/recalculate.ts'

/** SQL for the open len-den in rows of `payment`. Positive: the party owes the shop. Negative: the shop owes the party. */
export const openPaisaSql = sql`sum(case direction when 'out' then open_paisa else -open_paisa end)::bigint`

/**
 * Calculates the open len-den at the end of a day. Only today's amounts are stored, so the free money of each khata is calculated
 * again up to that day.
 */
export async function sumOpenLendingOn(tx: Transaction, shop: string, day: Day): Promise<OpenLending> {
  const isLendingUpToDaySql = sql`payment.shop_id = ${shop} and is_lending and payment.day <= ${day}`
  // Len-den that was open at the end of `day`, but was voided or used for a bill later.
  const entriesClosedLater = await tx.list<OpenAmount & { party_id: string; existsSince: string }>(sql`
    select id || ' then' as id, party_id, 'lending' as kind, direction, paisa, day || ' ' || moment(at) as "existsSince" from (
      select *, amount_paisa as paisa from payment
      where ${isLendingUpToDaySql} and voided_at is not null and exists (
        select from journal_entry undoing
        where undoing.shop_id = payment.shop_id and undoing.document_id = payment.id and reverses_id is not null and undoing.day > ${day}
      )
      union all
      select *, (
        select sum(allocation.amount_paisa) from allocation join debt using (shop_id, document_id)
        where shop_id = ${shop} and payment_id = payment.id and debt.day > ${day}
      )::bigint from payment where ${isLendingUpToDaySql} and allocated_paisa > 0
    ) entry where paisa > 0`)
  const people = await tx.list<{ party_id: string; paisa: Paisa; has_moved: boolean }>(sql`
    select party_id, ${openPaisaSql} as paisa, exists (
      select from journal_line line where line.shop_id = ${shop} and line.party_id = payment.party_id and line.day > ${day}
    ) as has_moved
    from payment where ${isLendingUpToDaySql} group by party_id`)

  const openAmounts: Paisa[] = []
  for (const { party_id, paisa, has_moved } of people) {
    if (!has_moved) {
      openAmounts.push(paisa)
      continue
    }
    const { khataAmounts } = await readFreeMoney(tx, shop, party_id)
    const entriesUpToDay = sortByAge(
      [...khataAmounts, ...entriesClosedLater.filter((entry) => entry.party_id === party_id)].filter(
        ({ existsSince }) => existsSince.slice(0, 10) <= day,
      ),
    )
    const { openLendings } = replayFreeMoney(entriesUpToDay)
    openAmounts.push(
      sumOf(
        entriesUpToDay,
        ({ id, direction }) => (openLendings.get(id) ?? 0) * (direction === 'out' ? 1 : -1),
      ),
    )
  }
  return sumBothSides(openAmounts)
}

/** Whether a voided row of `payment` was replaced by an edited one. */
export const wasEditedSql = sql`exists (
  select from journal_entry undoing
  where undoing.shop_id = payment.shop_id and undoing.document_id = payment.id and undoing.cause = 'correction'
)`

/** Sums the open len-den of all parties, separately for what they owe the shop and what the shop owes them. */
export function sumBothSides(openAmounts: Paisa[]): OpenLending {
  const sumSide = (sign: 1 | -1) => {
    const amounts = openAmounts.filter((paisa) => Math.sign(paisa) === sign)
    return { amount: toRupees(sumOf(amounts, Math.abs)), people: amounts.length }
  }
  return { owed_to_shop: sumSide(1), shop_owes: sumSide(-1) }
}
