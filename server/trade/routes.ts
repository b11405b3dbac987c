import { purchases } from './purchases/purchases.ts'
import { sales } from './sales/sales.ts'

export const tradeRoutes = [
  // One line a story.
  purchases,
  sales,
].flat()
