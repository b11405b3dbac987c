import type { CashAccountKind } from '../../../contract/money/accounts.ts'
import { type Paisa, sumOf, toRupees } from '../../../contract/money.ts'
import type { DayItem, DayReport } from '../../../contract/reports/day.ts'
import type { PeriodQuery } from '../../../contract/reports/periods.ts'
import { listJsonChunks, listViaJson, sql, type Transaction } from '../../core/database/database.ts'
import { createPaper } from '../../core/documents/paper.ts'
import { JsonAnswer } from '../../core/http/answers.ts'
import { type Asker, canManage, defineRoutes, shopStaff } from '../../core/http/requests.ts'
import { listMonthByMonth, splitPeriod } from '../../core/periods.ts'
import { initiallyUnpaidPaisaSql, isLiveBillInPeriodSql, sumBills, sumReturns } from '../figures/by-bill.ts'
import { readProfit, type Viewer } from '../figures/by-book.ts'
import { groupReasons, readMoneyFlows } from '../figures/money.ts'
import { dayInPeriodSql, oneDay, type Period, readPeriod } from '../figures/periods.ts'
import { eachInRupees } from '../figures/rupees.ts'
import { exportDay } from './export.ts'

/** The hisaab of a day or period: what was sold, why money came in and went out, and the profit. */
export const dayReport = defineRoutes((on) => {
  on.get('/reports/day', { who: shopStaff }, async (tx, asker, query) => {
    const period = allowedPeriod(asker, query)
    const items = await readSoldLinesAsJson(tx, asker.shop, period)
    return JsonAnswer.inObject(await readDayFigures(tx, asker.shop, period, asker), 'items', items)
  })
  on.get('/exports/day', { who: shopStaff, toleratesChanges: true }, async (tx, asker, query) => {
    const { shop } = asker
    const period = allowedPeriod(asker, query)
    const paper = await createPaper(tx, asker, query)
    const figures = await readDayFigures(tx, shop, period, asker)
    const items = await listMonthByMonth(period, (chunk) =>
      listViaJson<DayItem>(tx, soldLinesSql(shop, chunk)),
    )
    return exportDay(paper, period, { ...figures, items })
  })
})

/**
 * Salesmen and technicians always get today. A request for another day isn't refused, because the clock of their phone may be
 * wrong.
 */
export const allowedPeriod = (asker: Asker, query: PeriodQuery): Period =>
  canManage(asker) ? readPeriod(asker, query) : oneDay(asker.day)

export async function readDayFigures(
  tx: Transaction,
  shop: string,
  period: Period,
  viewer?: Viewer,
): Promise<Omit<DayReport, 'items'>> {
  const sales = await sumBills(tx, 'sale', shop, period)
  const moneyFlows = await readMoneyFlows(tx, shop, period)
  const profit = await readProfit(tx, shop, period, viewer)
  const returns = await sumReturns(tx, 'sale', shop, period)
  return {
    phones_sold: sales.phones,
    sales_total: toRupees(sales.total_paisa),
    money_in: toRupees(moneyFlows.in_paisa),
    came_in: eachInRupees(groupReasons(moneyFlows, 'in')),
    money_out: toRupees(moneyFlows.out_paisa),
    went_out: eachInRupees(groupReasons(moneyFlows, 'out')),
    cash_net: toRupees(moneyFlows.in_paisa - moneyFlows.out_paisa),
    received: await sumReceived(tx, shop, period),
    udhaar_given: toRupees(sales.on_credit_paisa),
    udhaar_received: toRupees(moneyFlows.liveAmount('udhaar_received')),
    expenses: toRupees(profit.total_expenses_paisa),
    returns_refunded: toRupees(returns.refund_paisa),
    returns_kept: toRupees(returns.cut_paisa),
    profit: toRupees(profit.net_profit_paisa),
  }
}

// A bill has no money account if a traded-in phone paid all of it.
const withAccount = sql`left join cash_account account on account.shop_id = sale.shop_id and account.id = sale.cash_account_id`
const accountKindSql = sql`coalesce(account.kind, 'cash')`

async function sumReceived(tx: Transaction, shop: string, period: Period): Promise<DayReport['received']> {
  const sums = await tx.list<{ kind: string; paisa: Paisa }>(sql`
    select ${accountKindSql} as kind, sum(paid_paisa)::bigint as paisa
    from sale ${withAccount} where ${isLiveBillInPeriodSql('sale', shop, period)} group by 1`)
  const sumReceivedIn = (kind: CashAccountKind) =>
    toRupees(sumOf(sums, (sum) => (sum.kind === kind ? sum.paisa : 0)))
  return {
    cash: sumReceivedIn('cash'),
    easypaisa: sumReceivedIn('easypaisa'),
    jazzcash: sumReceivedIn('jazzcash'),
    bank: sumReceivedIn('bank'),
    cheque: sumReceivedIn('cheque'),
    remittance: sumReceivedIn('remittance'),
  }
}

/**
 * Reads three months at a time. Five years in one statement take 100 MB of memory, which the embedded database never releases.
 */
async function readSoldLinesAsJson(tx: Transaction, shop: string, period: Period) {
  const jsonChunks: string[] = []
  for (const chunk of splitPeriod(period, 92))
    jsonChunks.push(...(await listJsonChunks(tx, soldLinesSql(shop, chunk))))
  return jsonChunks
}

/** SQL for the goods that were sold in the period, as rows of the type `DayItem`. */
const soldLinesSql = (shop: string, period: Period) => sql`
    select sale.id as invoice_id, label as name, sum(qty)::int as qty,
      (select name from party where shop_id = sale.shop_id and id = sale.party_id) as party_name, app_user.name as sold_by,
      case
        when nullif(trade_in_paisa, 0) = sale.total_paisa then 'exchange'
        when ${initiallyUnpaidPaisaSql.sale} = 0 then ${accountKindSql}
        when ${initiallyUnpaidPaisaSql.sale} = sale.total_paisa then 'udhaar'
        else 'part'
      end as how,
      rupees(sum(net_total_paisa)) as amount, return_id is not null as returned
    from sale ${withAccount}
    join app_user on app_user.id = sale.user_id
    join sale_line line on line.shop_id = sale.shop_id and line.sale_id = sale.id and ${dayInPeriodSql(period, 'line.day')}
    where ${isLiveBillInPeriodSql('sale', shop, period)}
    group by sale.shop_id, sale.id, account.kind, app_user.name, label, unit_price_paisa, return_id is not null
    order by sale.at desc, sale.no desc, sale.id, min(position)`
