import type { SaleRules } from '../../contract/settings/settings.ts'
import { useShopQuery } from '../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../foundation/connection/session.ts'

/** The shop's price rules, as far as they bind this user. An owner or manager may sell at any price. */
export function useSaleRules(): SaleRules {
  const shop = useShopQuery('/api/v1/shops/current').data
  return useIsOwnerOrManager() || !shop ? noRules : shop.sale_rules
}

const noRules: SaleRules = { below_asking: 'allow', asking_change: 'allow' }

/** What the field of a price says where a rule does not let this user sell at it, and whom he can ask. */
export const approvalNotes = {
  allow: undefined,
  manager: 'confirm.priceNotAllowed',
  pin: 'confirm.pinNeeded',
} as const
