/**
 * The types of journal entries. A deleted bill has a second entry, for example of the type `invoice_void`, which reverses the
 * first.
 */
export const entryTypes = [
  'invoice',
  'purchase',
  'payment',
  'lending',
  'repair',
  'loan',
  'branch_transfer',
  'opening_stock',
  'opening_balance',
  'expense',
  'sale_return',
  'purchase_return',
  'transfer',
  'other',
  'invoice_void',
  'purchase_void',
  'sale_return_void',
  'purchase_return_void',
] as const
export type EntryType = (typeof entryTypes)[number]
/** The type of the document that a journal entry belongs to. */
export type DocumentType = Exclude<EntryType, `${string}_void`>

/**
 * Why money came into an account. `sales_now`: it was paid together with the sale. If a document is reversed, its money moves back
 * with the prefix `reversal_of_` before the reason.
 */
export const moneyInReasons = [
  'sales_now',
  'udhaar_received',
  'repairs',
  'borrowed',
  'transfer_in',
  'refund_from_supplier',
  'opening',
  'other_in',
] as const
/** Why money left an account. `stock_now`: it was paid together with the purchase. */
export const moneyOutReasons = [
  'stock_now',
  'refunds',
  'expenses',
  'paid_to_people',
  'lent',
  'transfer_out',
  'repair_parts',
  'other_out',
] as const
export type MoneyReason = (typeof moneyInReasons | typeof moneyOutReasons)[number]

/** Why a khata changed. */
export type KhataMovement =
  | 'udhaar_given'
  | 'received'
  | 'sale_returns'
  | 'udhaar_taken'
  | 'paid'
  | 'purchase_returns'
  | 'lent'
  | 'borrowed'
  | 'repairs'
  | 'other'

/** The kinds of parties, in the order in which screens offer them. */
export const partyKinds = ['customer', 'supplier', 'shop', 'technician'] as const

/** The kinds of accounts that reports add up as bank money. */
export const bankKinds = ['bank', 'easypaisa', 'jazzcash'] as const
/** Accounts for money that is still on its way: uncleared cheques, and money sent from abroad. Users can't open such accounts. */
export const inTransitKinds = ['cheque', 'remittance'] as const
/** The accounts that a shop can open. */
export const openableAccountKinds = ['cash', ...bankKinds] as const
export const cashAccountKinds = [...openableAccountKinds, ...inTransitKinds] as const

export const remittanceStatuses = ['pending', 'received', 'settled'] as const

/** The kinds of ledger accounts, in the order of the chart of accounts. */
export const accountKinds = ['asset', 'liability', 'equity', 'income', 'expense', 'other'] as const
export type AccountKind = (typeof accountKinds)[number]

/** The maximum number of journal entries that a screen gets for one account. */
export const maxLedgerRows = 5_000
