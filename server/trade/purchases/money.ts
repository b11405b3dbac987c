import { type Paisa, sumOf } from '../../../contract/money.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import type { BillOptions } from '../bills.ts'

/* Splits the payment of a purchase by money account. After a correction, the money can come from several accounts. */

/** The amount that left one account. Negative: it came back. */
export interface AccountPayment {
  cash: string
  paisa: Paisa
}

/** Lists the payments by account, in the order in which they were posted, even if the bill was reversed since. */
export const listAccountPayments = (tx: Transaction, shop: string, purchase: string) =>
  tx.list<AccountPayment>(sql`
    select cash_account_id as cash, sum(credit_paisa - debit_paisa)::bigint as paisa
    from journal_entry entry join journal_line line on line.shop_id = entry.shop_id and entry_id = entry.id
    where entry.shop_id = ${shop} and document_id = ${purchase} and reverses_id is null and account = 'cash'
    group by cash_account_id order by min(line.id)`)

/** Plans a refund: the account that paid last gets its money back first, and none gets more than it paid. */
export function planRefunds(payings: AccountPayment[], back: Paisa): AccountPayment[] {
  const ways: AccountPayment[] = []
  for (const { cash, paisa } of payings.toReversed()) {
    const part = Math.min(paisa, back + sumOf(ways, (way) => way.paisa))
    if (part > 0) ways.push({ cash, paisa: -part })
  }
  return ways
}

/** Plans from which accounts a new bill is paid. If an edit doesn't change the method of payment, only the difference moves. */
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
