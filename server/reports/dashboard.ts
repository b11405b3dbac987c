/*
 * Collects the figures and charts of the home screen for one shop. One handler gathers counts,
 * stock values, money, khatas and due work for the asker's current day, and the other lines up
 * daily series that end on that day. Sums are made in paisa and converted to rupees afterwards.
 * The asker's role changes the result: managers see the worth of the stock at cost, and the owner
 * alone gets the alert counts.
 */
import { type Paisa, sumOf, toRupees } from '../../contract/money.ts'
import type { DashboardFigures, TrendSeries } from '../../contract/reports/dashboard.ts'
import { isItemListedSql, isStockLowSql } from '../accessories/item-sql.ts'
import { sumMoneyByAccountKind } from '../books/cash-accounts.ts'
import { sumKhatas } from '../books/khata.ts'
import { type Sql, sql, type Transaction } from '../core/database/database.ts'
import { type Asker, canManage, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { hasFailedSql } from '../core/messages.ts'
import { countDueLending } from '../money/lending.ts'
import { isIdCheckOpenSql, isOnShelfSql, isOwnedByShopSql } from '../stock/unit-sql.ts'
import { countDueInstallments } from '../trade/installments/plans.ts'
import { recentlyRejectedBillsSql } from '../trade/tax-authority/tax-authority.ts'
import { listBillTotals, sumReturns } from './figures/by-bill.ts'
import { listProfits } from './figures/by-book.ts'
import { sumKhatasOn } from './figures/khatas.ts'
import { lastDays, monthUpTo, oneDay, type Period } from './figures/periods.ts'
import { inRupees } from './figures/rupees.ts'

/** The figures and charts of the home screen. */
export const dashboard = defineRoutes((on) => {
  on.get('/reports/dashboard', { who: shopStaff }, readDashboard)
  on.get('/reports/trends', { who: shopStaff }, readTrends)
})

async function readDashboard(tx: Transaction, asker: Asker): Promise<DashboardFigures> {
  const { shop, day, tradeLines } = asker
  const openWorkCounts = await countOpenWork(tx, shop)
  const { units, shelf, items } = await sumGoods(tx, shop)
  // A shop that trades in phones shows the worth of its shelf, and a shop that doesn't shows the
  // worth of its items.
  const countedGoods = tradeLines.devices ? shelf : items
  const moneyByKind = await sumMoneyByAccountKind(tx, shop, day)
  // The accounts are split into cash and all other kinds, so the two results add up to the net
  // flow of the whole shop. On the second example day that is 60,590 + 34,500 = 95,090.
  const sumTodaysNetFlow = (accounts: typeof moneyByKind) =>
    toRupees(sumOf(accounts, (sums) => sums.in_paisa - sums.out_paisa))
  const countReturns = async (period: Period) =>
    (await sumReturns(tx, 'sale', shop, period))[tradeLines.devices ? 'phones' : 'count']
  const weekTotals = await listBillTotals(tx, 'sale', shop, lastDays(7, day))
  const { installments_overdue, installments_due_today } = await countDueInstallments(tx, shop, day)
  const { lending_late, lending_we_owe_due } = await countDueLending(tx, shop, day)
  // This runs for every role, but the answer below puts zeros in place of the counts unless the
  // asker is the owner. The fields are the same for all roles.
  const ownerAlerts = await tx.one<
    Pick<DashboardFigures, 'missing_backups' | 'failed_messages' | 'rejected_tax_bills'>
  >(sql`
    select (select count(*) from missing_backup) as missing_backups,
      (select count(*) from message where shop_id = ${shop} and ${hasFailedSql}) as failed_messages,
      (select count(*) from ${recentlyRejectedBillsSql(shop)}) as rejected_tax_bills`)
  // The stock values cover all units that the shop owns plus its items, while stock_count covers
  // the shelf alone. The value can therefore include a unit that the count leaves out.
  return {
    stock_value_cost: toRupees(units.cost + items.cost),
    stock_value_asking: toRupees(units.asking + items.asking),
    stock_count: shelf.count,
    stock_worth: toRupees(canManage(asker) ? countedGoods.cost : countedGoods.asking),
    cash_in_hand: toRupees(sumOf(moneyByKind, (sums) => sums.balance_paisa)),
    today_cash: sumTodaysNetFlow(moneyByKind.filter(({ kind }) => kind === 'cash')),
    today_bank: sumTodaysNetFlow(moneyByKind.filter(({ kind }) => kind !== 'cash')),
    ...inRupees(await sumKhatas(tx, shop)),
    returns_month: await countReturns(monthUpTo(day)),
    returns_today: await countReturns(oneDay(day)),
    sales_7d: weekTotals.map(({ bucket, total_paisa }) => ({ date: bucket, total: toRupees(total_paisa) })),
    ...openWorkCounts,
    installments_overdue,
    installments_due_today,
    lending_late,
    lending_we_owe_due,
    ...(asker.user.role === 'owner'
      ? ownerAlerts
      : { missing_backups: 0, failed_messages: 0, rejected_tax_bills: 0 }),
  }
}

/**
 * A repair is open until closed_on is set. A phone with an open ID check counts only while it is
 * on the shelf.
 */
const countOpenWork = (tx: Transaction, shop: string) =>
  tx.one<Pick<DashboardFigures, 'pending_verification' | 'repairs_open' | 'low_stock_items'>>(sql`
    select (select count(*) from device where shop_id = ${shop} and ${isOnShelfSql} and ${isIdCheckOpenSql}) as pending_verification,
      (select count(*) from repair_job where shop_id = ${shop} and closed_on is null) as repairs_open,
      (select count(*) from item where shop_id = ${shop} and ${isItemListedSql} and ${isStockLowSql(shop)}) as low_stock_items`)

/**
 * The fields must match the names given to json_build_object in sumGoods, because the compiler
 * can't compare them with the SQL.
 */
interface GoodsSums {
  count: number
  cost: Paisa
  asking: Paisa
}

/** Sums what all units of the shop are worth, the units on the shelf alone, and the items. */
async function sumGoods(tx: Transaction, shop: string) {
  // A sum over no rows is null, so coalesce gives a shop without phones 0, and the values can
  // still be added up.
  const sumUnits = (conditionSql: Sql) => sql`(
    select json_build_object('count', count(*), 'cost', coalesce(sum(cost_paisa), 0), 'asking', coalesce(sum(asking_paisa), 0))
    from device where shop_id = ${shop} and ${conditionSql}
  )`
  // A phone that is owned and on the shelf is in both units and shelf, so these two must not be
  // added together.
  return tx.one<Record<'units' | 'shelf' | 'items', GoodsSums>>(sql`
    select ${sumUnits(isOwnedByShopSql)} as units, ${sumUnits(isOnShelfSql)} as shelf, (
      -- The quantity is negative if more was sold than was entered. Such items add nothing to the asking value.
      select json_build_object('count', count(*), 'cost', coalesce(sum(value_paisa), 0), 'asking', coalesce(sum(greatest(qty, 0) * price_paisa), 0))
      from item where shop_id = ${shop} and ${isItemListedSql}
    ) as items`)
}

async function readTrends(
  tx: Transaction,
  asker: Asker,
  { days }: RequestTo<'GET /reports/trends'>,
): Promise<TrendSeries> {
  const { shop } = asker
  const period = lastDays(days, asker.day)
  const sales = await listBillTotals(tx, 'sale', shop, period)
  const purchases = await listBillTotals(tx, 'purchase', shop, period)
  const profits = await listProfits(tx, shop, period)
  // Each day is both the label and the day to look up, so the result can be read by bucket.
  const khataSumsByDay = await sumKhatasOn(
    tx,
    shop,
    Object.fromEntries(sales.map(({ bucket }) => [bucket, bucket])),
  )
  // The lists are joined by position. All of them need one entry per day in the same order, also
  // for days without trade. A gap would put purchases or profit on the wrong date.
  const rows = sales.map(({ bucket, total_paisa }, index) => ({
    date: bucket,
    sales_paisa: total_paisa,
    purchases_paisa: purchases[index]!.total_paisa,
    profit_paisa: profits[index]!.net_profit_paisa,
    to_get_paisa: khataSumsByDay[bucket]!.receivable_paisa,
    to_give_paisa: khataSumsByDay[bucket]!.payable_paisa,
  }))
  // Sales, purchases and profit are added up, but a khata balance is a state, so its total is that
  // of the last day. With 5,000 and then 18,600 to get, the total is 18,600 and not 23,600. The
  // period needs at least one day, or there is no last row.
  return {
    rows: rows.map(inRupees),
    totals: inRupees({
      sales_paisa: sumOf(rows, (row) => row.sales_paisa),
      purchases_paisa: sumOf(rows, (row) => row.purchases_paisa),
      profit_paisa: sumOf(rows, (row) => row.profit_paisa),
      to_get_paisa: rows.at(-1)!.to_get_paisa,
      to_give_paisa: rows.at(-1)!.to_give_paisa,
    }),
    show_cost: canManage(asker),
  }
}
