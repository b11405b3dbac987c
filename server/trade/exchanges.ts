import { toPaisa, toRupees } from '../../contract/money.ts'
import { PurchaseRequest } from '../../contract/trade/purchases.ts'
import { SaleRequest } from '../../contract/trade/sales.ts'
import { readKhata } from '../books/khata.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { allocateDocumentNumber } from '../core/document-numbers.ts'
import { Refusal } from '../core/http/refusal.ts'
import {
  type Asker,
  canManage,
  defineRoutes,
  ownerOrManager,
  type RequestTo,
  shopStaff,
} from '../core/http/requests.ts'
import { markVoided } from '../core/mark-voided.ts'
import { listBoxItems } from '../stock/box-items.ts'
import { formatUnitName, readUnit } from '../stock/units.ts'
import { isUnreturnedLineSql } from './bill-sql.ts'
import { readLiveBill } from './bills.ts'
import { bookPurchase } from './purchases/book.ts'
import { listPurchaseBlockers, reversePurchase } from './purchases/void.ts'
import { bookSale } from './sales/book.ts'
import { listSaleBlockers, reverseSale } from './sales/void.ts'

/** An old phone for a new one: a purchase and a sale on the same khata, which pay each other as far as possible. */
export const exchanges = defineRoutes((on) => {
  on.post('/exchanges', { who: shopStaff, idempotent: true }, bookExchange)
  on.post('/exchanges/:id/void', { who: ownerOrManager, idempotent: true }, voidExchange)
  // Only for managers, as for a purchase: the blockers can include a return of the old phone to the customer, with its price.
  on.get('/delete-check/exchange/:id', { who: ownerOrManager }, async (tx, { shop }, { id }) => {
    const blockers = await listExchangeBlockers(tx, shop, await readLiveExchange(tx, shop, id))
    return { ok: !blockers.length, blockers }
  })
})

async function bookExchange(tx: Transaction, asker: Asker, request: RequestTo<'POST /exchanges'>) {
  const { shop } = asker
  const { trade_in, devices, paid, refund, payment, from_khata } = request
  const party_id = (await readKhata(tx, shop, request.party_id)).id
  // Refuse a price below cost: in a normal sale the manager could confirm it, but this form has no checkbox for that.
  const soldUnit = await readUnit(tx, shop, devices[0]!.device_id)
  if (canManage(asker) && toPaisa(devices[0]!.price) < soldUnit.cost_paisa)
    throw new Refusal('exchange_below_cost', { what: formatUnitName(soldUnit) })
  const no = await allocateDocumentNumber(tx, shop, 'exchange', 'EX')
  const { id } = await tx.one<{ id: string }>(sql`
    insert into exchange (shop_id, no, party_id, day, user_id)
    values (${shop}, ${no}, ${party_id}, ${asker.day}, ${asker.user.id}) returning id`)
  const exchange = { id, trade_in_paisa: toPaisa(Math.min(trade_in[0]!.cost, devices[0]!.price)) }

  // Book the purchase first, because it refuses a phone that is in stock. After the sale, the phone that the customer is buying
  // could also be entered as his old phone.
  const purchaseRequest = PurchaseRequest.parse({ kind: 'walk_in', party_id, paid: refund, payment })
  const purchase = await bookPurchase(
    tx,
    asker,
    { ...purchaseRequest, kind: 'trade_in', devices: trade_in },
    { exchange },
  )
  const boxItems = await listBoxItems(tx, shop, [soldUnit.id])
  const soldPhoneLine = { ...devices[0]!, accessories_given: boxItems.map(({ kind }) => kind) }
  const sale = await bookSale(
    tx,
    asker,
    SaleRequest.parse({ party_id, devices: [soldPhoneLine], paid, payment, from_khata }),
    { exchange },
  )
  await logActivity(tx, asker, {
    action: 'create',
    entity: 'exchange',
    ref: no,
    amount_paisa: sale.total_paisa,
  })

  const earlierSaleOfTradeIn = await tx.find<{ no: string }>(sql`
    select sale.no from purchase_line bought
    join sale_line line on line.shop_id = bought.shop_id and line.device_id = bought.device_id and ${isUnreturnedLineSql}
    join sale on sale.shop_id = line.shop_id and sale.id = line.sale_id
    where bought.shop_id = ${shop} and bought.purchase_id = ${purchase.id} order by line.round desc limit 1`)
  return {
    id,
    no,
    invoice_id: sale.id,
    invoice_no: sale.no,
    new_balance: toRupees((await readKhata(tx, shop, party_id)).balance_paisa),
    original_invoice_no: earlierSaleOfTradeIn?.no ?? null,
  }
}

async function voidExchange(
  tx: Transaction,
  asker: Asker,
  { id, reason }: RequestTo<'POST /exchanges/:id/void'>,
) {
  const exchange = await readLiveExchange(tx, asker.shop, id)
  const blockers = await listExchangeBlockers(tx, asker.shop, exchange)
  if (blockers.length) throw new Refusal('blocked', { no: exchange.no }, { blockers })
  const reversal = { kind: 'void', reason } as const
  const sale = await reverseSale(tx, asker, exchange.sale_id, reversal, { withItsExchange: true })
  await reversePurchase(tx, asker, exchange.purchase_id, reversal, { withItsExchange: true })
  await markVoided(tx, asker, 'exchange', id, reason)
  await logActivity(tx, asker, {
    action: 'void',
    entity: 'exchange',
    ref: exchange.no,
    amount_paisa: sale.total_paisa,
  })
}

interface LiveExchange {
  no: string
  sale_id: string
  purchase_id: string
}

async function readLiveExchange(tx: Transaction, shop: string, id: string): Promise<LiveExchange> {
  const exchange = await tx.read<LiveExchange & { is_void: boolean }>(sql`
    select no, voided_at is not null as is_void,
      (select id from sale where shop_id = ${shop} and exchange_id = exchange.id) as sale_id,
      (select id from purchase where shop_id = ${shop} and exchange_id = exchange.id) as purchase_id
    from exchange where shop_id = ${shop} and id = ${id}`)
  if (exchange.is_void) throw new Refusal('already_voided')
  return exchange
}

async function listExchangeBlockers(tx: Transaction, shop: string, { sale_id, purchase_id }: LiveExchange) {
  return [
    ...(await listSaleBlockers(tx, shop, await readLiveBill(tx, shop, 'sale', sale_id))),
    ...(await listPurchaseBlockers(tx, shop, await readLiveBill(tx, shop, 'purchase', purchase_id))),
  ].filter(({ code }) => code !== 'in_exchange')
}
