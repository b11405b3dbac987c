import { sumOf, toRupees } from '../../../contract/money.ts'
import type { BusinessOverview, OverviewPerson } from '../../../contract/reports/overview.ts'
import { rawSql, sql, type Transaction } from '../../core/database/database.ts'
import type { Asker } from '../../core/http/requests.ts'
import { liveBills } from '../figures/by-bill.ts'
import { sumKhatasOn } from '../figures/khatas.ts'
import { countPartiesByKinds } from '../figures/people.ts'
import { type Period, within } from '../figures/periods.ts'

/** A card lists the first few; the screen behind it has them all. */
const listedAtMost = 5

/** Money with bills and repairs, and payments by themselves. Not: own transfers, opening money, expenses, refunds. */
export async function readPayments(tx: Transaction, shop: string, direction: 'in' | 'out', period: Period) {
  // From the books, where a correction of what was paid has a day of its own.
  const booked = (type: 'purchase' | 'repair', reason: string) => {
    // A corrected purchase knows its right seller.
    const seller = sql`(select party_id from purchase where shop_id = ${shop} and id = document_id)`
    const party = type === 'purchase' ? sql`coalesce(${seller}, entry.party_id)` : sql`entry.party_id`
    const paisa =
      direction === 'in' ? sql`sum(debit_paisa - credit_paisa)` : sql`sum(credit_paisa - debit_paisa)`
    return sql`
    select ${party}, ${paisa}::bigint from journal_entry entry
    join journal_line line on line.shop_id = entry.shop_id and line.entry_id = entry.id and money_reason = ${reason}
    where entry.shop_id = ${shop} and type = ${type} and ${within(period, 'entry.day')} and not reversed and entry.party_id is not null
    group by entry.id, entry.party_id, document_id having ${paisa} <> 0`
  }
  const withBills =
    direction === 'in'
      ? sql`select party_id, paid_paisa from sale where ${liveBills('sale', shop, period)} and paid_paisa > 0
          union all ${booked('repair', 'repairs')}`
      : sql`${booked('purchase', 'stock_now')} union all ${booked('repair', 'repair_parts')}`
  const rows = await tx.list<OverviewPerson & { total: number; people_count: number }>(sql`
    with moved as (
      select party_id, amount_paisa as paisa from payment
      where shop_id = ${shop} and ${within(period)} and direction = ${direction} and voided_at is null
      union all ${withBills}
    ),
    biggest as (
      select party_id, count(*) filter (where paisa > 0) as count, rupees(sum(paisa)) as amount,
        rupees(sum(sum(paisa)) over ()) as total, count(*) over () as people_count
      from moved group by party_id having sum(paisa) <> 0 order by amount desc, party_id limit ${listedAtMost}
    )
    select biggest.*, name, phone from biggest left join party on party.shop_id = ${shop} and party.id = party_id
    order by amount desc, party_id`)
  return {
    total: rows[0]?.total ?? 0,
    people_count: rows[0]?.people_count ?? 0,
    people: rows.map(({ total, people_count, ...person }) => person),
  }
}

/** Other shops are dealers too. */
export async function countPeople(
  tx: Transaction,
  shop: string,
  period: Period,
): Promise<BusinessOverview['people']> {
  const groups = await countPartiesByKinds(tx, shop, period)
  const customers = groups.filter(({ kinds }) => kinds.includes('customer'))
  const dealers = groups.filter(({ kinds }) => kinds.includes('supplier') || kinds.includes('shop'))
  return {
    customers: sumOf(customers, ({ today }) => today),
    new_customers: sumOf(customers, ({ added }) => added),
    dealers: sumOf(dealers, ({ today }) => today),
    new_dealers: sumOf(dealers, ({ added }) => added),
  }
}

export async function readDues(tx: Transaction, { shop, day }: Asker): Promise<BusinessOverview['dues']> {
  const { now } = await sumKhatasOn(tx, shop, { now: day })
  const listLargest = (side: '>' | '<') =>
    tx.list<OverviewPerson>(sql`
      select id as party_id, name, phone, 0 as count, rupees(abs(balance_paisa)) as amount
      from party where shop_id = ${shop} and balance_paisa ${rawSql(side)} 0 order by abs(balance_paisa) desc, id limit ${listedAtMost}`)
  return {
    to_get: toRupees(now.receivable_paisa),
    to_get_count: now.receivable_parties,
    to_give: toRupees(now.payable_paisa),
    to_give_count: now.payable_parties,
    to_get_list: await listLargest('>'),
    to_give_list: await listLargest('<'),
  }
}
