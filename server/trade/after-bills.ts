import type { Day } from '../../contract/days.ts'
import type { Paisa } from '../../contract/money.ts'
import { logActivity } from '../core/activity.ts'
import type { Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'
import { writeBillMessages } from './bill-messages.ts'
import { queueForAuthority } from './tax-authority/sending.ts'

/*
 * What follows every new bill, whichever way it came, in the bill's own transaction. The tax authority's queue and the
 * automatic messages belong here. Nothing here may wait for another server: leave a job for that.
 */

export interface BookedBill {
  id: string
  no: string
  party_id: string | null
  total_paisa: Paisa
  /** The day on which it counts, where its form named one. */
  day?: Day
  /** The deleted bill that it corrects. */
  replaces_id: string | null
}

export async function afterSale(tx: Transaction, asker: Asker, sale: BookedBill) {
  await logBill(tx, asker, 'invoice', sale)
  await queueForAuthority(tx, asker.shop, sale.id)
  await writeBillMessages(tx, asker, 'sale', sale.id)
}

export async function afterPurchase(tx: Transaction, asker: Asker, purchase: BookedBill) {
  await logBill(tx, asker, 'purchase', purchase)
  await writeBillMessages(tx, asker, 'purchase', purchase.id)
}

const logBill = (
  tx: Transaction,
  asker: Asker,
  entity: 'invoice' | 'purchase',
  { no, total_paisa, replaces_id, day }: BookedBill,
) =>
  logActivity(tx, asker, {
    action: replaces_id ? 'update' : 'create',
    entity,
    ref: no,
    amount_paisa: total_paisa,
    ...(day && { day }),
  })
