import { addDays, type Day } from '../../contract/days.ts'
import type { Direction } from '../../contract/money/payments.ts'
import type { Paisa } from '../../contract/money.ts'
import { installmentSchedule, type Plan } from '../../contract/trade/schedule.ts'
import { listViaJson, sql, type Transaction } from '../core/database/database.ts'

export type DebtType = 'opening_balance' | 'invoice' | 'purchase' | 'repair' | 'lab' | 'payment' | 'lending'

/** What one side still owes the other. A payment is a debt, too: whoever got the money owes it until it has paid something. */
export interface OpenDebt {
  id: string
  type: DebtType
  no: string
  /** The direction of the payments that settle the debt. `in`: the party owes. `out`: the shop owes. */
  direction: Direction
  paisa: Paisa
  /** Too much was paid on a document, for example because its goods were returned. */
  is_credit: boolean
  /** The shop has paid in advance for goods or work: the party doesn't owe money. */
  is_advance: boolean
  /** From this day, the money is asked for. `null`: immediately. */
  asked_from: Day | null
}

interface OpenDebtRow extends Omit<OpenDebt, 'asked_from'> {
  due_date: Day | null
  plan: Plan | null
  settled_paisa: Paisa
}

/**
 * SQL for whether a row of `debt` is money that the shop has paid in advance, for example to a dealer. A customer owes what he was
 * given, also if he sells to the shop, too.
 */
export const isAdvanceSql = (shop: string) =>
  sql`(document_type = 'payment' and direction = 'in' and party_id in (select id from party where shop_id = ${shop} and 'customer' <> all(kinds)))`

/**
 * Lists what is open on a khata, old balances first, and then by age. Each installment of a sale is a debt of its own. A credit on
 * a document is a debt of the other side.
 */
export async function listOpenDebts(tx: Transaction, shop: string, partyId: string): Promise<OpenDebt[]> {
  const rows = await listViaJson<OpenDebtRow>(
    tx,
    sql`
    select document_id as id, document_type as type, document_no as no, case when due_paisa > 0 then direction when direction = 'in' then 'out' else 'in' end as direction,
      due_paisa + credit_paisa as paisa, credit_paisa > 0 as is_credit, ${isAdvanceSql(shop)} as is_advance, case when due_paisa > 0 then due_date end as due_date, settled_paisa, case when due_paisa > 0 then (
        select json_build_object('financed_paisa', financed_paisa, 'months', months, 'monthly_paisa', monthly_paisa, 'due_day', due_day, 'first_due', first_due)
        from installment_plan plan where plan.shop_id = debt.shop_id and sale_id = document_id and cancelled_at is null
      ) end as plan
    from debt where shop_id = ${shop} and party_id = ${partyId} and settled_paisa <> amount_paisa
    order by document_type <> 'opening_balance', day, created_at, document_id`,
  )
  return rows.flatMap(splitInstallments)
}

/**
 * Splits the debt of a sale on installments into one debt for each installment. Payments fill the installments in order, and the
 * last installment takes the rest. Reminders ask for an installment from the day before its due date, and for any other debt from
 * the day after its due date.
 */
function splitInstallments({ due_date, plan, settled_paisa, ...debt }: OpenDebtRow): OpenDebt[] {
  if (!plan) return [{ ...debt, asked_from: due_date && addDays(due_date, 1) }]
  let [unassignedPayments, remainingDebt] = [settled_paisa, debt.paisa]
  return installmentSchedule(plan).flatMap(({ seq, due_date, amount_paisa }) => {
    const unpaidInstallment = Math.max(0, amount_paisa - unassignedPayments)
    const paisa = seq === plan.months ? remainingDebt : Math.min(remainingDebt, unpaidInstallment)
    unassignedPayments = Math.max(0, unassignedPayments - amount_paisa)
    remainingDebt -= paisa
    return paisa ? [{ ...debt, paisa, asked_from: addDays(due_date, -1) }] : []
  })
}

/** Whether a reminder would ask for the debt on a day. */
export const isAskedForOn =
  (day: Day) =>
  ({ asked_from }: OpenDebt) =>
    !asked_from || asked_from <= day

/**
 * Sorts debts in the order in which payments pay them: first what is asked for today, then what is promised for later, and then
 * what the shop has paid in advance, because nobody is asked for that.
 */
export const sortForPayment = (debts: OpenDebt[], day: Day): OpenDebt[] => [
  ...debts.filter((debt) => !debt.is_advance && isAskedForOn(day)(debt)),
  ...debts
    .filter((debt) => !isAskedForOn(day)(debt))
    .sort((a, b) => (a.asked_from! < b.asked_from! ? -1 : 1)),
  ...debts.filter(({ is_advance }) => is_advance),
]

/** Whether it is a debt for goods or work, and not for money that was given. */
export const isDocument = ({ type }: OpenDebt) => type !== 'payment' && type !== 'lending'

/**
 * Sorts debts in the order in which other money on the khata covers them: first what the shop has paid in advance, and bills last,
 * the oldest first. `left-to-pay.ts` uses the same order.
 */
export const sortInCoveringOrder = (debts: OpenDebt[]): OpenDebt[] => {
  const rank = (debt: OpenDebt) => (debt.is_advance ? 0 : isDocument(debt) && !debt.is_credit ? 2 : 1)
  return debts.toSorted((a, b) => rank(a) - rank(b))
}
