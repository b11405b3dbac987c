import { barcodes } from './barcodes.ts'
import { dashboard } from './dashboard.ts'
import { unitMoney } from './units/money.ts'

export const reportRoutes = [
  // One line a story.
  unitMoney,
  barcodes,
  dashboard,
].flat()
import { priceHint } from './price-hint.ts'

export const reportRoutes = [barcodes, dashboard, priceHint].flat()
