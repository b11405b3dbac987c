import { adjustments } from './adjustments.ts'
import { edits } from './edits.ts'
import { history } from './history.ts'
import { items } from './items.ts'
import { library } from './library/library.ts'
import { itemReservations } from './reservations.ts'
import { variants } from './variants.ts'

export const accessoryRoutes = [
  items,
  variants,
  library,
  edits,
  adjustments,
  history,
  itemReservations,
].flat()
