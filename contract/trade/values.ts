/* The fixed values of bills. Don't import schemas here, so that screens don't have to load the schema library. */

export const saleStatuses = ['open', 'partially_paid', 'paid', 'returned', 'void'] as const
export type SaleStatus = (typeof saleStatuses)[number]

/** From whom the shop bought: a dealer, a customer, another shop, or the customer of an exchange (`trade_in`). */
export const purchaseKinds = ['supplier', 'walk_in', 'shop', 'trade_in'] as const
export type PurchaseKind = (typeof purchaseKinds)[number]

/** Sellers from whom the shop buys regularly. All others sold only their own phone. */
export const dealerKinds: readonly PurchaseKind[] = ['supplier', 'shop']

export const warrantyDays = [0, 7, 30, 90, 180, 365] as const
export const installmentMonths = [3, 6, 9, 12, 18, 24] as const

/** The lists of installments. `today`: every customer who must pay today, also if he is overdue. */
export const installmentViews = ['today', 'overdue', 'active', 'closed'] as const

/** The kinds of goods between which the tax authority distinguishes. */
export const fbrKinds = ['phone', 'device', 'item'] as const
export type FbrKind = (typeof fbrKinds)[number]

/** The reasons for a return from a customer and to a seller, as screens offer them. */
export const returnReasons = {
  sale: ['changed_mind', 'fault', 'not_as_told', 'price', 'another_phone', 'other'],
  purchase: ['fault', 'not_as_told', 'not_selling', 'other'],
} as const

/** The maximum number of results when somebody searches for sold goods. */
export const maxSoldResults = 100
