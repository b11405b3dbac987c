import { barcodes } from './barcodes.ts'
import { dashboard } from './dashboard.ts'

export const reportRoutes = [barcodes, dashboard].flat()
