/* What a bill can be, for screens and server alike. No schemas here: screens load this file. */

export const saleStatuses = ['open', 'partially_paid', 'paid', 'returned', 'void'] as const
export type SaleStatus = (typeof saleStatuses)[number]

/** From a dealer, a customer, another shop; `trade_in` is the old phone of an exchange. */
export const purchaseKinds = ['supplier', 'walk_in', 'shop', 'trade_in'] as const
export type PurchaseKind = (typeof purchaseKinds)[number]

/** Whose khata comes and goes. Who only sold his phone has taken the money along, and may be gone. */
export const dealerKinds: readonly PurchaseKind[] = ['supplier', 'shop']

export const warrantyDays = [0, 7, 30, 90, 180, 365] as const
export const installmentMonths = [3, 6, 9, 12, 18, 24] as const

/** `today` holds the late ones too: all who are to be asked today. */
export const installmentViews = ['today', 'overdue', 'active', 'closed'] as const

/** The goods that the tax authority is told apart: phones, other devices, everything else. */
export const fbrKinds = ['phone', 'device', 'item'] as const
export type FbrKind = (typeof fbrKinds)[number]

/** Why goods come back from a customer, and why they go back to their seller, as the screens offer it. */
export const returnReasons = {
  sale: ['changed_mind', 'fault', 'not_as_told', 'price', 'another_phone', 'other'],
  purchase: ['fault', 'not_as_told', 'not_selling', 'other'],
} as const

/** So many are answered to a search for sold goods. */
export const maxSoldResults = 100
