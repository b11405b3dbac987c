import { SaleRequest } from '../../../contract/trade/sales.ts'
import type { Transaction } from '../../core/database/database.ts'
import { type Asker, canManage, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { listThingsInBox } from '../../stock/box-items.ts'
import { endLoan, readOpenLoan } from '../../stock/loans.ts'
import { bookSale } from './book.ts'

/** The holder of a unit on amanat keeps it: a sale like any other, with the rest on his khata. */
export const amanatSales = defineRoutes((on) => {
  on.post('/loans/:id/sell', { who: shopStaff, once: true }, sellToHolder)
})

async function sellToHolder(
  tx: Transaction,
  asker: Asker,
  { id, price, paid, override_reason }: RequestTo<'POST /loans/:id/sell'>,
) {
  const loan = await readOpenLoan(tx, asker, id)
  const inBox = await listThingsInBox(tx, asker.shop, [loan.device_id])
  const sale = SaleRequest.parse({
    party_id: loan.party_id,
    devices: [{ device_id: loan.device_id, price, accessories_given: inBox.map(({ kind }) => kind) }],
    paid,
    override_reason,
    // The form has no tick for it: who may sell below cost has named this price himself.
    below_cost_ok: canManage(asker),
  })
  const bill = await bookSale(tx, asker, sale, { fromLoan: loan.device_id })
  return endLoan(tx, asker, loan, { status: 'sold', invoice: bill.id })
}
