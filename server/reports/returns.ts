import { sumRupees } from '../../contract/money.ts'
import type { ReturnsReport } from '../../contract/trade/returns.ts'
import type { Transaction } from '../core/database/database.ts'
import { type Asker, canManage, defineRoutes, shopStaff } from '../core/http/requests.ts'
import type { BillKind } from '../trade/bill-kinds.ts'
import { listReturnRecords, type FullReturnRecord as Row } from '../trade/returns/records.ts'
import { sumBills } from './figures/by-bill.ts'
import { dayInPeriodSql, type Period, readAuditPeriod, readPeriod } from './figures/periods.ts'

/** What customers returned in a period, and what the shop returned to suppliers. */
export const returnsReport = defineRoutes((on) => {
  on.get('/returns/report', { who: shopStaff }, (tx, asker, query) =>
    readReport(tx, asker, readPeriod(asker, query)),
  )
  on.get('/shop-audit/returns', { who: shopStaff }, async (tx, asker, query) =>
    readReport(tx, asker, await readAuditPeriod(tx, asker, query)),
  )
})

async function readReport(tx: Transaction, asker: Asker, period: Period): Promise<ReturnsReport> {
  const returns = await listReturnRecords(tx, asker.shop, dayInPeriodSql(period, 'back.day'))
  const { phones } = await sumBills(tx, 'sale', asker.shop, period)
  return {
    show_cost: canManage(asker),
    sale: summarizeReturns(returns, 'sale', phones),
    purchase: summarizeReturns(returns, 'purchase', 0),
  }
}

function summarizeReturns(returns: Row[], kind: BillKind, phones_sold: number): ReturnsReport[BillKind] {
  const returnsOfKind = returns.filter((row) => row.kind === kind)
  const liveReturns = returnsOfKind.filter((row) => row.status === 'posted')
  const items = liveReturns.flatMap((row) => row.items)
  const phones = items.filter((item) => item.device_id).length
  return {
    totals: {
      count: liveReturns.length,
      phones,
      amount: sumField(liveReturns, 'amount'),
      refund: sumField(liveReturns, 'refund'),
      kept: sumField(liveReturns, 'kept'),
      to_khata: sumField(liveReturns, 'to_khata'),
      profit_undone: sumField(liveReturns, 'profit_undone'),
      net: sumField(liveReturns, 'net'),
      took_another: liveReturns.filter((row) => row.another_bill).length,
      sold_again: items.filter((item) => item.sold_again).length,
      in_warranty: liveReturns.filter((row) => row.in_warranty).length,
      voided: returnsOfKind.length - liveReturns.length,
      phones_sold,
      rate_pct: phones_sold ? Math.round((phones * 1000) / phones_sold) / 10 : null,
    },
    rows: liveReturns,
    by_reason: countBy(liveReturns, (row) => row.reason_code),
    by_user: countBy(liveReturns, (row) => row.by_id).map((user) => ({
      ...user,
      name: liveReturns.find((row) => row.by_id === user.key)!.by,
    })),
  }
}

const sumField = (rows: Row[], field: 'amount' | 'refund' | 'kept' | 'to_khata' | 'profit_undone' | 'net') =>
  sumRupees(rows.map((row) => row[field]))

/** Counts the returns for each key, the most frequent key first. */
const countBy = <Key>(rows: Row[], keyOf: (row: Row) => Key) =>
  [...new Set(rows.map(keyOf))]
    .map((key) => {
      const group = rows.filter((row) => keyOf(row) === key)
      return { key, count: group.length, amount: sumField(group, 'amount') }
    })
    .sort((a, b) => b.count - a.count)
