import { auditOverview } from './audit/overview.ts'
import { barcodes } from './barcodes.ts'
import { dashboard } from './dashboard.ts'
import { dayReport } from './day/day.ts'
import { auditFrame } from './figures/routes.ts'
import { invoices } from './invoices.ts'
import { itemReports } from './items.ts'
import { priceHint } from './price-hint.ts'
import { returnsReport } from './returns.ts'
import { stockCount } from './stock/count.ts'
import { stockTally } from './stock/tally.ts'
import { stockWorth } from './stock/worth.ts'
import { unitHistory } from './units/history.ts'
import { unitMoney } from './units/money.ts'
import { unitSheet } from './units/sheet.ts'

export const reportRoutes = [
  // One line a story.
  unitMoney,
  unitSheet,
  unitHistory,
  barcodes,
  stockCount,
  stockTally,
  stockWorth,
  dashboard,
  auditFrame,
  invoices,
  auditOverview,
  dayReport,
  priceHint,
  returnsReport,
  itemReports,
].flat()
