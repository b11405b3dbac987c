import { sumRupees, toPaisa, toRupees } from '../../../../contract/money.ts'
import type { AuditPurchases, AuditSales, TradeFilters } from '../../../../contract/reports/audit-trade.ts'
import type { Transaction } from '../../../core/database/database.ts'
import { type Asker, defineRoutes, ownerOrManager, shopStaff } from '../../../core/http/requests.ts'
import { readProfit } from '../../figures/by-book.ts'
import { type AuditPeriod, chooseGranularity } from '../../figures/periods.ts'
import { forAuditPeriod } from '../section.ts'
import {
  countReturnsByReceiver,
  emptyBillTotals,
  listNewestBills,
  listReturnsBySeller,
  sumPurchaseReturns,
  sumTrade,
} from './bills.ts'

export const auditTrade = defineRoutes((on) => {
  on.get('/shop-audit/sales', { who: shopStaff }, forAuditPeriod(readAuditSales))
  on.get('/shop-audit/purchases', { who: ownerOrManager }, forAuditPeriod(readAuditPurchases))
})

export async function readAuditSales(
  tx: Transaction,
  { shop }: Asker,
  period: AuditPeriod,
  filters: TradeFilters,
): Promise<AuditSales> {
  const { all, paid, by_status, series, users, parties } = await sumTrade(tx, 'sale', shop, period, filters)
  const rows = await listNewestBills(tx, 'sale', shop, period, filters)
  const { status, user_id, q } = filters
  const returnsBySeller = await listReturnsBySeller(tx, shop, period, { status, q })
  const returnsByReceiver = await countReturnsByReceiver(tx, shop, period, { status, q })
  const selectedReturns = returnsBySeller.filter((row) => !user_id || row.user_id === user_id)
  // Without filters, use the profit from the books, which includes cost corrections.
  const profit =
    status || user_id || q
      ? subtract(all.profit, ...selectedReturns.map((row) => row.profit))
      : toRupees((await readProfit(tx, shop, period)).gross_profit_paisa)
  return {
    totals: {
      ...paid,
      billed: all.amount,
      units: all.pieces,
      profit,
      margin_pct: all.amount ? Math.round((profit / all.amount) * 100) || 0 : null,
      due: all.due,
      discount: all.discount,
      tax: all.tax,
      returned: sumRupees(selectedReturns.map((row) => row.returned)),
      avg_bill: all.bills && toRupees(Math.round(toPaisa(all.amount) / all.bills)),
    },
    by_status,
    series: series.map(({ bucket, amount, on_credit }) => ({ bucket, billed: amount, on_credit })),
    granularity: chooseGranularity(period),
    by_user: addReturns(users, returnsBySeller, returnsByReceiver),
    by_party: parties.map(({ key, name, bills, due, amount }) => ({
      party_id: key,
      name,
      bills,
      due,
      billed: amount,
    })),
    rows_total: all.bills,
    rows: rows.map(({ amount, supplier_invoice_no: _, ...bill }) => ({ ...bill, billed: amount })),
  }
}

/** Adds the returns to the sales of each user. Users who have only returns come after those who sold something. */
function addReturns(
  users: Awaited<ReturnType<typeof sumTrade>>['users'],
  returnsBySeller: Awaited<ReturnType<typeof listReturnsBySeller>>,
  returnsByReceiver: Awaited<ReturnType<typeof countReturnsByReceiver>>,
): AuditSales['by_user'] {
  const usersWithOnlyReturns = [...returnsBySeller, ...returnsByReceiver].filter(
    ({ user_id }, index, returns) =>
      !users.some((user) => user.key === user_id) &&
      returns.findIndex((row) => row.user_id === user_id) === index,
  )
  return [
    ...users,
    ...usersWithOnlyReturns.map(({ user_id, user_name }) => ({
      ...emptyBillTotals,
      key: user_id,
      name: user_name,
    })),
  ].map(({ key, name, bills, discount, on_credit, profit, amount }) => ({
    user_id: key,
    user_name: name,
    bills,
    discount,
    on_credit,
    returns: returnsByReceiver.find((row) => row.user_id === key)?.returns ?? 0,
    profit: subtract(profit, returnsBySeller.find((row) => row.user_id === key)?.profit ?? 0),
    billed: amount,
  }))
}

const subtract = (rupees: number, ...amounts: number[]) =>
  sumRupees([rupees, ...amounts.map((amount) => -amount)])

export async function readAuditPurchases(
  tx: Transaction,
  { shop }: Asker,
  period: AuditPeriod,
  filters: TradeFilters,
): Promise<AuditPurchases> {
  const { all, paid, by_status, series, users, parties } = await sumTrade(
    tx,
    'purchase',
    shop,
    period,
    filters,
  )
  const rows = await listNewestBills(tx, 'purchase', shop, period, filters)
  return {
    totals: {
      ...paid,
      to_exchangers: all.to_exchangers,
      total: all.amount,
      phones: all.phones,
      items: all.pieces - all.phones,
      owed: all.due,
      ...(await sumPurchaseReturns(tx, shop, period, filters)),
    },
    by_status,
    series: series.map(({ bucket, amount, phones }) => ({ bucket, total: amount, phones })),
    granularity: chooseGranularity(period),
    by_party: parties.map(({ key, name, bills, phones, due, amount }) => ({
      party_id: key,
      name,
      bills,
      phones,
      owed: due,
      total: amount,
    })),
    by_user: users.map(({ key, name, bills, phones, amount }) => ({
      user_id: key,
      user_name: name,
      bills,
      phones,
      total: amount,
    })),
    rows_total: all.bills,
    rows: rows.map(({ amount, due, ...bill }) => ({ ...bill, owed: due, total: amount })),
  }
}
