import { auditBills } from './audit/bills/bills.ts'
import { auditFinance } from './audit/finance/routes.ts'
import { auditLending } from './audit/lending/lending.ts'
import { auditOverview } from './audit/overview.ts'
import { auditRankings } from './audit/people/rankings.ts'
import { auditProducts } from './audit/products/products.ts'
import { auditRepairs } from './audit/repairs.ts'
import { auditReport } from './audit/report.ts'
import { auditSecurity } from './audit/staff/security.ts'
import { auditStaff } from './audit/staff/staff.ts'
import { auditAgeing } from './audit/stock/ageing.ts'
import { auditIdChecks } from './audit/stock/id-checks.ts'
import { auditInventory } from './audit/stock/inventory.ts'
import { auditTrade } from './audit/trade/trade.ts'
import { auditUdhaar } from './audit/udhaar/udhaar.ts'
import { barcodes } from './barcodes.ts'
import { bookBalances } from './books/balances.ts'
import { generalLedger } from './books/general-ledger.ts'
import { dashboard } from './dashboard.ts'
import { dayReport } from './day/day.ts'
import { auditFrame } from './figures/routes.ts'
import { invoices } from './invoices.ts'
import { itemReports } from './items.ts'
import { businessOverview } from './overview/overview.ts'
import { openBalances } from './parties/balances.ts'
import { partyJourney } from './parties/journey.ts'
import { partyLedger } from './parties/ledger.ts'
import { partyPhones } from './parties/phones.ts'
import { priceHint } from './price-hint.ts'
import { returnsReport } from './returns.ts'
import { staffActivity } from './staff-activity.ts'
import { stockCount } from './stock/count.ts'
import { stockTally } from './stock/tally.ts'
import { stockWorth } from './stock/worth.ts'
import { forecast } from './tabs/forecast.ts'
import { peopleList } from './tabs/people.ts'
import { priceChanges } from './tabs/price-changes.ts'
import { profitLoss } from './tabs/profit-loss.ts'
import { stockTabs } from './tabs/stock.ts'
import { topSellers } from './tabs/top-sellers.ts'
import { unitHistory } from './units/history.ts'
import { unitMoney } from './units/money.ts'
import { unitSheet } from './units/sheet.ts'

export const reportRoutes = [
  unitMoney,
  unitSheet,
  unitHistory,
  barcodes,
  bookBalances,
  generalLedger,
  profitLoss,
  topSellers,
  forecast,
  stockTabs,
  priceChanges,
  peopleList,
  businessOverview,
  openBalances,
  partyPhones,
  partyJourney,
  partyLedger,
  stockCount,
  stockTally,
  stockWorth,
  dashboard,
  auditFrame,
  auditRankings,
  auditUdhaar,
  auditInventory,
  auditAgeing,
  auditIdChecks,
  auditProducts,
  auditBills,
  invoices,
  auditFinance,
  auditRepairs,
  auditTrade,
  auditOverview,
  auditReport,
  auditStaff,
  auditSecurity,
  auditLending,
  dayReport,
  staffActivity,
  priceHint,
  returnsReport,
  itemReports,
].flat()
