import { allItemsPath } from '../../accessories/record.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { usePartiesQuery } from '../../foundation/connection/reads.ts'
import { useTradeLines } from '../../foundation/connection/session.ts'

/** The shop's rules for a sale. Its customers and items are read along, to be there when the connection goes. */
export function useCounterReads() {
  const { accessories } = useTradeLines()
  const shop = useShopQuery('/api/v1/shops/current').data
  const options = useShopQuery(accessories ? '/api/v1/accessories/options' : null).data
  usePartiesQuery({ q: '', kind: 'customer' })
  useShopQuery(accessories ? allItemsPath : null)
  return { shop, sellsPastZero: accessories && Boolean(options?.allow_negative_stock) }
}
