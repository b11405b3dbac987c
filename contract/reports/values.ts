/* What reports can be asked for, for screens and server alike. No schemas here: screens load this file. */

/** The days of the shop audit. */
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

/** By what open balances are listed. */
export const balanceViews = ['imei', 'customer', 'dealer', 'technician'] as const
export type BalanceView = (typeof balanceViews)[number]

/** The papers of "All bills". Both ways, a return is one kind. */
export const invoiceGroups = ['sale', 'purchase', 'return', 'repair'] as const
