import type { Party } from '../../../contract/parties.ts'
import type { SavedSale } from '../../../contract/trade/sales.ts'
import type { SeededRandom } from '../seeded-random.ts'
import type { Staff } from '../staff.ts'
import type { Wares } from './wares.ts'

/** Who and what takes part in the demo shop's trade. */
export interface Counter extends Staff {
  luck: SeededRandom
  wares: Wares
  dealer: Party
  /** The shop next door, which takes phones on amanat. */
  neighbour: Party
  regulars: Party[]
  /** Phones that were sold and paid in full, the latest last. */
  sales: SavedSale[]
}
