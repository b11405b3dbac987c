export const repairStatuses = [
  'received',
  'diagnosed',
  'in_progress',
  'waiting_parts',
  'repaired',
  'unclaimed',
  'delivered',
  'returned_unrepaired',
  'cancelled',
] as const
export type RepairStatus = (typeof repairStatuses)[number]

/** The stages that screens show: received, being repaired, ready, and given back (or cancelled). */
export const repairStages = ['take', 'fix', 'ready', 'given'] as const
type RepairStage = (typeof repairStages)[number]

const stageByStatus: Partial<Record<RepairStatus, RepairStage>> = {
  received: 'take',
  diagnosed: 'take',
  in_progress: 'fix',
  waiting_parts: 'fix',
  repaired: 'ready',
  unclaimed: 'ready',
}
/** Every other status counts as given back. */
export const repairStage = (status: RepairStatus): RepairStage => stageByStatus[status] ?? 'given'

/** Things that a customer may leave with his phone. */
export const receivedItems = ['sim', 'memory_card', 'cover', 'charger', 'box', 'earphones'] as const
export type ReceivedItem = (typeof receivedItems)[number]

export const repairStickerFields = [
  'shop',
  'no',
  'barcode',
  'customer',
  'phone',
  'device',
  'imei',
  'fault',
  'accessories',
  'received',
  'promised',
  'estimate',
  'advance',
  'left',
  'lab',
  'notes',
] as const
export type RepairStickerField = (typeof repairStickerFields)[number]

interface RepairAmounts {
  status: RepairStatus
  total: number
  estimate: number
}

/**
 * Returns the bill's total, or the estimate while there is no bill. If the phone could not be repaired, the repair costs nothing.
 */
export function repairAmount({ status, total, estimate }: RepairAmounts) {
  if (status === 'returned_unrepaired') return 0
  return total > 0 || status === 'delivered' ? total : estimate
}
