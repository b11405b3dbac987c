import { allItemsPath } from '../../accessories/record.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { usePartiesQuery } from '../../foundation/connection/reads.ts'
import { useTradeLines } from '../../foundation/connection/session.ts'

/** Loads the shop's rules for sales. Also loads customers and items, so that they are cached if the connection is lost later. */
export function useShopSettingsForSale() {
  const { accessories: sellsItems } = useTradeLines()
  const shop = useShopQuery('/api/v1/shops/current').data
  const options = useShopQuery(sellsItems ? '/api/v1/accessories/options' : null).data
  usePartiesQuery({ q: '', kind: 'customer' })
  useShopQuery(sellsItems ? allItemsPath : null)
  return { shop, allowsNegativeStock: sellsItems && Boolean(options?.allow_negative_stock) }
}
