/* The fixed values of report queries. Don't import schemas here, so that screens don't have to load the schema library. */

export const auditPresets = [
  'today',
  'yesterday',
  'this_week',
  'last_week',
  'this_month',
  'last_month',
  'this_year',
  'all_time',
  'custom',
] as const
export type AuditPreset = (typeof auditPresets)[number]

/** How the list of open balances can be grouped. */
export const balanceViews = ['imei', 'customer', 'dealer', 'technician'] as const
export type BalanceView = (typeof balanceViews)[number]

/** The kinds of documents in "All bills". Returns from customers and to suppliers are one kind. */
export const invoiceGroups = ['sale', 'purchase', 'return', 'repair'] as const
