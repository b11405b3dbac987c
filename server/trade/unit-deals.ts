import type { Day } from '../../contract/days.ts'
import type { PaymentMethod } from '../../contract/money/payments.ts'
import { type Paisa, splitInWholeRupees, sumOf } from '../../contract/money.ts'
import { listViaJson, rawSql, type Sql, sql, type Transaction } from '../core/database/database.ts'
import { laterPayments, splitDueByLine } from '../money/debts.ts'
import { type BillKind, billKinds } from './bill-kinds.ts'

/* Splits bills and their payments by unit. Bills are paid as a whole, but people ask what is still owed on one phone. */

/** One unit on one live bill, with its share of what was paid on the bill. */
export interface UnitDeal extends Omit<Line, 'device_id'> {
  device_id: string
  bill: Omit<Bill, 'lines' | 'payments'> & { is_shared: boolean }
  /** Paid with the bill or by an exchanged phone. Together with `payments`, this makes `paid_paisa`. */
  upfront_paisa: Paisa
  /** What was paid for the unit. For a returned unit: what had been paid until its return. */
  paid_paisa: Paisa
  /** What is still owed for this unit. 0 if it was returned. The amounts of all lines add up to what is due on the bill. */
  remaining_paisa: Paisa
  /** The payments that were made after the bill, oldest first. Each has only the amount that was for this unit. */
  payments: Omit<LaterPaymentPart, 'device_id'>[]
}

interface Bill {
  type: 'invoice' | 'purchase'
  id: string
  no: string
  day: Day
  party_id: string | null
  party_name: string | null
  party_phone: string | null
  total_paisa: Paisa
  upfront_paisa: Paisa
  due_paisa: Paisa
  lines: Line[]
  payments: LaterPaymentPart[]
}

interface Line {
  line_id: string
  device_id: string | null
  round: number
  label: string
  /** The line's part of the bill's total: after the discount, with tax or freight. */
  agreed_paisa: Paisa
  /** `refund_paisa`: paid back for this line. `cancelled_debt_paisa`: subtracted from what was still owed for it. */
  returned: {
    id: string
    no: string
    day: Day
    reason: string | null
    amount_paisa: Paisa
    refund_paisa: Paisa
    cancelled_debt_paisa: Paisa
  } | null
}

interface LaterPaymentPart {
  payment_id: string
  no: string
  day: Day
  at: string
  method: PaymentMethod | 'other'
  amount_paisa: Paisa
  /** The phone for which the customer has paid. `null`: he named none. */
  device_id: string | null
}

/** Lists all units on live sales or purchases, oldest bill first. `filter` is a condition on rows named `bill` and `debt`. */
export async function listUnitDeals(
  tx: Transaction,
  shop: string,
  kind: BillKind,
  filter: Sql,
): Promise<UnitDeal[]> {
  const { document, lineTotalColumn, returnValueColumn } = billKinds[kind]
  const returnValueSql = rawSql(`line.${returnValueColumn}`)
  const shareOfReturnSql = (column: string) =>
    sql`coalesce(round(back.${rawSql(column)}::numeric * ${returnValueSql} / nullif(back.amount_paisa, 0)), 0)`
  const bills = await listViaJson<Bill>(
    tx,
    sql`
    select ${document}::text as type, bill.id, bill.no, bill.day, bill.party_id, party.name as party_name, party.phone as party_phone,
      bill.total_paisa, bill.paid_paisa + bill.trade_in_paisa as upfront_paisa, coalesce(debt.due_paisa, 0) as due_paisa, (
        select json_agg(json_build_object(
          'line_id', line.id, 'device_id', line.device_id, 'round', line.round, 'label', line.label, 'agreed_paisa', line.${rawSql(lineTotalColumn)},
          'returned', (
            select json_build_object('id', back.id, 'no', back.no, 'day', back.day, 'reason', back.reason, 'amount_paisa', ${returnValueSql},
              'refund_paisa', ${shareOfReturnSql('refund_paisa')}, 'cancelled_debt_paisa', ${shareOfReturnSql('cancelled_debt_paisa')})
            from bill_return back where back.shop_id = line.shop_id and back.id = line.return_id
          )
        ) order by line.position)
        from ${rawSql(kind)}_line line where line.shop_id = bill.shop_id and line.${rawSql(kind)}_id = bill.id
      ) as lines, (
        select coalesce(json_agg(json_build_object(
          'payment_id', later.payment_id, 'no', later.no, 'day', later.day, 'at', moment(later.at), 'method', later.method,
          'amount_paisa', later.amount_paisa, 'device_id', later.device_id
        ) order by later.day, later.at, later.no), '[]')
        from ${laterPayments} later where later.shop_id = bill.shop_id and later.document_id = bill.id
      ) as payments
    from ${rawSql(kind)} bill
    left join debt on debt.shop_id = bill.shop_id and debt.document_id = bill.id
    left join party on party.shop_id = bill.shop_id and party.id = bill.party_id
    where bill.shop_id = ${shop} and bill.voided_at is null and ${filter}
    order by bill.day, bill.created_at`,
  )
  return bills.flatMap(splitBillByUnit)
}

/** Splits a bill into one deal for each of its units, with what was agreed, paid and left unpaid for that unit. */
export function splitBillByUnit({ lines, payments: paymentParts, ...bill }: Bill): UnitDeal[] {
  const listPartsFor = ({ device_id }: Line) =>
    paymentParts.filter((payment) => device_id && payment.device_id === device_id)
  const unreturnedAmounts = lines.map((line) => (line.returned ? 0 : line.agreed_paisa))
  const unpaidAmounts = splitDueByLine(
    bill.due_paisa,
    lines.map((line, index) => ({
      value_paisa: unreturnedAmounts[index]!,
      paid_for_unit_paisa: sumPaid(listPartsFor(line)),
    })),
  )
  const initiallyOwedAmounts = splitInWholeRupees(
    Math.max(0, bill.total_paisa - bill.upfront_paisa),
    lines.map((line) => line.agreed_paisa),
  )

  return lines.flatMap((line, index) => {
    if (!line.device_id) return []
    const paid_paisa = Math.max(
      0,
      line.agreed_paisa - (line.returned?.cancelled_debt_paisa ?? unpaidAmounts[index]!),
    )
    const partsForUnit = listPartsFor(line)
    // How much was paid for this unit after the bill was saved. Payments for this unit count first, then payments that named no
    // phone.
    const paidLater = Math.max(
      paid_paisa - (line.agreed_paisa - initiallyOwedAmounts[index]!),
      Math.min(paid_paisa, sumPaid(partsForUnit)),
    )
    const sourcePayments = findSourcePayments(paymentParts, paidLater, [
      partsForUnit,
      paymentParts.filter((payment) => !payment.device_id),
      paymentParts,
    ])
    return {
      ...line,
      device_id: line.device_id,
      bill: { ...bill, is_shared: lines.length > 1 },
      upfront_paisa: paid_paisa - sumPaid(sourcePayments),
      paid_paisa,
      remaining_paisa: unpaidAmounts[index]!,
      payments: sourcePayments,
    }
  })
}

const sumPaid = (payments: { amount_paisa: Paisa }[]) => sumOf(payments, (payment) => payment.amount_paisa)

/**
 * Finds the payments from which an amount came. The first group is used up before the next one. Within a group, each payment
 * gives a part in proportion to its size.
 */
function findSourcePayments(
  paymentParts: LaterPaymentPart[],
  amount: Paisa,
  paymentGroups: LaterPaymentPart[][],
): UnitDeal['payments'] {
  const usedAmountByPart = new Map<LaterPaymentPart, Paisa>()
  let remainingAmount = amount
  for (const group of paymentGroups) {
    const unusedParts = group.filter((part) => !usedAmountByPart.has(part))
    const groupAmount = Math.min(remainingAmount, sumPaid(unusedParts))
    const usedAmounts = splitInWholeRupees(
      groupAmount,
      unusedParts.map((part) => part.amount_paisa),
    )
    for (const [index, part] of unusedParts.entries()) usedAmountByPart.set(part, usedAmounts[index]!)
    remainingAmount -= groupAmount
  }
  // Combine the parts of a payment that named several phones.
  const combinedPayments = new Map<string, UnitDeal['payments'][number]>()
  for (const part of paymentParts) {
    const { device_id, ...paymentFields } = part
    const amount_paisa =
      (combinedPayments.get(part.payment_id)?.amount_paisa ?? 0) + usedAmountByPart.get(part)!
    if (amount_paisa) combinedPayments.set(part.payment_id, { ...paymentFields, amount_paisa })
  }
  return [...combinedPayments.values()]
}
