import type { Day } from '../../../contract/days.ts'
import type { Direction } from '../../../contract/money/payments.ts'
import { type Paisa, sumOf, toRupees } from '../../../contract/money.ts'
import type { JourneyEvent, PartyJourney } from '../../../contract/reports/parties.ts'
import { readKhata } from '../../books/khata.ts'
import { describeWhoOwes } from '../../books/who-owes.ts'
import { listViaJson, rawSql, sql, type Transaction } from '../../core/database/database.ts'
import { column, figure, figures, table } from '../../core/documents/content.ts'
import { type BilingualText, bilingualName, createPaper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../../core/http/requests.ts'
import { groupIntoLots } from '../../core/lots.ts'
import type { BillKind } from '../../trade/bill-kinds.ts'
import { lineProfitPaisaSql } from '../figures/by-bill.ts'
import { allowedAsOfDay } from '../figures/periods.ts'
import { repairPaymentsSql } from '../figures/repairs.ts'
import { inRupees } from '../figures/rupees.ts'

/** Everything that the shop has done with one party, up to today or an earlier day. */
export const partyJourney = defineRoutes((on) => {
  on.get('/shop-audit/parties/:id/journey', { who: ownerOrManager }, readJourney)
  on.get('/exports/parties/:id/journey', { who: ownerOrManager }, exportJourney)
})

async function readJourney(
  tx: Transaction,
  asker: Asker,
  { id, as_of }: RequestTo<'GET /shop-audit/parties/:id/journey'>,
): Promise<PartyJourney> {
  const journey = await readPartyJourney(tx, asker.shop, id, allowedAsOfDay(asker, as_of))
  const { documents, dealingDays, returns } = journey
  return {
    first_transaction: dealingDays[0] ?? null,
    last_transaction: dealingDays.at(-1) ?? null,
    sold: inRupees(journey.sold),
    bought: inRupees(journey.bought),
    money: inRupees(journey.money),
    returns: { sale: inRupees(returns.sale), purchase: inRupees(returns.purchase) },
    balance_as_of: toRupees(journey.balance_paisa),
    timeline: documents.map(({ kind, id, ref_id, no, date, labels, amount_paisa }) => ({
      kind,
      id,
      ref_id,
      no,
      date,
      devices: labels.map((label) => ({ label })),
      amount: toRupees(amount_paisa),
    })),
  }
}

async function readPartyJourney(tx: Transaction, shop: string, id: string, day: Day) {
  const party = await readKhata(tx, shop, id)
  const documents = await listPartyDocuments(tx, shop, id, day)
  const unreturnedSums = await sumUnreturnedLines(tx, shop, id, day)
  const repairPayments = await listViaJson<{ date: Day; direction: Direction; paisa: Paisa }>(
    tx,
    sql`select day as date, direction, paisa from ${repairPaymentsSql(shop)} payment where party_id = ${id} and day <= ${day}`,
  )
  // A phone that was brought for repair is a dealing, also while nothing is paid or owed for it.
  const repairs = await tx.list<{ date: Day }>(sql`
    select day as date from repair_job where shop_id = ${shop} and party_id = ${id} and day <= ${day} and voided_at is null`)
  const { balance_paisa } = await tx.one<{ balance_paisa: Paisa }>(sql`
    select coalesce(sum(debit_paisa - credit_paisa), 0)::bigint as balance_paisa
    from journal_line where shop_id = ${shop} and party_id = ${id} and day <= ${day}`)

  const documentsOfKind = (kind: PartyDocument['kind']) =>
    documents.filter((document) => document.kind === kind)
  const sumDocuments = (
    kind: PartyDocument['kind'],
    figure: 'amount_paisa' | 'money_paisa' = 'amount_paisa',
  ) => sumOf(documentsOfKind(kind), (document) => document[figure])
  const sumAtCounter = (kind: BillKind, repairDirection: Direction) =>
    sumDocuments(kind, 'money_paisa') +
    sumOf(repairPayments, ({ direction, paisa }) => (direction === repairDirection ? paisa : 0))
  const sumTrade = (kind: BillKind) => {
    // Subtract only returns of his own bills. The party may also have brought back goods that a walk-in customer had bought.
    const billIds = new Set(documentsOfKind(kind).map((bill) => bill.id))
    const returnedPaisa = sumOf(documentsOfKind(`${kind}_return`), (document) =>
      billIds.has(document.ref_id!) ? document.bill_reduction_paisa : 0,
    )
    return { bills: billIds.size, value_paisa: sumDocuments(kind) - returnedPaisa }
  }
  const sumReturned = (kind: PartyDocument['kind']) => ({
    count: documentsOfKind(kind).length,
    amount_paisa: sumDocuments(kind),
  })
  return {
    party,
    documents,
    dealingDays: [...documents, ...repairs, ...repairPayments].map(({ date }) => date).sort(),
    balance_paisa,
    sold: { ...sumTrade('sale'), phones: unreturnedSums.sold, profit_paisa: unreturnedSums.profit_paisa },
    bought: {
      ...sumTrade('purchase'),
      phones: unreturnedSums.bought,
      sourced_sold: unreturnedSums.sourced_sold,
      sourced_profit_paisa: unreturnedSums.sourced_profit_paisa,
    },
    money: {
      received_total_paisa: sumAtCounter('sale', 'in') + sumDocuments('payment_in'),
      received_at_counter_paisa: sumAtCounter('sale', 'in'),
      received_later_paisa: sumDocuments('payment_in'),
      paid_total_paisa: sumAtCounter('purchase', 'out') + sumDocuments('payment_out'),
      paid_at_counter_paisa: sumAtCounter('purchase', 'out'),
      paid_later_paisa: sumDocuments('payment_out'),
      refunded_to_them_paisa: sumDocuments('sale_return', 'money_paisa'),
    },
    returns: { sale: sumReturned('sale_return'), purchase: sumReturned('purchase_return') },
  }
}

interface PartyDocument extends Omit<JourneyEvent, 'devices' | 'amount'> {
  labels: string[]
  amount_paisa: Paisa
  /** The money that was paid with the document. */
  money_paisa: Paisa
  /** For a return: how much it reduces the total of its bill. */
  bill_reduction_paisa: Paisa
}

/** Lists the party's live bills, payments and returns, the newest first. */
function listPartyDocuments(tx: Transaction, shop: string, party: string, day: Day) {
  const isOfPartySql = sql`shop_id = ${shop} and party_id = ${party} and day <= ${day} and voided_at is null`
  const phoneLabelsSql = (kind: string, billId: string, condition = '') =>
    rawSql(`array(
      select label from ${kind}_line line
      where line.shop_id = document.shop_id and line.${kind}_id = ${billId} and device_id is not null ${condition}
      order by position
    )`)
  const billsSql = (kind: BillKind) => sql`
    select ${kind}::text as kind, id, null::uuid as ref_id, no, day as date, at, ${phoneLabelsSql(kind, 'document.id')} as labels,
      total_paisa as amount_paisa, paid_paisa as money_paisa, 0::bigint as bill_reduction_paisa
    from ${rawSql(kind)} document where ${isOfPartySql}`
  const onlyReturnedSql = 'and return_id = document.id'
  return listViaJson<PartyDocument>(
    tx,
    sql`
    ${billsSql('sale')}
    union all
    ${billsSql('purchase')}
    union all
    select 'payment_' || direction, id, null, no, day, at, '{}', amount_paisa, amount_paisa, 0 from payment where ${isOfPartySql}
    union all
    select kind || '_return', id, coalesce(sale_id, purchase_id), no, day, at,
      ${phoneLabelsSql('sale', 'document.sale_id', onlyReturnedSql)} || ${phoneLabelsSql('purchase', 'document.purchase_id', onlyReturnedSql)},
      amount_paisa, refund_paisa, amount_paisa - case kind when 'purchase' then cut_paisa else 0 end
    from bill_return document where ${isOfPartySql}
    order by date desc, at desc, no desc`,
  )
}

/**
 * Counts the phones that were bought from the party or sold to him, and not returned by this day. `profit_paisa` is the profit on
 * everything that was sold to him, including accessories. `sourced_…`: phones that the shop bought from him and has sold since.
 */
function sumUnreturnedLines(tx: Transaction, shop: string, party: string, day: Day) {
  const wasNotReturnedSql = sql`not line.is_void and line.day <= ${day} and (
    line.return_id is null or (select day from bill_return where shop_id = line.shop_id and id = line.return_id) > ${day}
  )`
  const fromPartyLinesSql = (billKind: BillKind) => sql`
    from ${rawSql(billKind)} bill join ${rawSql(billKind)}_line line on line.shop_id = bill.shop_id and line.${rawSql(billKind)}_id = bill.id
    where bill.shop_id = ${shop} and bill.party_id = ${party} and ${wasNotReturnedSql}`
  return tx.one<
    Record<'sold' | 'profit_paisa' | 'bought' | 'sourced_sold' | 'sourced_profit_paisa', number>
  >(sql`
    with sold as (select line.device_id, ${lineProfitPaisaSql} as profit ${fromPartyLinesSql('sale')}),
    bought as (select line.device_id, line.round ${fromPartyLinesSql('purchase')} and line.device_id is not null),
    resold as (
      select ${lineProfitPaisaSql} as profit
      from bought join sale_line line on line.shop_id = ${shop} and line.device_id = bought.device_id and line.round = bought.round
      where ${wasNotReturnedSql}
    )
    select (select count(device_id) from sold) as sold, (select coalesce(sum(profit), 0)::bigint from sold) as profit_paisa,
      (select count(*) from bought) as bought, (select count(*) from resold) as sourced_sold,
      (select coalesce(sum(profit), 0)::bigint from resold) as sourced_profit_paisa`)
}

const kindWords: Record<PartyDocument['kind'], BilingualText> = {
  sale: { en: 'Sale', ur: 'فروخت' },
  purchase: { en: 'Purchase', ur: 'خرید' },
  payment_in: { en: 'Payment received', ur: 'رقم وصول' },
  payment_out: { en: 'Payment given', ur: 'رقم دی' },
  sale_return: { en: 'Return from them', ur: 'ان سے واپسی' },
  purchase_return: { en: 'Return to them', ur: 'انہیں واپسی' },
}

/** Lists equal phones once, with their number: a dealer's bill can have hundreds. */
const describePhones = (labels: string[]) =>
  groupIntoLots(labels, (label) => label)
    .map((lot) => (lot.length > 1 ? `${lot.length} × ${lot[0]}` : lot[0]))
    .join(', ')

async function exportJourney(
  tx: Transaction,
  asker: Asker,
  { id, as_of, ...query }: RequestTo<'GET /exports/parties/:id/journey'>,
) {
  const paper = await createPaper(tx, asker, query)
  const day = allowedAsOfDay(asker, as_of)
  const { party, sold, bought, money, returns, documents, dealingDays, balance_paisa } =
    await readPartyJourney(tx, asker.shop, id, day)
  const secret = { secret: true }
  return exportReport(paper, {
    title: { en: 'Whole journey', ur: 'پورا سفر' },
    period: { as_of: day },
    person: { name: bilingualName(party.name, party.name_ur), details: [party.phone] },
    content: [
      figures([
        figure('day', 'First dealing', 'پہلا سودا', dealingDays[0]),
        figure('day', 'Last dealing', 'آخری سودا', dealingDays.at(-1)),
        figure('count', 'Phones sold to them', 'جو موبائل انہیں بیچے', sold.phones),
        figure('money', 'Sold to them', 'انہیں بیچا', sold.value_paisa),
        figure('count', 'Phones bought from them', 'جو موبائل ان سے خریدے', bought.phones),
        figure('money', 'Bought from them', 'ان سے خریدا', bought.value_paisa),
        figure('money', 'Received at the counter', 'کاؤنٹر پر وصول', money.received_at_counter_paisa),
        figure('money', 'Received later', 'بعد میں وصول', money.received_later_paisa),
        figure('money', 'Paid at the counter', 'کاؤنٹر پر ادا', money.paid_at_counter_paisa),
        figure('money', 'Paid later', 'بعد میں ادا', money.paid_later_paisa),
        figure('money', 'Profit on sales to them', 'انہیں بیچنے پر منافع', sold.profit_paisa, secret),
        bought.phones > 0 &&
          figure(
            'money',
            'Profit on phones from them',
            'ان سے لیے موبائل پر منافع',
            bought.sourced_profit_paisa,
            {
              ...secret,
            },
          ),
        figure('money', 'Returns from them', 'ان سے واپسی', returns.sale.amount_paisa),
        figure('money', 'Returns to them', 'ان کو واپسی', returns.purchase.amount_paisa),
        figure('money', 'Refunded to them', 'ان کو رقم واپس', money.refunded_to_them_paisa),
      ]),
      table(
        documents.toReversed(),
        [
          column('day', 'Date', 'تاریخ', (document) => document.date),
          column('text', 'Entry', 'اندراج', (document) => kindWords[document.kind]),
          column('code', 'No.', 'نمبر', (document) => document.no),
          (paper.tradeLines.devices || documents.some(({ labels }) => labels.length > 0)) &&
            column('text', 'Phones', 'فون', (document) => describePhones(document.labels)),
          column('money', 'Amount', 'رقم', (document) => document.amount_paisa),
        ],
        {
          title: { en: 'Sales, purchases, payments and returns', ur: 'سیل، خریداری، ادائیگیاں اور واپسیاں' },
          totals: [],
        },
      ),
    ],
    result: describeWhoOwes(paper, party, balance_paisa),
  })
}
