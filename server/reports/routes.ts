import { barcodes } from './barcodes.ts'
import { dashboard } from './dashboard.ts'
import { itemReports } from './items.ts'
import { priceHint } from './price-hint.ts'
import { unitMoney } from './units/money.ts'

export const reportRoutes = [
  // One line a story.
  unitMoney,
  barcodes,
  dashboard,
  priceHint,
  itemReports,
].flat()
