import { toPaisa, toRupees } from '../../../../contract/money.ts'
import type { AuditPurchases, AuditSales, TradeFilters } from '../../../../contract/reports/audit-trade.ts'
import type { Transaction } from '../../../core/database/database.ts'
import { type Asker, defineRoutes, ownerOrManager, shopStaff } from '../../../core/http/requests.ts'
import { type AuditPeriod, chooseGranularity } from '../../figures/periods.ts'
import { forAuditPeriod } from '../section.ts'
import { listNewestBills, sumPurchaseReturns, sumTrade } from './bills.ts'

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
  const { allBills, paymentFigures, by_status, series, users, parties } = await sumTrade(
    tx,
    'sale',
    shop,
    period,
    filters,
  )
  const rows = await listNewestBills(tx, 'sale', shop, period, filters)
  return {
    totals: {
      ...paymentFigures,
      billed: allBills.amount,
      units: allBills.pieces,
      profit: allBills.profit,
      margin_pct: allBills.amount ? Math.round((allBills.profit / allBills.amount) * 100) || 0 : null,
      due: allBills.due,
      discount: allBills.discount,
      tax: allBills.tax,
      returned: allBills.returned,
      avg_bill: allBills.bills && toRupees(Math.round(toPaisa(allBills.amount) / allBills.bills)),
    },
    by_status,
    series: series.map(({ bucket, amount, on_credit }) => ({ bucket, billed: amount, on_credit })),
    granularity: chooseGranularity(period),
    by_user: users.map(({ key, name, bills, discount, on_credit, returns, profit, amount }) => ({
      user_id: key,
      user_name: name,
      bills,
      discount,
      on_credit,
      returns,
      profit,
      billed: amount,
    })),
    by_party: parties.map(({ key, name, bills, due, amount }) => ({
      party_id: key,
      name,
      bills,
      due,
      billed: amount,
    })),
    rows_total: allBills.bills,
    rows: rows.map(({ amount, supplier_invoice_no: _, ...bill }) => ({ ...bill, billed: amount })),
  }
}

export async function readAuditPurchases(
  tx: Transaction,
  { shop }: Asker,
  period: AuditPeriod,
  filters: TradeFilters,
): Promise<AuditPurchases> {
  const { allBills, paymentFigures, by_status, series, users, parties } = await sumTrade(
    tx,
    'purchase',
    shop,
    period,
    filters,
  )
  const rows = await listNewestBills(tx, 'purchase', shop, period, filters)
  return {
    totals: {
      ...paymentFigures,
      total: allBills.amount,
      phones: allBills.phones,
      items: allBills.pieces - allBills.phones,
      owed: allBills.due,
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
    rows_total: allBills.bills,
    rows: rows.map(({ amount, due, ...bill }) => ({ ...bill, owed: due, total: amount })),
  }
}
