import { purchaseCorrections } from './purchases/corrections.ts'
import { purchasesExport } from './purchases/export.ts'
import { purchases } from './purchases/purchases.ts'
import { amanatSales } from './sales/amanat.ts'
import { heldSales } from './sales/held.ts'
import { sales } from './sales/sales.ts'

export const tradeRoutes = [
  // One line a story.
  purchases,
  purchaseCorrections,
  purchasesExport,
  sales,
  heldSales,
  amanatSales,
].flat()
