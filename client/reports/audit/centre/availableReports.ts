/*
 * Declares as plain data what the audit report centre can offer and to whom: the sections of the
 * combined report, and the single downloads. `roles` limits an entry to certain users and `needs:
 * 'devices'` adds a further condition; an entry with neither has no limit here. The `Record` type
 * makes the compiler demand an entry for each section name, but it can't check their order.
 */
import type { AuditSectionName } from '../../../../contract/reports/audit-report.ts'
import { managerRoles } from '../../../../contract/users/roles.ts'
import type { Role } from '../../../../contract/users/users.ts'
import type { Visibility } from '../../../foundation/visibility.ts'
import { downloads } from '../../hub/downloads.ts'

/** The sections of the full report, in this order, with the users who may see each. */
export const auditReportSections: Record<AuditSectionName, Visibility> = {
  summary: {},
  insights: {},
  sales: {},
  purchases: { roles: managerRoles },
  pnl: {},
  cash: {},
  expenses: {},
  tax: {},
  customers: {},
  suppliers: { roles: managerRoles },
  udhaar: {},
  lending: {},
  repairs: {},
  inventory: { needs: 'devices' },
  ageing: { needs: 'devices' },
  products: {},
  invoices: {},
  verification: { needs: 'devices' },
  checks: {},
  staff: {},
  security: { roles: ['owner'] },
}

/**
 * Built from `managerRoles`, so a role added there gains these exports too.
 */
const rolesExceptSalesman: Role[] = [...managerRoles, 'technician']

/**
 * The `downloads` entry is spread last, so a field there would win over one of the same name here.
 * A technician matches six entries: sales, purchases, expenses, khata, stock and stockSummary.
 */
export const individualExports = [
  { key: 'sales', roles: rolesExceptSalesman, ...downloads.sales },
  { key: 'purchases', roles: rolesExceptSalesman, ...downloads.purchases },
  { key: 'profit', roles: managerRoles, ...downloads.profit },
  // Salesmen and technicians would only get today's report, whatever period they choose.
  { key: 'day', roles: managerRoles, ...downloads.day },
  { key: 'expenses', roles: rolesExceptSalesman, ...downloads.expenses },
  { key: 'top', roles: managerRoles, ...downloads.top },
  { key: 'khata', roles: rolesExceptSalesman, ...downloads.khata },
  { key: 'parties', roles: managerRoles, ...downloads.people },
  { key: 'stock', roles: rolesExceptSalesman, needs: 'devices', ...downloads.stock },
  { key: 'stockSummary', roles: rolesExceptSalesman, needs: 'devices', ...downloads.worth },
  { key: 'ageing', roles: managerRoles, needs: 'devices', ...downloads.oldStock },
  { key: 'forecast', roles: managerRoles, needs: 'devices', ...downloads.estimate },
] as const
