/*
 * Answers the request for the audit overview of a shop with one object, whose amounts are in
 * rupees. The route turns the query into a period, and `readAuditOverview` then reads profit,
 * money flows, bills, stock and khatas one after another in the same transaction. Sums that are
 * still in paisa are added or subtracted first and converted when they are put in the answer.
 * Flows belong to the period, balances are keyed by the names of `BalanceDayName`, and the
 * attention counts depend on the asker's day alone.
 */
import { sumOf, toRupees } from '../../../contract/money.ts'
import type { AuditOverview, KhataSide } from '../../../contract/reports/audit-overview.ts'
import { joinSql, rawSql, sql, type Transaction } from '../../core/database/database.ts'
import { type Asker, canManage, defineRoutes, shopStaff } from '../../core/http/requests.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { countDueLending } from '../../money/lending.ts'
import { isOnShelfSql } from '../../stock/unit-sql.ts'
import { countDueInstallments } from '../../trade/installments/plans.ts'
import { sumBills, sumReturns } from '../figures/by-bill.ts'
import { readProfit } from '../figures/by-book.ts'
import { type KhataSums, sumKhatasOn } from '../figures/khatas.ts'
import { listMoneyAccountsOn, type MoneyFlows, readMoneyFlows } from '../figures/money.ts'
import {
  type AuditPeriod,
  type BalanceDayName,
  balanceDays,
  findFirstDay,
  readAuditPeriod,
} from '../figures/periods.ts'
import { inRupees } from '../figures/rupees.ts'
import { stockAlertConditions, sumStockOn } from '../figures/stock.ts'

export const auditOverview = defineRoutes((on) => {
  on.get('/shop-audit/overview', { who: shopStaff }, async (tx, asker, query) =>
    readAuditOverview(tx, asker, await readAuditPeriod(tx, asker, query)),
  )
})

/** The whole shop on one page: the figures of the period, the balances before and after it, and what needs attention now. */
export async function readAuditOverview(
  tx: Transaction,
  asker: Asker,
  period: AuditPeriod,
): Promise<AuditOverview> {
  const { shop } = asker
  const days = balanceDays(period, asker.day)
  const profit = inRupees(await readProfit(tx, shop, period, asker))
  // Goes through the same function as the current period, so the two profits are calculated alike
  // and can be compared.
  const previousProfit = inRupees(await readProfit(tx, shop, period.previous, asker))
  // Stays unconverted, unlike `previousFlows`: `readMoney` still calculates with its paisa, and
  // the debt figures call its `liveAmount`.
  const moneyFlows = await readMoneyFlows(tx, shop, period)
  const previousFlows = inRupees(await readMoneyFlows(tx, shop, period.previous))
  const sales = await sumBills(tx, 'sale', shop, period)
  const purchases = await sumBills(tx, 'purchase', shop, period)
  // Lowers `purchases_net`, except for the part in `cut_paisa`, which is added back. With 100,000
  // paisa billed, 20,000 returned and a cut of 500, the net is 80,500 paisa, or 805 rupees.
  const purchaseReturns = await sumReturns(tx, 'purchase', shop, period)
  const stockSums = await sumStockOn(tx, asker, days)
  const khataSums = await sumKhatasOn(tx, shop, days)
  return {
    period: { date_from: period.date_from, date_to: period.date_to },
    sales: {
      net_sales: profit.net_sales,
      invoices: sales.bills,
      phones_sold: sales.phones,
      discounts: profit.discounts,
      sales_returns: profit.sales_returns,
    },
    profit: {
      net_profit: profit.net_profit,
      gross_profit: profit.gross_profit,
      cogs: profit.cogs,
      operating_expenses: profit.total_expenses,
    },
    previous: {
      net_sales: previousProfit.net_sales,
      net_profit: previousProfit.net_profit,
      total_expenses: previousProfit.total_expenses,
      inflows: previousFlows.inflows,
      outflows: previousFlows.outflows,
    },
    attention: await readAttentionCounts(tx, asker),
    purchases: {
      purchases_net: toRupees(
        purchases.billed_paisa - purchaseReturns.amount_paisa + purchaseReturns.cut_paisa,
      ),
      purchases: purchases.bills,
      phones_bought: purchases.phones,
    },
    expenses: { total: profit.total_expenses },
    money: await readMoney(tx, asker, period, moneyFlows),
    stock: mapBalanceDays((day) => inRupees(stockSums[day])),
    debt: {
      receivable: toKhataSide(khataSums, 'receivable'),
      payable: toKhataSide(khataSums, 'payable'),
      received_in_period: toRupees(moneyFlows.liveAmount('udhaar_received')),
      paid_in_period: toRupees(moneyFlows.liveAmount('paid_to_people')),
    },
    coverage: { first_day: await findFirstDay(tx, shop) },
  }
}

/** Calculates a figure for each of the four days for which the audit shows balances. */
const mapBalanceDays = <Figure>(toFigure: (day: BalanceDayName) => Figure) => ({
  opening: toFigure('opening'),
  closing: toFigure('closing'),
  as_of: toFigure('as_of'),
  current: toFigure('current'),
})

/**
 * Builds the key names from `side`: 'payable' reads `payable_paisa` for each balance day and
 * `payable_parties` for `as_of` alone. Both fields must therefore exist in `KhataSums` for each
 * side.
 */
export const toKhataSide = (
  khataSums: Record<BalanceDayName, KhataSums>,
  side: 'receivable' | 'payable',
): KhataSide => ({
  ...mapBalanceDays((day) => toRupees(khataSums[day][`${side}_paisa`])),
  parties: khataSums.as_of[`${side}_parties`],
})

/**
 * Reads what came in and went out in the period, and what the money accounts held. `as_of`: the balance on the day that the user
 * has chosen, or else at the end of the period.
 */
async function readMoney(
  tx: Transaction,
  asker: Asker,
  period: AuditPeriod,
  moneyFlows: MoneyFlows,
): Promise<AuditOverview['money']> {
  const allAccounts = await listMoneyAccountsOn(tx, asker.shop, balanceDays(period, asker.day))
  // A hidden account stays in the list while it has a balance other than 0, even a negative one,
  // at `closing` or `as_of`. A balance on the other two days isn't enough.
  const visibleAccounts = allAccounts.filter(
    ({ is_hidden, paisa }) => !is_hidden || paisa.closing || paisa.as_of,
  )
  const sumBalances = (accounts: typeof allAccounts, day: BalanceDayName) =>
    toRupees(sumOf(accounts, ({ paisa }) => paisa[day]))
  // The balance totals use all accounts, also the hidden ones that the list omits. Those have 0 at
  // `closing` and `as_of`, so the list still explains these two totals, but `opening` and
  // `current` can contain money that no listed account shows. In `by_kind`, two accounts of one
  // kind produce the same key twice with the same sum, so overwriting it changes nothing.
  return {
    inflows: toRupees(moneyFlows.inflows_paisa),
    outflows: toRupees(moneyFlows.outflows_paisa),
    // `in_paisa` includes transfers between the shop's own accounts, and `inflows_paisa` doesn't.
    transfers: toRupees(moneyFlows.in_paisa - moneyFlows.inflows_paisa),
    ...mapBalanceDays((day) => sumBalances(allAccounts, day)),
    accounts: visibleAccounts.map(({ cash_account_id, name, name_ur, paisa }) => ({
      cash_account_id,
      name,
      name_ur,
      closing: toRupees(paisa.closing),
      as_of: toRupees(paisa.as_of),
    })),
    by_kind: Object.fromEntries(
      visibleAccounts.map(({ kind }) => [
        kind,
        sumBalances(
          visibleAccounts.filter((account) => account.kind === kind),
          'closing',
        ),
      ]),
    ),
  }
}

async function readAttentionCounts(tx: Transaction, asker: Asker): Promise<AuditOverview['attention']> {
  const { shop, day } = asker
  const { audit_prefs } = await readShopSettings(tx, shop)
  // Makes one column for each alert. The kind becomes a column name as raw text, so the keys of
  // `stockAlertConditions` must be fixed names that are valid in SQL.
  const alertCountColumns = Object.entries(stockAlertConditions(audit_prefs, day, canManage(asker))).map(
    ([kind, conditionSql]) => sql`count(*) filter (where ${conditionSql}) as ${rawSql(kind)}`,
  )
  // Counts all the alerts in one pass over the shop's devices on the shelf. Without a `group by`
  // there is one row even if no device matches, with 0 in each column.
  const alerts = await tx.one<Record<string, number>>(
    sql`select ${joinSql(alertCountColumns)} from device where shop_id = ${shop} and ${isOnShelfSql}`,
  )
  // A device that meets two conditions counts twice in `alerts_total`. With 2 pending, 1 flagged
  // and nothing else, the total is 3 and `alerts` has two keys, because zeros are dropped there.
  // The two verification counts are returned even when they are 0, and need their keys in
  // `stockAlertConditions`.
  return {
    verification_pending: alerts.verification_pending!,
    verification_flagged: alerts.verification_flagged!,
    alerts_total: sumOf(Object.values(alerts), (count) => count),
    alerts: Object.fromEntries(Object.entries(alerts).filter(([, count]) => count > 0)),
    ...inRupees(await countDueInstallments(tx, shop, day)),
    ...inRupees(await countDueLending(tx, shop, day)),
  }
}
