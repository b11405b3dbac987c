import type { Purchase } from '../../../contract/trade/purchases.ts'
import { logActivity } from '../../core/activity.ts'
import { listJsonChunks, sql, type Transaction } from '../../core/database/database.ts'
import { JsonAnswer } from '../../core/http/answers.ts'
import {
  type Asker,
  defineRoutes,
  ownerOrManager,
  type RequestTo,
  shopStaff,
} from '../../core/http/requests.ts'
import { nextPageSql } from '../../core/pagination.ts'
import {
  billStateTokenSql,
  duePaisaSql,
  paidPaisaSql,
  paidUpfrontForUnreturnedPaisaSql,
  pricedBySql,
  returnedAtSql,
  withDebt,
  withHeldMoney,
} from '../bill-sql.ts'
import { readLiveBill } from '../bills.ts'
import { returnBlockerSql } from '../returns/to-seller.ts'
import { bookPurchase } from './book.ts'
import { listPurchaseBlockers, reversePurchase } from './void.ts'

export const purchases = defineRoutes((on) => {
  on.get('/purchases', { who: shopStaff }, listPurchases)
  on.get('/purchases/:id', { who: shopStaff }, (tx, asker, { id }) => readPurchase(tx, asker.shop, id))
  on.post(
    '/purchases',
    { who: shopStaff, idempotent: true, acceptsLateWrites: true },
    async (tx, asker, request) => readPurchase(tx, asker.shop, (await bookPurchase(tx, asker, request)).id),
  )
  on.post('/purchases/:id/void', { who: ownerOrManager, idempotent: true }, voidPurchase)
  // Only for managers: the blockers include goods returned to the supplier, with their prices.
  on.get('/delete-check/purchase/:id', { who: ownerOrManager }, async (tx, { shop }, { id, to_edit }) => {
    const blockers = await listPurchaseBlockers(
      tx,
      shop,
      await readLiveBill(tx, shop, 'purchase', id),
      to_edit,
    )
    return { ok: !blockers.length, blockers }
  })
})

export async function voidPurchase(
  tx: Transaction,
  asker: Asker,
  { id, reason }: RequestTo<'POST /purchases/:id/void'>,
) {
  const { no, total_paisa } = await reversePurchase(tx, asker, id, { kind: 'void', reason })
  await logActivity(tx, asker, {
    action: 'void',
    entity: 'purchase',
    ref: no,
    amount_paisa: total_paisa,
  })
}

const purchaseRowColumns = sql`
  purchase.id, no, purchase.day as date, purchase.party_id, kind, exchange_id, ${pricedBySql} as priced_by,
  (select name from party where party.shop_id = purchase.shop_id and party.id = purchase.party_id) as party_name,
  case when voided_at is null then 'posted' else 'voided' end as status,
  rupees(total_paisa) as total, rupees(${duePaisaSql}) as balance_due`

async function listPurchases(tx: Transaction, { shop }: Asker, { before }: RequestTo<'GET /purchases'>) {
  const pageSql = await nextPageSql(tx, shop, 'purchase', before)
  const billsSql = sql`select ${purchaseRowColumns} from purchase ${withDebt('purchase')} where ${pageSql}`
  return new JsonAnswer(await listJsonChunks(tx, withHeldMoney(shop, billsSql)))
}

export function readPurchase(tx: Transaction, shop: string, id: string): Promise<Purchase> {
  const billSql = sql`
    select ${purchaseRowColumns}, ${billStateTokenSql('purchase')} as bill_token, moment(at) as purchased_at,
      (select name from app_user where app_user.id = user_id) as created_by_name,
      rupees(discount_paisa) as discount, rupees(extra_costs_paisa) as extra_costs, extra_costs_note,
      rupees(${paidPaisaSql('purchase')}) as paid, rupees(returned_paisa) as returned_total, rupees(${paidUpfrontForUnreturnedPaisaSql('purchase')}) as paid_for_rest, payment, reference,
      supplier_invoice_no, debt.due_date,
      (select json_build_object('id', id, 'no', no) from purchase next where next.shop_id = purchase.shop_id and next.replaces_id = purchase.id) as replaced_by, (
        select json_agg(json_build_object(
          'id', line.id, 'device_id', device_id, 'accessory_id', item_id,
          'device_label', case when device_id is not null then label end, 'description', case when device_id is null then label end,
          'imei1', imei1, 'verification_status', verification_status, 'unit', pack_unit, 'qty', qty, 'pieces', pieces,
          'unit_cost', rupees(unit_cost_paisa), 'net_cost', rupees(net_cost_paisa), 'landed_cost', rupees(landed_cost_paisa), 'returned_at', ${returnedAtSql},
          'return_blocker', case when return_id is null then ${returnBlockerSql} end
        ) order by position)
        from purchase_line line
        left join lateral (select imei1, verification_status, status, round, reserved_party_id from device where shop_id = line.shop_id and id = device_id offset 0) unit on true
        where line.shop_id = purchase.shop_id and purchase_id = purchase.id
      ) as lines
    from purchase ${withDebt('purchase')}
    where purchase.shop_id = ${shop} and purchase.id = ${id}`
  return tx.read(withHeldMoney(shop, billSql))
}
