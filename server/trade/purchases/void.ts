import type { DeleteBlocker } from '../../../contract/corrections.ts'
import { isOnShelf } from '../../../contract/stock/values.ts'
import { listItemBlockers } from '../../accessories/moves.ts'
import type { Reversal } from '../../books/ledger.ts'
import type { Transaction } from '../../core/database/database.ts'
import type { Asker } from '../../core/http/requests.ts'
import { listMovedUnits, type MovedUnit } from '../../stock/moves.ts'
import { formatUnitName, type Unit } from '../../stock/units.ts'
import {
  createReturnedLaterCheck,
  type LiveBill,
  listBillBlockers,
  type ReverseBillOptions,
  readLiveBill,
  reverseBill,
} from '../bills.ts'

/**
 * Reverses a purchase to delete or replace it. Refuses if other records depend on the purchase. In the result, `reversalResult` is
 * what the journal entries of a new version need.
 */
export async function reversePurchase(
  tx: Transaction,
  asker: Asker,
  id: string,
  reversal: Reversal,
  options: ReverseBillOptions = {},
) {
  const purchase = await readLiveBill(tx, asker.shop, 'purchase', id)
  const blockers = await listPurchaseBlockers(tx, asker.shop, purchase, reversal.kind === 'correction')
  const reversalResult = await reverseBill(tx, asker, 'purchase', purchase, reversal, {
    ...options,
    blockers,
  })
  return { ...purchase, reversalResult }
}

export async function listPurchaseBlockers(
  tx: Transaction,
  shop: string,
  purchase: LiveBill,
  isForEdit = false,
): Promise<DeleteBlocker[]> {
  const wasReturnedLater = isForEdit
    ? await createReturnedLaterCheck(tx, shop, 'purchase', purchase.id)
    : () => false
  const movedUnits = (await listMovedUnits(tx, shop, purchase.id)).filter((move) => !wasReturnedLater(move))
  return [
    ...movedUnits.flatMap(listUnitBlockers),
    ...(isForEdit ? [] : await listItemBlockers(tx, shop, purchase.id)),
    ...(await listBillBlockers(tx, shop, 'purchase', purchase, isForEdit)),
  ]
}

const blockerCodeByStatus: Partial<Record<Unit['status'], DeleteBlocker['code']>> = {
  sold: 'sold',
  in_repair: 'in_repair',
  on_loan: 'on_loan',
  with_customer_for_approval: 'on_approval',
  returned_to_supplier: 'returned_to_supplier',
  transferred: 'in_branch',
}

const documentPaths: Record<string, (id: string | null) => string> = {
  invoice: (id) => `/sales/${id}`,
  repair: (id) => `/repairs/${id}`,
  loan: () => '/loans',
  branch_transfer: (id) => `/transfers/${id}`,
}

/** Lists why a unit can't leave the stock again, when the document that brought it in is deleted. */
export function listUnitBlockers({ unit, later_move }: MovedUnit): DeleteBlocker[] {
  const blockerFields = { phone: formatUnitName(unit), to: `/stock/${unit.id}` }
  if (!later_move)
    return unit.reserved_party_id
      ? [{ ...blockerFields, code: 'reserved', who: unit.reserved_party_name }]
      : []
  if (isOnShelf(unit.status)) return [{ ...blockerFields, code: 'went_out_and_back' }]
  return [
    {
      ...blockerFields,
      code: blockerCodeByStatus[unit.status] ?? 'not_in_shop',
      who: later_move.to_shop ?? unit.current_party_name,
      ref: later_move.no,
      to: documentPaths[later_move.type ?? '']?.(later_move.id) ?? blockerFields.to,
    },
  ]
}
