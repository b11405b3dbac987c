import type { DocumentType } from '../../../contract/ledger/books.ts'
import type { Allocation } from '../../../contract/ledger/payments.ts'
import { sumRupees, toPaisa, toRupees } from '../../../contract/money.ts'

/** A bill that a payment is for, or one phone on that bill. */
export interface BillTarget extends Omit<Allocation, 'amount'> {
  document_type: DocumentType
  document_no: string
  /** The amount that is still owed. */
  remaining: number
  /** The part of `remaining` that is already covered, for example by an advance. */
  held?: number | null | undefined
}

/** Combines the entries of the same bill, and adds up what they still owe. An entry for a single phone stays separate. */
export function mergeBillTargets(targets: BillTarget[]): BillTarget[] {
  const mergedTargets = new Map<string, BillTarget>()
  for (const target of targets) {
    const key = `${target.document_id} ${target.device_id ?? ''}`
    const existingTarget = mergedTargets.get(key)
    const remaining = existingTarget
      ? sumRupees([existingTarget.remaining, target.remaining])
      : target.remaining
    mergedTargets.set(key, { ...(existingTarget ?? target), remaining })
  }
  return [...mergedTargets.values()]
}

/** Divides an amount among the bills, in the given order. The server decides what happens to the rest. */
export function allocateToBills(amount: number, targets: BillTarget[]): Allocation[] {
  let unallocated = toPaisa(amount)
  const shares: Allocation[] = []
  for (const { document_type, document_id, device_id, remaining } of targets) {
    const share = Math.min(unallocated, toPaisa(remaining))
    if (share <= 0) continue
    unallocated -= share
    shares.push({ document_type, document_id, ...(device_id && { device_id }), amount: toRupees(share) })
  }
  return shares
}
