import type { Day } from '../../../contract/days.ts'
import type { Paisa } from '../../../contract/money.ts'
import { correctItemBuyer } from '../../accessories/sellers.ts'
import { readKhata } from '../../books/khata.ts'
import { credit, debit, postEntry } from '../../books/ledger.ts'
import { logActivity } from '../../core/activity.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../../core/http/requests.ts'
import { createDebt, moveDebtToParty } from '../../money/debts.ts'
import { applyUnitEvents, listMovedUnits } from '../../stock/moves.ts'
import { correctPartyMessage } from '../bill-messages.ts'
import { readLiveBill } from '../bills.ts'
import { listSaleBlockers } from './void.ts'

/** Corrects the customer of a sale, or adds one. */
export const saleCustomer = defineRoutes((on) => {
  on.post('/sales/:id/customer', { who: ownerOrManager, idempotent: true }, changeCustomer)
})

async function changeCustomer(
  tx: Transaction,
  asker: Asker,
  { id, party_id, reason }: RequestTo<'POST /sales/:id/customer'>,
) {
  const { shop } = asker
  const sale = await readLiveBill(tx, shop, 'sale', id)
  const newCustomer = await readKhata(tx, shop, party_id)
  if (sale.party_id === newCustomer.id) throw new Refusal('same_customer', { name: newCustomer.name })
  const blockers = await listSaleBlockers(tx, shop, sale)
  if (blockers.length) throw new Refusal('blocked', { no: sale.no }, { blockers })
  const previousCustomer = sale.party_id ? await readKhata(tx, shop, sale.party_id) : null
  const previousCustomerName = previousCustomer?.name ?? 'Walk-in'

  const { day, paid_paisa: paid } = await tx.one<{ day: Day; paid_paisa: Paisa }>(sql`
    update sale set party_id = ${newCustomer.id} where shop_id = ${shop} and id = ${id} returning day, paid_paisa`)
  const unpaid = sale.total_paisa - paid
  const document = { type: 'invoice', id, no: sale.no } as const
  // Post only on the khatas, on the bill's own day, as if the bill had always belonged to this customer.
  const khataLines = (party: string, sign: 1 | -1) => [
    debit({ party, movement: 'udhaar_given' }, sign * sale.total_paisa),
    credit({ party, movement: 'udhaar_given' }, sign * paid),
  ]
  await postEntry(
    tx,
    asker,
    {
      type: 'invoice',
      document,
      day,
      party: newCustomer.id,
      memo: `Moved from ${previousCustomerName} to ${newCustomer.name}`,
    },
    [...(previousCustomer ? khataLines(previousCustomer.id, -1) : []), ...khataLines(newCustomer.id, 1)],
  )
  if (previousCustomer) await moveDebtToParty(tx, asker, id, newCustomer.id)
  else await createDebt(tx, asker, { type: 'invoice', document, party: newCustomer.id, day, amount_paisa: 0 })

  await correctItemBuyer(tx, shop, id, newCustomer.id)
  await correctPartyMessage(tx, shop, 'sale', id)
  await applyUnitEvents(
    tx,
    asker,
    (await listMovedUnits(tx, shop, id)).map(({ unit }) => ({
      unit,
      type: 'corrected',
      changes: { current_party_id: newCustomer.id },
      document,
      party: newCustomer.id,
      data: { field: 'customer', from: previousCustomerName, to: newCustomer.name, reason },
    })),
  )
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'invoice',
    ref: sale.no,
    amount_paisa: unpaid || sale.total_paisa,
    // The owner should see it only if udhaar has moved from one khata to the other.
    security: unpaid > 0 && {
      kind: 'reversal',
      before: previousCustomerName,
      after: newCustomer.name,
      reason,
      link: { type: 'invoice', id },
    },
  })
}
