/** What an entry of the shop's ledger is about. A deleted bill's counter entry has a type of its own. */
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
/** The kind of paper behind an entry. */
export type DocumentType = Exclude<EntryType, `${string}_void`>

/**
 * Why money entered or left a money account. A reversing line carries `reversal_of_` and the reason that it undoes. A line on the
 * other side than its reason is a correction: it takes back part of what moved.
 */
export const reasonsIn = [
  'sales_now',
  'udhaar_received',
  'repairs',
  'borrowed',
  'transfer_in',
  'refund_from_supplier',
  'opening',
  'other_in',
] as const
export const reasonsOut = [
  'stock_now',
  'refunds',
  'expenses',
  'paid_to_people',
  'lent',
  'transfer_out',
  'repair_parts',
  'other_out',
] as const
export type MoneyReason = (typeof reasonsIn | typeof reasonsOut)[number]

/** What moved a person's khata. */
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

/** Everyone the shop deals with on khata, in the order in which the screens offer the kinds. */
export const partyKinds = ['customer', 'supplier', 'shop', 'technician'] as const

/** The money accounts that count as banks in every sum. */
export const bankKinds = ['bank', 'easypaisa', 'jazzcash'] as const
/** A cheque, or money from abroad, is in no bank before it has arrived. Only the server opens these. */
export const onItsWayKinds = ['cheque', 'remittance'] as const
/** The money accounts that a shop opens itself. */
export const openedAccountKinds = ['cash', ...bankKinds] as const
/** Where the shop's money is. */
export const cashAccountKinds = [...openedAccountKinds, ...onItsWayKinds] as const

/** How far money from abroad has come. */
export const remittanceStatuses = ['pending', 'received', 'settled'] as const

/** In the order of the chart of accounts. */
export const accountKinds = ['asset', 'liability', 'equity', 'income', 'expense', 'other'] as const
export type AccountKind = (typeof accountKinds)[number]

/** The most entries of one account that a screen is sent. */
export const maxLedgerRows = 5_000
