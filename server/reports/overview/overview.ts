/*
 * Gathers the main figures of a shop for a period and serves them as data for the screen or as an
 * exported paper. Both routes settle the period with `allowedPeriod` and then call `readOverview`,
 * so they show the same figures. `readOverview` runs its queries one after another in the caller's
 * transaction, adds up in paisa and gives the answer in rupees. Some parts follow the chosen
 * period, one follows the month in which it ends, and others, such as dues, stock and document
 * counts, describe the present.
 */
import { type Paisa, sumOf, toRupees } from '../../../contract/money.ts'
import type { BusinessOverview } from '../../../contract/reports/overview.ts'
import { rawSql, sql, type Transaction } from '../../core/database/database.ts'
import { createPaper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { type Asker, canManage, defineRoutes, shopStaff } from '../../core/http/requests.ts'
import { countStock } from '../../stock/devices.ts'
import { isOnShelfSql } from '../../stock/unit-sql.ts'
import type { BillKind } from '../../trade/bill-kinds.ts'
import {
  isLiveBillSql,
  isUnreturnedLineSql,
  paymentsForUnreturnedSql,
  withDebt,
} from '../../trade/bill-sql.ts'
import { allowedPeriod } from '../day/day.ts'
import {
  isLiveBillInPeriodSql,
  lineProfitPaisaSql,
  sumBills,
  sumReturns,
  unreturnedPaisaSql,
} from '../figures/by-bill.ts'
import { readProfit } from '../figures/by-book.ts'
import { readMoneyFlows } from '../figures/money.ts'
import { dayInPeriodSql, monthUpTo, type Period, readInChunks } from '../figures/periods.ts'
import { inRupees } from '../figures/rupees.ts'
import { listLatestActivity } from '../staff-activity.ts'
import { isOlderThan60DaysSql } from '../tabs/stock.ts'
import { listTopGoods } from '../tabs/top-sellers.ts'
import { overviewSections } from './export.ts'
import { countPeople, readDues, readPayments } from './people.ts'

/** The main figures of the shop for some days, on one screen. */
export const businessOverview = defineRoutes((on) => {
  on.get('/reports/overview', { who: shopStaff }, (tx, asker, query) =>
    readOverview(tx, asker, allowedPeriod(asker, query)),
  )
  on.get('/reports/overview/export', { who: shopStaff }, async (tx, asker, query) => {
    // The period is worked out once, so the dates on the paper are those of its figures.
    const period = allowedPeriod(asker, query)
    return exportReport(await createPaper(tx, asker, query), {
      title: { en: 'Business overview', ur: 'کاروبار کا خلاصہ' },
      period,
      content: overviewSections(await readOverview(tx, asker, period), asker.tradeLines.devices),
    })
  })
})

/**
 * The limit for both lists of goods, top sold and top bought.
 */
const maxGoods = 10

async function readOverview(tx: Transaction, asker: Asker, period: Period): Promise<BusinessOverview> {
  const { shop } = asker
  // Without this right, the goods bought, the people paid and the latest activity come back as
  // empty lists. The fields stay in place, so the answer has the same shape for everyone.
  const show_cost = canManage(asker)
  const sales = await sumBills(tx, 'sale', shop, period)
  const purchases = await sumBills(tx, 'purchase', shop, period)
  const profit = await readProfit(tx, shop, period, asker)
  // `cut_paisa` is taken out because the answer calls it `kept`. The remaining fields are
  // converted together by `inRupees`.
  const { cut_paisa, ...saleReturns } = await sumReturns(tx, 'sale', shop, period)
  const purchaseReturns = await sumReturns(tx, 'purchase', shop, period)
  const payments = await readPayments(tx, shop, period)
  const listTop = async (kind: BillKind) =>
    (await listTopGoods(tx, kind, shop, period, { maxRows: maxGoods, modelsOnly: true })).map(inRupees)
  // `udhaar_given` and `sales.credit` are different figures. The first is what was left on credit,
  // the second is what is still due on the same bills after later payments. In the worked example
  // these are 18,600 and 10,600, because 8,000 was collected. The month is taken from the last day
  // of the period, so a period across two months shows the later one.
  return {
    show_cost,
    sales: {
      total: toRupees(sales.total_paisa),
      count: sales.bills,
      phones: sales.phones,
      profit: toRupees(await sumProfitOnBills(tx, shop, period)),
      ...(await sumPaidAndDue(tx, 'sale', shop, period)),
    },
    purchases: {
      total: toRupees(purchases.total_paisa),
      count: purchases.bills,
      phones: purchases.phones,
      ...(await sumPaidAndDue(tx, 'purchase', shop, period)),
      top: show_cost
        ? (await listTop('purchase')).map(({ name, qty, amount }) => ({ name, qty, amount }))
        : [],
    },
    payments: {
      in: payments.in,
      out: show_cost ? payments.out : { ...payments.out, people: [] },
    },
    udhaar_given: toRupees(sales.on_credit_paisa),
    udhaar_collected: toRupees((await readMoneyFlows(tx, shop, period)).liveAmount('udhaar_received')),
    expenses: toRupees(profit.total_expenses_paisa),
    returns: {
      sale: { ...inRupees(saleReturns), kept: toRupees(cut_paisa) },
      purchase: {
        count: purchaseReturns.count,
        phones: purchaseReturns.phones,
        amount: toRupees(purchaseReturns.amount_paisa),
      },
    },
    month: await readMonthFigures(tx, asker, monthUpTo(period.date_to)),
    repairs: await findRepairSums(tx, shop, period, profit.repair_income_paisa),
    people: await countPeople(tx, shop, period),
    dues: await readDues(tx, asker),
    alerts: await countAlerts(tx, asker),
    top_sold: await listTop('sale'),
    recent: show_cost ? await listLatestActivity(tx, shop, 10) : [],
    counts: await countDocuments(tx, shop),
  }
}

/**
 * Adds up the profit line by line, before expenses. A returned line drops out of the day on which
 * it was sold, even if it came back after the period. Without any lines the sum would be null, so
 * it is turned into 0.
 */
async function sumProfitOnBills(tx: Transaction, shop: string, period: Period) {
  const { paisa } = await tx.one<{ paisa: Paisa }>(sql`
    select coalesce(sum(${lineProfitPaisaSql}), 0)::bigint as paisa
    from sale_line line where shop_id = ${shop} and ${dayInPeriodSql(period)} and ${isUnreturnedLineSql}`)
  return paisa
}

/** Sums how the period's bills were paid: with money, with the other phone of an exchange, or not yet (`credit`). */
async function sumPaidAndDue(tx: Transaction, kind: BillKind, shop: string, period: Period) {
  // Both amounts count only towards the part of a bill that was not returned, which is why they
  // can be subtracted from the unreturned amount below.
  const { byMoney: paidWithMoneySql, byTradeIn: paidWithPhoneSql } = paymentsForUnreturnedSql(kind)
  // The period is read in chunks, and the same chunk must go to both `withDebt` and the condition
  // on the bills. The lateral select works out three amounts for each bill and names them, so the
  // outer sums can use them again. Credit is the remainder, unreturned less paid less exchanged,
  // so the three parts always add up to the unreturned total. A bill of 45,000 with 5,000 in money
  // and a phone of 20,000 leaves 20,000.
  const chunkSums = await readInChunks(period, (chunk) =>
    tx.one<{ paid: Paisa; exchanged: Paisa; credit: Paisa }>(sql`
      select coalesce(sum(paid), 0)::bigint as paid, coalesce(sum(exchanged), 0)::bigint as exchanged,
        coalesce(sum(unreturned - paid - exchanged), 0)::bigint as credit
      from ${rawSql(kind)} ${withDebt(kind, chunk)}
      cross join lateral (select ${unreturnedPaisaSql[kind]} as unreturned, ${paidWithMoneySql} as paid, ${paidWithPhoneSql} as exchanged) total
      where ${isLiveBillInPeriodSql(kind, shop, chunk)}`),
  )
  // The chunks are added in paisa, and only the final sum is converted to rupees.
  const sumChunks = (part: 'paid' | 'exchanged' | 'credit') =>
    toRupees(sumOf(chunkSums, (sums) => sums[part]))
  return { paid: sumChunks('paid'), exchanged: sumChunks('exchanged'), credit: sumChunks('credit') }
}

/**
 * Reads the profit a second time, because the month usually has other dates than the chosen
 * period. This profit is net, after expenses, unlike the profit on the bills.
 */
async function readMonthFigures(tx: Transaction, asker: Asker, month: Period) {
  const { shop } = asker
  const profit = await readProfit(tx, shop, month, asker)
  return {
    from: month.date_from,
    sales: toRupees((await sumBills(tx, 'sale', shop, month)).total_paisa),
    expenses: toRupees(profit.total_expenses_paisa),
    profit: toRupees(profit.net_profit_paisa),
  }
}

async function findRepairSums(tx: Transaction, shop: string, period: Period, profit: Paisa) {
  // Each of the four subqueries is a count without grouping and gives exactly one row, so joining
  // them gives one row too. `count(party_id)` skips nulls and so counts only jobs with a customer;
  // `count(device_id)` does the same for jobs on a device of the shop. Jobs taken in and jobs
  // delivered use different dates: one that came last month and was closed today counts only as
  // delivered. The last condition removes the row if the shop has no repair job at all.
  const repairs = await tx.find<Omit<NonNullable<BusinessOverview['repairs']>, 'profit'>>(sql`
    select * from (
      select count(*) as came, count(party_id) as customer, count(device_id) as own
      from repair_job where shop_id = ${shop} and ${dayInPeriodSql(period)} and voided_at is null
    ) taken_in, (
      select count(*) as delivered, rupees(coalesce(sum(total_paisa), 0)) as income
      from repair_job where shop_id = ${shop} and ${dayInPeriodSql(period, 'closed_on')} and status = 'delivered' and party_id is not null
    ) given_back,
    (select count(*) as open from repair_job where shop_id = ${shop} and closed_on is null) waiting,
    (select count(*) as at_lab from lab_trip where shop_id = ${shop} and status = 'at_lab') away
    where exists (select from repair_job where shop_id = ${shop})`)
  // No row means that the shop never had a repair job. The profit comes from the caller, who has
  // already read it with the other profit figures.
  return repairs ? { ...repairs, profit: toRupees(profit) } : undefined
}

async function countAlerts(tx: Transaction, asker: Asker): Promise<BusinessOverview['alerts']> {
  const { units, items } = await countStock(tx, asker)
  const { on_hand, available, faulty, inspection, in_repair, reserved, locked } = units
  // Counted apart from the other units, since the age depends on the asker's day. Only phones on
  // the shelf are included.
  const { old_60d } = await tx.one<{ old_60d: number }>(sql`
    select count(*) as old_60d from device where shop_id = ${asker.shop} and ${isOnShelfSql} and ${isOlderThan60DaysSql(asker.day)}`)
  return {
    on_hand,
    available,
    faulty,
    inspection,
    in_repair,
    old_60d,
    reserved,
    locked,
    items_low: items.low,
    items_out: items.out,
  }
}

/** Counts the shop's documents. `transfers` are goods that were sent to or received from another branch. */
function countDocuments(tx: Transaction, shop: string) {
  // Count all rows and subtract the voided ones. Indexes answer both counts, so no row is read.
  const liveCountSql = (table: 'purchase' | 'payment') => sql`
    (select count(*) from ${rawSql(table)} where shop_id = ${shop})
    - (select count(*) from ${rawSql(table)} where shop_id = ${shop} and voided_at is not null)`
  // No period is applied, so these are totals of all time. A transfer counts for the branch that
  // sent it and also for the one that received it, so adding up the branches would count it twice.
  return tx.one<BusinessOverview['counts']>(sql`
    select (select count(*) from sale where shop_id = ${shop} and ${isLiveBillSql('sale')}) as sales,
      ${liveCountSql('purchase')} as purchases,
      (select count(*) from bill_return where shop_id = ${shop} and voided_at is null) as returns,
      (select count(*) from branch_transfer where ${shop} in (shop_id, to_shop_id)) as transfers,
      ${liveCountSql('payment')} as payments`)
}
