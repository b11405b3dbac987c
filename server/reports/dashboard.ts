import { toRupees } from '../../contract/money.ts'
import type { DashboardFigures } from '../../contract/reports/dashboard.ts'
import { sumMoney } from '../books/cash-accounts.ts'
import { sumKhatas } from '../books/khata.ts'
import type { Transaction } from '../core/database/database.ts'
import { type Asker, shopStaff, subject } from '../core/http/requests.ts'
import { countDueLending } from '../money/lending.ts'

/** The home screen's figures, each from the subject that keeps it. */
export const dashboard = subject((on) => {
  on.get('/reports/dashboard', { who: shopStaff }, readDashboard)
})

async function readDashboard(tx: Transaction, asker: Asker): Promise<DashboardFigures> {
  const money = await sumMoney(tx, asker.shop, asker.day)
  const khatas = await sumKhatas(tx, asker.shop)
  const netToday = (isDrawer: boolean) =>
    money.reduce((net, sums) => (sums.is_drawer === isDrawer ? net + sums.in_paisa - sums.out_paisa : net), 0)
  return {
    cash_in_hand: toRupees(money.reduce((total, sums) => total + sums.balance_paisa, 0)),
    today_cash: toRupees(netToday(true)),
    today_bank: toRupees(netToday(false)),
    receivable: toRupees(khatas.receivable_paisa),
    payable: toRupees(khatas.payable_paisa),
    ...(await countDueLending(tx, asker.shop, asker.day)),
  }
}
