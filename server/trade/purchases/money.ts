import { type Day, shopDay } from '../../../contract/days.ts'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import { bookingDay } from '../../books/days.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import type { Asker } from '../../core/http/requests.ts'
import type { BillOptions } from '../bills.ts'

/* After a correction a purchase may be paid from several accounts, and on several days. */

/** What left one account on one day. Below 0 it came back. */
export interface Paying {
  cash: string
  day: Day
  paisa: Paisa
}

/** In the order in which they were booked, and whether or not the bill was taken back since. */
export const listPayings = (tx: Transaction, shop: string, purchase: string) =>
  tx.list<Paying>(sql`
    select cash_account_id as cash, line.day, sum(credit_paisa - debit_paisa)::bigint as paisa
    from journal_entry entry join journal_line line on line.shop_id = entry.shop_id and entry_id = entry.id
    where entry.shop_id = ${shop} and document_id = ${purchase} and reverses_id is null and account = 'cash'
    group by cash_account_id, line.day order by min(line.id)`)

/** The last account gets its money back first, and none more than it gave. */
export function waysBack(payings: Paying[], back: Paisa): Paying[] {
  const ways: Paying[] = []
  for (const { cash, day, paisa } of payings.toReversed()) {
    const gave = sumOf([...payings, ...ways], (other) => (other.cash === cash ? other.paisa : 0))
    const part = Math.min(paisa, gave, back + sumOf(ways, (way) => way.paisa))
    if (part > 0) ways.push({ cash, day, paisa: -part })
  }
  return ways
}

/**
 * How the money of a new bill is booked. Goods may be entered for a day whose drawer is counted; their money may not. An
 * edit that names the same way to pay leaves the old bill's money where it was, and moves only the difference.
 */
export async function planPayings(
  tx: Transaction,
  asker: Asker,
  wanted: Paying,
  replaces: BillOptions['replaces'],
): Promise<Paying[]> {
  const { shop } = asker
  const old = replaces ? await listPayings(tx, shop, replaces.id) : []
  const keepsItsDays = replaces && old.length > 0 && shopDay(replaces.at) === wanted.day
  const openDay = wanted.day === asker.day ? wanted.day : await bookingDay(tx, shop, wanted.day)
  const day = keepsItsDays ? old[0]!.day : openDay
  const isSameWay =
    replaces &&
    (await tx.find(sql`
      select 1 from purchase where shop_id = ${shop} and id = ${replaces.id} and cash_account_id = ${wanted.cash}`))
  if (!isSameWay) return [{ ...wanted, day }]

  const more = wanted.paisa - sumOf(old, (paying) => paying.paisa)
  const sums = new Map<string, Paying>()
  for (const paying of [...old, ...(more > 0 ? [{ ...wanted, day, paisa: more }] : waysBack(old, -more))]) {
    const on = keepsItsDays ? paying.day : day
    const key = `${paying.cash} ${on}`
    sums.set(key, { cash: paying.cash, day: on, paisa: paying.paisa + (sums.get(key)?.paisa ?? 0) })
  }
  return [...sums.values()]
}
