import type { DocumentType } from '../../../contract/money/books.ts'
import type { Allocation } from '../../../contract/money/payments.ts'
import { sumRupees, toPaisa, toRupees } from '../../../contract/money.ts'

/** A bill that a payment is for, or one phone on that bill. */
export interface BillToPay extends Omit<Allocation, 'amount'> {
  document_type: DocumentType
  document_no: string
  /** The amount that is still owed. */
  remaining: number
  /** The part of `remaining` that is already covered, for example by an advance. */
  held?: number | null | undefined
}

/** Combines the entries of the same bill, and adds up what they still owe. An entry for a single phone stays separate. */
export function mergeBillsToPay(bills: BillToPay[]): BillToPay[] {
  const mergedBills = new Map<string, BillToPay>()
  for (const bill of bills) {
    const key = `${bill.document_id} ${bill.device_id ?? ''}`
    const existingBill = mergedBills.get(key)
    const remaining = existingBill ? sumRupees([existingBill.remaining, bill.remaining]) : bill.remaining
    mergedBills.set(key, { ...(existingBill ?? bill), remaining })
  }
  return [...mergedBills.values()]
}

/** Divides an amount among the bills, in the given order. The server decides what happens to the rest. */
export function allocateToBills(amount: number, bills: BillToPay[]): Allocation[] {
  let unallocated = toPaisa(amount)
  const shares: Allocation[] = []
  for (const { document_type, document_id, device_id, remaining } of bills) {
    const share = Math.min(unallocated, toPaisa(remaining))
    if (share <= 0) continue
    unallocated -= share
    shares.push({ document_type, document_id, ...(device_id && { device_id }), amount: toRupees(share) })
  }
  return shares
}
