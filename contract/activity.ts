import type { Day } from './days.ts'

/* The words of the activity log. Each has its text in `client/texts/audit.json`, under `a` or `e`: a test holds them to it. */

// biome-ignore format: a list of words
export const activityActions = [
  'approve', 'check_in', 'check_out',
  'correct', 'create', 'delete', 'deliver', 'disable', 'enable', 'export', 'import', 'log_out',
  'mark', 'new_number', 'new_password', 'new_role', 'notification_settings', 'opening_balance', 'override', 'parts',
  'password_set_by_admin', 'pin_wrong', 'plan', 'price_refused', 'provider_password', 'provider_pin', 'provider_visit',
  'reject', 'report', 'request', 'restore', 'return', 'reverse', 'revoke', 'send', 'sold', 'status',
  'super_admin_access', 'update', 'upsert', 'void',
] as const
export type ActivityAction = (typeof activityActions)[number]

// biome-ignore format: a list of words
export const activityEntities = [
  'accessory', 'all_staff', 'attendance', 'backup', 'branch_transfer', 'brand', 'bulk_import',
  'cash_account', 'colour', 'day_close', 'day_report', 'device', 'exchange', 'expense', 'expense_category',
  'held_sale', 'installment_plan', 'invoice', 'ledger_group', 'loan', 'login_device', 'login_rules',
  'model', 'party', 'payment', 'purchase', 'repair', 'shop', 'stock_tally', 'storage', 'user',
  'verification',
] as const
type ActivityEntity = (typeof activityEntities)[number]

/** An entry of the log, as a rule leaves it. */
export type Activity = ActivityAbout & {
  /** What was done to what, as the staff activity log names it: `create` a `payment`, `void` an `expense`. */
  action: ActivityAction
  /** The record's number or name, by which people know it. */
  ref?: string | null
  amount_paisa?: number
  /** What the amount was before it was corrected. The owner's security list sets the two side by side. */
  before_paisa?: number
  /** The same where no amount changed but a name: what it was called, or whose it was, and what it is now. */
  renamed?: { from: string; to: string } | undefined
  /** The day on which a new record counts, where its form named one. */
  day?: Day
  /** Beside who did it: whose price an owner approved, or whose entry somebody has sent. */
  of_user?: string | undefined
}

type Paper = 'expense' | 'invoice' | 'purchase' | 'repair'

/** An entry about a paper names it, so that the owner's security list leads there. */
export type ActivityAbout =
  { entity: Paper; paper: string } | { entity: Exclude<ActivityEntity, Paper>; paper?: undefined }
