import type { Party } from '../../../contract/parties.ts'
import type { SavedSale } from '../../../contract/trade/sales.ts'
import type { SeededRandom } from '../seeded-random.ts'
import type { Staff } from '../staff.ts'
import type { DemoGoods } from './goods.ts'

/** The people and goods that take part in the demo shop's trade. */
export interface TradeContext extends Staff {
  random: SeededRandom
  goods: DemoGoods
  dealer: Party
  /** Another shop, which takes phones on amanat. */
  neighbour: Party
  regulars: Party[]
  /** Sales with a phone that were paid in full, the newest last. */
  sales: SavedSale[]
}
