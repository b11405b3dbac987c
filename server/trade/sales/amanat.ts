import { SaleRequest } from '../../../contract/trade/sales.ts'
import type { Transaction } from '../../core/database/database.ts'
import { type Asker, canManage, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { listBoxItems } from '../../stock/box-items.ts'
import { endLoan, readOpenLoan } from '../../stock/loans.ts'
import { bookSale } from './book.ts'

/** Sells a phone on amanat to its holder: a normal sale, with the rest on his khata. */
export const amanatSales = defineRoutes((on) => {
  on.post('/loans/:id/sell', { who: shopStaff, idempotent: true }, sellToHolder)
})

async function sellToHolder(
  tx: Transaction,
  asker: Asker,
  { id, price, paid, override_reason }: RequestTo<'POST /loans/:id/sell'>,
) {
  const loan = await readOpenLoan(tx, asker, id)
  const boxItems = await listBoxItems(tx, asker.shop, [loan.device_id])
  const request = SaleRequest.parse({
    party_id: loan.party_id,
    devices: [{ device_id: loan.device_id, price, accessories_given: boxItems.map(({ kind }) => kind) }],
    paid,
    override_reason,
    // The form has no checkbox for a price below cost. A manager has typed this price himself, so it counts as confirmed.
    below_cost_ok: canManage(asker),
  })
  const bill = await bookSale(tx, asker, request, { loanedUnitId: loan.device_id })
  return endLoan(tx, asker, loan, { status: 'sold', invoice: bill.id })
}
