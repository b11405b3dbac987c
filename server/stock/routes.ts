import { unitEdits } from './changes/edits.ts'
import { unitEvents } from './changes/events.ts'
import { imeiCorrections } from './changes/imei.ts'
import { writeOffs } from './changes/write-offs.ts'
import { checks } from './checks.ts'
import { devices } from './devices.ts'
import { openingStock } from './opening-stock.ts'

export const stockRoutes = [
  // One line a story.
  devices,
  unitEdits,
  unitEvents,
  imeiCorrections,
  writeOffs,
  checks,
  openingStock,
].flat()
