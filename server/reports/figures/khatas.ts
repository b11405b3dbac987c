import type { Day } from '../../../contract/days.ts'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import type { UdhaarMovement } from '../../../contract/reports/audit-people.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { sumBills } from './by-bill.ts'
import { dayInPeriodSql, mapDays, type Period } from './periods.ts'

/*
 * The balance of a khata on a past day is today's balance minus what has changed it since. So a report of last month stays fast,
 * however old the shop is.
 */

/** Two sums over all khatas: what people owe the shop, and what the shop owes. They are never offset against each other. */
export interface KhataSums {
  receivable_paisa: Paisa
  payable_paisa: Paisa
  receivable_parties: number
  payable_parties: number
}

/** Sums all khatas at the end of each given day, for example `{ opening: dayBefore(period), closing: period.date_to }`. */
export async function sumKhatasOn<Name extends string>(
  tx: Transaction,
  shop: string,
  days: Record<Name, Day>,
): Promise<Record<Name, KhataSums>> {
  const distinctDays = [...new Set(Object.values<Day>(days))].sort()
  // Begin with today's sums, and subtract what has changed since each given day. `after`: the day since which these khatas have
  // changed. `null`: today's sums.
  const changes = await tx.list<KhataSums & { after: Day | null }>(sql`
    with khata_change as (
      select party_id, width_bucket(day - 1, ${distinctDays}::date[]) as day_index, sum(debit_paisa - credit_paisa)::bigint as paisa
      from journal_line where shop_id = ${shop} and day > ${distinctDays[0]} and account = 'people'
      group by 1, 2 having sum(debit_paisa - credit_paisa) <> 0
    ),
    khata_balance as (
      select day_index, paisa, (select balance_paisa from party where shop_id = ${shop} and id = party_id)
        - (sum(paisa) over (partition by party_id order by day_index desc))::bigint as balance_before
      from khata_change
    )
    select (${distinctDays}::date[])[day_index] as after,
      sum(greatest(balance_before, 0) - greatest(balance_before + paisa, 0))::bigint as receivable_paisa,
      sum(greatest(-balance_before, 0) - greatest(-balance_before - paisa, 0))::bigint as payable_paisa,
      sum((balance_before > 0)::int - (balance_before + paisa > 0)::int) as receivable_parties,
      sum((balance_before < 0)::int - (balance_before + paisa < 0)::int) as payable_parties
    from khata_balance group by day_index
    union all
    select null, coalesce(sum(greatest(balance_paisa, 0)), 0)::bigint, coalesce(sum(greatest(-balance_paisa, 0)), 0)::bigint,
      count(*) filter (where balance_paisa > 0), count(*) filter (where balance_paisa < 0)
    from party where shop_id = ${shop} and balance_paisa <> 0`)
  return mapDays(days, (day) => {
    const sumChanges = (name: keyof KhataSums) =>
      sumOf(changes, (change) => (!change.after || change.after >= day ? change[name] : 0))
    return {
      receivable_paisa: sumChanges('receivable_paisa'),
      payable_paisa: sumChanges('payable_paisa'),
      receivable_parties: sumChanges('receivable_parties'),
      payable_parties: sumChanges('payable_parties'),
    }
  })
}

/**
 * Builds SQL for the khatas at the end of a day: `from ${khatasOnDaySql(shop, day)} khata`. The columns are `party_id` and
 * `balance_paisa`. Parties with a balance of 0 are left out.
 */
export const khatasOnDaySql = (shop: string, day: Day) => sql`(
  select party_id, sum(paisa)::bigint as balance_paisa from (
    select id as party_id, balance_paisa as paisa from party where shop_id = ${shop} and balance_paisa <> 0
    union all
    select party_id, credit_paisa - debit_paisa from journal_line where shop_id = ${shop} and day > ${day} and account = 'people'
  ) part group by party_id having sum(paisa) <> 0
)`

/** 1 if the movement raises what people owe the shop, and -1 if it lowers that amount. */
export const movementSigns: Record<UdhaarMovement, 1 | -1> = {
  udhaar_given: 1,
  received: -1,
  sale_returns: -1,
  udhaar_taken: -1,
  paid: 1,
  purchase_returns: 1,
  lent: 1,
  borrowed: -1,
  repairs: 1,
  other: 1,
}

/** Sums the changes of all khatas in the period by movement. A deleted document lowers its movement on the day of the deletion. */
export async function readKhataMovements(tx: Transaction, shop: string, period: Period) {
  const sums = await tx.list<{ reason: UdhaarMovement; paisa: Paisa }>(sql`
    select reason, sum(debit_paisa - credit_paisa)::bigint as paisa from ledger_day
    where shop_id = ${shop} and ${dayInPeriodSql(period)} and account = 'people' group by reason`)
  const movements = Object.fromEntries(
    Object.entries(movementSigns).map(([movement, sign]) => [
      movement,
      sumOf(sums, ({ reason, paisa }) => (reason === movement ? sign * paisa : 0)),
    ]),
  ) as Record<UdhaarMovement, Paisa>
  // The ledger books both phones of an exchange on the khata. The part that the traded-in phone pays is no udhaar.
  const { exchanged_paisa } = await sumBills(tx, 'sale', shop, period)
  movements.udhaar_given -= exchanged_paisa
  movements.udhaar_taken -= exchanged_paisa
  return movements
}

/**
 * Whether a row named `debt` is a bill, repair or lab's charge that isn't fully paid today. `due_paisa > 0` lets the database use
 * an index.
 */
export const isUnpaidBillSql = sql`(debt.due_paisa > 0 and debt.document_type not in ('opening_balance', 'payment', 'lending'))`
