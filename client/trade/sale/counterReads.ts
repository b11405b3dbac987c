import { useShopQuery } from '../../foundation/connection/queries.ts'
import { usePartiesQuery } from '../../foundation/connection/reads.ts'
import { useTradeLines } from '../../foundation/connection/session.ts'

/** The list that `ItemPicker` opens with. */
const forSale = '?sale_only=true'

/** The shop's rules for a sale. Its customers and items are read along, to be there when the connection goes. */
export function useCounterReads() {
  const { accessories } = useTradeLines()
  const shop = useShopQuery(['shop-full'], '/api/v1/shops/current').data
  const options = useShopQuery(['item-options'], accessories ? '/api/v1/accessories/options' : null).data
  usePartiesQuery({ q: '', kind: 'customer' })
  useShopQuery(['stock-items', forSale], accessories ? `/api/v1/accessories${forSale}` : null)
  return { shop, sellsPastZero: accessories && Boolean(options?.allow_negative_stock) }
}
