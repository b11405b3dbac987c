import { devices } from './devices.ts'
import { openingStock } from './opening-stock.ts'

export const stockRoutes = [
  // One line a story.
  devices,
  openingStock,
].flat()
