import { randomUUID } from 'node:crypto'
import { toRupees } from '../../../contract/money.ts'
import type { Sale, SavedSale } from '../../../contract/trade/sales.ts'
import { readKhata } from '../../books/khata.ts'
import { logActivity } from '../../core/activity.ts'
import { emptySql, listJsonChunks, sql, type Transaction } from '../../core/database/database.ts'
import { JsonAnswer } from '../../core/http/answers.ts'
import {
  type Asker,
  defineRoutes,
  ownerOrManager,
  type RequestTo,
  shopStaff,
} from '../../core/http/requests.ts'
import { nextPageSql } from '../../core/pagination.ts'
import { checkStateToken } from '../../core/state-tokens.ts'
import { phoneOrCitySql } from '../../parties/parties.ts'
import { endLoan, readOpenLoan } from '../../stock/loans.ts'
import { listMovedUnits, refuseUnitsBoughtByBranch } from '../../stock/moves.ts'
import { checkOwnerPin } from '../../stock/price-rules.ts'
import {
  billStateTokenSql,
  duePaisaSql,
  idOfPaymentSavedWithSaleSql,
  lineBoxItemsSql,
  paidPaisaSql,
  paidUpfrontForReturnedPaisaSql,
  paidUpfrontForUnreturnedPaisaSql,
  returnedAtSql,
  saleProfitPaisaSql,
  saleStatusSql,
  withDebt,
  withHeldMoney,
} from '../bill-sql.ts'
import { readLiveBill } from '../bills.ts'
import { carryReturnedGoods } from '../carried-returns.ts'
import { allocateSaleNumber, bookSale } from './book.ts'
import { endHeldSale } from './held.ts'
import { listSaleBlockers, reverseSale } from './void.ts'

export const sales = defineRoutes((on) => {
  on.get('/sales', { who: shopStaff }, listSales)
  on.get('/sales/:id', { who: shopStaff }, (tx, asker, { id }) => readSale(tx, asker.shop, id))
  on.post(
    '/sales',
    { who: shopStaff, idempotent: true, acceptsLateWrites: true, prepare: checkOwnerPin },
    async (tx, asker, request, approver) => {
      const { id } = await bookSale(tx, asker, request, { approver })
      await endHeldSale(tx, asker.shop, request.held_sale_id)
      return readSavedSale(tx, asker.shop, id)
    },
  )
  on.post('/sales/:id/replace', { who: ownerOrManager, idempotent: true }, replaceSale)
  on.post('/sales/:id/void', { who: ownerOrManager, idempotent: true }, voidSale)
  on.get('/delete-check/sale/:id', { who: shopStaff }, async (tx, { shop }, { id, to_edit }) => {
    const blockers = await listSaleBlockers(tx, shop, await readLiveBill(tx, shop, 'sale', id), to_edit)
    return { ok: !blockers.length, blockers }
  })
})

export async function voidSale(
  tx: Transaction,
  asker: Asker,
  { id, reason }: RequestTo<'POST /sales/:id/void'>,
) {
  const { no, total_paisa } = await reverseSale(tx, asker, id, { kind: 'void', reason })
  await logActivity(tx, asker, {
    action: 'void',
    entity: 'invoice',
    ref: no,
    amount_paisa: total_paisa,
  })
}

/** Saves an edited sale: voids the old bill, and books a new one on the same day. */
async function replaceSale(
  tx: Transaction,
  asker: Asker,
  { id, reason, bill_token, ...request }: RequestTo<'POST /sales/:id/replace'>,
) {
  await readLiveBill(tx, asker.shop, 'sale', id)
  checkStateToken(bill_token, (await readSale(tx, asker.shop, id)).bill_token)
  const document = { id: randomUUID(), no: await allocateSaleNumber(tx, asker.shop) }
  // If the old bill sold a phone that was on amanat, reversing the bill puts the phone back on amanat. The new bill sells it from
  // there.
  const loan = await tx.find<{ id: string; device_id: string }>(sql`
    select id, device_id from loan
    where shop_id = ${asker.shop} and invoice_id = ${id} and device_id = any(${request.devices.map((line) => line.device_id)}::uuid[])`)
  const carriedReturns = await carryReturnedGoods(tx, asker.shop, 'sale', id, document)
  // Reversing the old bill also undoes its changes of asking prices, so the new bill makes them again. Those of returned phones
  // belong to the new bill already.
  const priceChanges = await tx.list<{ device_id: string; price: number; reason: string | null }>(sql`
    select device_id, coalesce((data ->> 'to')::float8, 0) as price, data ->> 'reason' as reason from device_event
    where shop_id = ${asker.shop} and document_id = ${id} and type = 'price_changed' and not reversed`)
  const devices = request.devices.map((line) => {
    const priceChange = priceChanges.find(({ device_id }) => device_id === line.device_id)
    return priceChange && line.new_asking_price == null
      ? { ...line, new_asking_price: priceChange.price, asking_reason: priceChange.reason }
      : line
  })
  const soldUnits = await listMovedUnits(tx, asker.shop, id, 'sold')
  const reversedSale = await reverseSale(tx, asker, id, {
    kind: 'correction',
    reason,
    replaced_by: document.no,
  })
  const replacedBill = { ...reversedSale, carriedReturns }
  const editedRequest = { ...request, devices }
  const sale = await bookSale(tx, asker, editedRequest, {
    document,
    replacedBill,
    loanedUnitId: loan?.device_id,
  })
  await refuseUnitsBoughtByBranch(tx, asker, soldUnits)
  if (loan)
    await endLoan(tx, asker, await readOpenLoan(tx, asker, loan.id), { status: 'sold', invoice: sale.id })
  return readSavedSale(tx, asker.shop, sale.id)
}

const saleRowColumns = sql`
  sale.id, no, sale.day as date, sale.party_id, exchange_id, ${saleStatusSql} as status,
  (select name from party where party.shop_id = sale.shop_id and party.id = sale.party_id) as party_name,
  (select ${phoneOrCitySql} from party where party.shop_id = sale.shop_id and party.id = sale.party_id) as party_phone_or_city,
  rupees(total_paisa) as total, rupees(${duePaisaSql}) as balance_due`

const lineNameFields = sql`
  'device_label', case when device_id is not null then label end, 'description', case when device_id is null then label end`
const fromSaleLines = sql`from sale_line line where line.shop_id = sale.shop_id and sale_id = sale.id`

async function listSales(tx: Transaction, { shop }: Asker, { status, before }: RequestTo<'GET /sales'>) {
  // For unpaid bills, also filter by the debt: the database then reads only the few unpaid bills.
  const isUnpaid = status === 'open' || status === 'partially_paid'
  const billsSql = sql`
    select ${saleRowColumns}, (
        -- List identical phones once.
        select json_agg(json_build_object(${lineNameFields}) order by position)
        from (select distinct on (label, device_id is null) label, device_id, position ${fromSaleLines} order by label, device_id is null, position) line
      ) as lines
    from sale ${withDebt('sale')}
    where ${status ? sql`${saleStatusSql} = ${status} and` : emptySql} ${isUnpaid ? sql`debt.due_paisa > 0 and` : emptySql}
      ${await nextPageSql(tx, shop, 'sale', before)}`
  return new JsonAnswer(await listJsonChunks(tx, withHeldMoney(shop, billsSql)))
}

function readSale(tx: Transaction, shop: string, id: string): Promise<Sale> {
  const billSql = sql`
    select ${saleRowColumns}, ${billStateTokenSql('sale')} as bill_token, moment(at) as at, (select name from app_user where app_user.id = user_id) as created_by_name,
      payment,
      rupees(subtotal_paisa) as subtotal, rupees(discount_paisa) as discount, tax_rate, rupees(tax_paisa) as tax_amount,
      rupees(${paidPaisaSql('sale')}) as paid, rupees(returned_paisa) as returned_total, rupees(${paidUpfrontForUnreturnedPaisaSql('sale')}) as paid_for_rest,
      rupees(${paidUpfrontForReturnedPaisaSql('sale')}) as paid_for_returned, debt.due_date,
      void_reason,
      (select json_build_object('id', id, 'no', no) from sale next where next.shop_id = sale.shop_id and next.replaces_id = sale.id) as replaced_by,
      rupees(tendered_paisa) as cash_tendered, override_reason, rupees(${saleProfitPaisaSql}) as profit,
      rupees(coalesce((select amount_paisa from payment where shop_id = sale.shop_id and id = ${idOfPaymentSavedWithSaleSql('change_payment_id')}), 0)) as khata_adjust,
      (select id from installment_plan where shop_id = sale.shop_id and sale_id = sale.id) as installment_plan_id, (
        select json_agg(json_build_object(
          'id', line.id, 'device_id', device_id, 'accessory_id', item_id, ${lineNameFields},
          'imei1', (select imei1 from device where shop_id = line.shop_id and id = device_id),
          'qty', qty, 'unit_price', rupees(unit_price_paisa), 'line_total', rupees(qty * unit_price_paisa),
          'tax_rate', line.tax_rate, 'tax_inclusive', tax_inclusive, 'discount', rupees(line.discount_paisa), 'net_total', rupees(net_total_paisa),
          'profit', rupees(qty * unit_price_paisa - line.cost_paisa - case when tax_inclusive then line.tax_paisa else 0 end),
          'warranty_days', warranty_days, 'accessories_given', coalesce(${lineBoxItemsSql} -> 'given', '[]'),
          'accessories_pending', coalesce(${lineBoxItemsSql} -> 'pending', '[]'), 'returned_at', ${returnedAtSql}
        ) order by position) ${fromSaleLines}
      ) as lines
    from sale ${withDebt('sale')} where sale.shop_id = ${shop} and sale.id = ${id}`
  return tx.read(withHeldMoney(shop, billSql))
}

/** Reads the answer to a new or edited sale. */
async function readSavedSale(tx: Transaction, shop: string, id: string): Promise<SavedSale> {
  const sale = await readSale(tx, shop, id)
  const balance = sale.party_id ? (await readKhata(tx, shop, sale.party_id)).balance_paisa : 0
  return { ...sale, party_balance_after: toRupees(balance) }
}
