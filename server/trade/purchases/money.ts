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
export const listAccountPayments = (tx: Transaction, shop: string, purchaseId: string) =>
  tx.list<AccountPayment>(sql`
    select cash_account_id as cash, sum(credit_paisa - debit_paisa)::bigint as paisa
    from journal_entry entry join journal_line line on line.shop_id = entry.shop_id and entry_id = entry.id
    where entry.shop_id = ${shop} and document_id = ${purchaseId} and reverses_id is null and account = 'cash'
    group by cash_account_id order by min(line.id)`)

/**
 * Plans a refund of `amount`: the account that paid last gets its money back first, and none gets more than it paid. The planned
 * payments are negative.
 */
export function planRefunds(payments: AccountPayment[], amount: Paisa): AccountPayment[] {
  const refunds: AccountPayment[] = []
  for (const { cash, paisa } of payments.toReversed()) {
    const refundAmount = Math.min(paisa, amount + sumOf(refunds, (refund) => refund.paisa))
    if (refundAmount > 0) refunds.push({ cash, paisa: -refundAmount })
  }
  return refunds
}

/** Plans from which accounts a new bill is paid. If an edit doesn't change the method of payment, only the difference moves. */
export async function planAccountPayments(
  tx: Transaction,
  shop: string,
  newPayment: AccountPayment,
  replacedPurchase: BillOptions['replacedBill'],
): Promise<AccountPayment[]> {
  if (replacedPurchase?.cash_account_id !== newPayment.cash) return [newPayment]

  const oldPayments = await listAccountPayments(tx, shop, replacedPurchase.id)
  const difference = newPayment.paisa - sumOf(oldPayments, (payment) => payment.paisa)
  const sumByAccount = new Map<string, Paisa>()
  for (const { cash, paisa } of [
    ...oldPayments,
    ...(difference > 0 ? [{ ...newPayment, paisa: difference }] : planRefunds(oldPayments, -difference)),
  ])
    sumByAccount.set(cash, paisa + (sumByAccount.get(cash) ?? 0))
  return [...sumByAccount].map(([cash, paisa]) => ({ cash, paisa }))
}
