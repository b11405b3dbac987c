/*
 * The names of actions and record types in the activity log. `client/texts/audit.json` has the text of each action under `a`, and
 * of each record type under `e`.
 */

// biome-ignore format: a list of words
export const activityActions = [
  'approve', 'check_in', 'check_out',
  'correct', 'create', 'delete', 'deliver', 'disable', 'enable', 'export', 'import', 'log_out',
  'mark', 'new_number', 'new_password', 'new_role', 'notification_settings', 'opening_balance', 'override', 'parts',
  'password_set_by_admin', 'pin_wrong', 'plan', 'price_refused', 'print', 'provider_password', 'provider_pin', 'provider_visit',
  'reject', 'report', 'request', 'restore', 'return', 'reverse', 'revoke', 'send', 'sold', 'status',
  'super_admin_access', 'update', 'upsert', 'void',
] as const
export type ActivityAction = (typeof activityActions)[number]

// biome-ignore format: a list of words
export const activityEntities = [
  'accessory', 'all_staff', 'attendance', 'backup', 'branch_transfer', 'brand', 'bulk_import',
  'cash_account', 'colour', 'day_close', 'day_report', 'device', 'exchange', 'expense', 'expense_category',
  'held_sale', 'installment_plan', 'invoice', 'ledger_group', 'loan', 'login_device', 'login_rules',
  'model', 'party', 'payment', 'purchase', 'repair', 'shop', 'sticker', 'stock_tally', 'storage', 'user',
  'verification',
] as const
export type ActivityEntity = (typeof activityEntities)[number]

export interface Activity {
  /** What was done: `create` a `payment`, `void` an `expense`. */
  action: ActivityAction
  entity: ActivityEntity
  /** The number or name by which people know the record. */
  ref?: string | null
  amount_paisa?: number
}
