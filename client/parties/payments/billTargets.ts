import type { DocumentType } from '../../../contract/ledger/books.ts'
import type { Allocation } from '../../../contract/ledger/payments.ts'
import { sumRupees, toPaisa, toRupees } from '../../../contract/money.ts'

/** A bill that money is for, or one phone of it. */
export interface BillTarget extends Omit<Allocation, 'amount'> {
  document_type: DocumentType
  document_no: string
  /** What is still owed on it. */
  remaining: number
  /** How much of that the khata holds already. */
  held?: number | null | undefined
}

/** A bill may be named once for each of its phones: where they aren't told apart, they are one target. */
export function mergeTargets(targets: BillTarget[]): BillTarget[] {
  const merged = new Map<string, BillTarget>()
  for (const target of targets) {
    const place = `${target.document_id} ${target.device_id ?? ''}`
    const known = merged.get(place)
    const remaining = known ? sumRupees([known.remaining, target.remaining]) : target.remaining
    merged.set(place, { ...(known ?? target), remaining })
  }
  return [...merged.values()]
}

/** Each target takes what it still needs, in the order given. What is left over stays with the server. */
export function allocateToBills(amount: number, targets: BillTarget[]): Allocation[] {
  let left = toPaisa(amount)
  const shares: Allocation[] = []
  for (const { document_type, document_id, device_id, remaining } of targets) {
    const share = Math.min(left, toPaisa(remaining))
    if (share <= 0) continue
    left -= share
    shares.push({ document_type, document_id, ...(device_id && { device_id }), amount: toRupees(share) })
  }
  return shares
}
