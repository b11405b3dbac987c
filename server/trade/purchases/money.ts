import { type Paisa, sumOf } from '../../../contract/money.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import type { BillOptions } from '../bills.ts'

/* After a correction a purchase may be paid from several accounts. */

/** What left one account. Below 0 it came back. */
export interface AccountPayment {
  cash: string
  paisa: Paisa
}

/** In the order in which they were booked, and whether or not the bill was taken back since. */
export const listAccountPayments = (tx: Transaction, shop: string, purchase: string) =>
  tx.list<AccountPayment>(sql`
    select cash_account_id as cash, sum(credit_paisa - debit_paisa)::bigint as paisa
    from journal_entry entry join journal_line line on line.shop_id = entry.shop_id and entry_id = entry.id
    where entry.shop_id = ${shop} and document_id = ${purchase} and reverses_id is null and account = 'cash'
    group by cash_account_id order by min(line.id)`)

/** The last account gets its money back first, and none more than it gave. */
export function planRefunds(payings: AccountPayment[], back: Paisa): AccountPayment[] {
  const ways: AccountPayment[] = []
  for (const { cash, paisa } of payings.toReversed()) {
    const part = Math.min(paisa, back + sumOf(ways, (way) => way.paisa))
    if (part > 0) ways.push({ cash, paisa: -part })
  }
  return ways
}

/** How a new bill is paid. An edit that names the same way to pay leaves the old bill's money where it was, and moves only the difference. */
export async function planAccountPayments(
  tx: Transaction,
  shop: string,
  wanted: AccountPayment,
  replaces: BillOptions['replaces'],
): Promise<AccountPayment[]> {
  if (replaces?.cash_account_id !== wanted.cash) return [wanted]

  const old = await listAccountPayments(tx, shop, replaces.id)
  const more = wanted.paisa - sumOf(old, (paying) => paying.paisa)
  const sums = new Map<string, Paisa>()
  for (const { cash, paisa } of [
    ...old,
    ...(more > 0 ? [{ ...wanted, paisa: more }] : planRefunds(old, -more)),
  ])
    sums.set(cash, paisa + (sums.get(cash) ?? 0))
  return [...sums].map(([cash, paisa]) => ({ cash, paisa }))
}
