import type { AuditSectionName } from '../../../../contract/reports/audit-report.ts'
import { managers } from '../../../../contract/users/roles.ts'
import type { Role } from '../../../../contract/users/users.ts'
import type { Offer } from '../../../foundation/offers.ts'

/** The sections of the full report, in its order. */
export const auditReportSections: Record<AuditSectionName, Offer> = {
  summary: {},
  insights: {},
  sales: {},
  purchases: { roles: managers },
  pnl: {},
  cash: {},
  expenses: {},
  tax: {},
  customers: {},
  suppliers: { roles: managers },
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

/** A salesman downloads no single report. */
const notSalesmen: Role[] = [...managers, 'technician']

// biome-ignore format: a table
export const individualExports = [
  { key: 'sales', path: '/api/v1/exports/sales', name: 'sales', followsPeriod: true, roles: notSalesmen },
  { key: 'purchases', path: '/api/v1/exports/purchases', name: 'purchases', followsPeriod: true, roles: notSalesmen },
  { key: 'profit', path: '/api/v1/exports/profit-loss', name: 'profit-loss', followsPeriod: true, roles: managers },
  // Staff get today's alone, whatever the period says.
  { key: 'day', path: '/api/v1/exports/day', name: 'hisaab', followsPeriod: true, roles: managers },
  { key: 'expenses', path: '/api/v1/exports/expenses', name: 'expenses', followsPeriod: true, roles: notSalesmen },
  { key: 'top', path: '/api/v1/exports/top-sellers', name: 'best-sellers', followsPeriod: true, roles: managers },
  { key: 'khata', path: '/api/v1/exports/khata', name: 'udhaar-khata', followsPeriod: false, roles: notSalesmen },
  { key: 'parties', path: '/api/v1/exports/parties', name: 'people', followsPeriod: false, roles: managers },
  { key: 'stock', path: '/api/v1/exports/stock', name: 'stock', followsPeriod: false, roles: notSalesmen, needs: 'devices' },
  { key: 'stockSummary', path: '/api/v1/exports/stock-summary', name: 'stock-worth', followsPeriod: false, roles: notSalesmen, needs: 'devices' },
  { key: 'ageing', path: '/api/v1/exports/stock-ageing', name: 'old-stock', followsPeriod: false, roles: managers, needs: 'devices' },
  { key: 'forecast', path: '/api/v1/exports/forecast', name: 'estimate', followsPeriod: false, roles: managers, needs: 'devices' },
] as const
