import type { SaleRules } from '../../contract/settings/settings.ts'
import { useShopQuery } from '../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../foundation/connection/session.ts'

/** Returns the shop's price rules for this user. Owners and managers may sell at any price. */
export function useSaleRules(): SaleRules {
  const shop = useShopQuery('/api/v1/shops/current').data
  return useIsOwnerOrManager() || !shop ? unrestrictedRules : shop.sale_rules
}

const unrestrictedRules: SaleRules = { below_asking: 'allow', asking_change: 'allow' }
