import { unitEdits } from './changes/edits.ts'
import { imeiCorrections } from './changes/imei.ts'
import { writeOffs } from './changes/write-offs.ts'
import { checks } from './checks.ts'
import { devices } from './devices.ts'
import { fromItem } from './from-item.ts'
import { idChecks } from './id-check/checks.ts'
import { declarations } from './id-check/declaration.ts'
import { loans } from './loans.ts'
import { openingStock } from './opening-stock.ts'
import { pendingBoxItems } from './pending-box-items.ts'
import { unitReservations } from './reservations.ts'
import { stockExports } from './shelf/exports.ts'
import { reclassifying } from './shelf/reclassify.ts'
import { stickers } from './shelf/stickers.ts'
import { tallyAccess } from './shelf/tally-access.ts'
import { transfers } from './transfers/transfers.ts'

export const stockRoutes = [
  devices,
  unitEdits,
  imeiCorrections,
  writeOffs,
  reclassifying,
  stickers,
  stockExports,
  tallyAccess,
  checks,
  openingStock,
  unitReservations,
  pendingBoxItems,
  fromItem,
  idChecks,
  declarations,
  loans,
  transfers,
].flat()
