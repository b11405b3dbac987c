import type { AuditSectionName } from '../../../../contract/reports/audit-report.ts'
import type { Role } from '../../../../contract/users/users.ts'

/* What the report centre offers. Nobody is offered what the server would refuse him. */

// biome-ignore format: a list of words
export const auditReportSections: AuditSectionName[] = [
  'summary', 'insights', 'sales', 'purchases', 'pnl', 'cash', 'expenses', 'tax', 'customers', 'suppliers', 'udhaar',
  'lending', 'repairs', 'inventory', 'ageing', 'products', 'invoices', 'verification', 'checks', 'staff', 'security',
]

export function sectionsFor(role: Role | undefined): AuditSectionName[] {
  const withheld =
    role === 'owner' ? [] : role === 'manager' ? ['security'] : ['security', 'purchases', 'suppliers']
  return auditReportSections.filter((name) => !withheld.includes(name))
}

// biome-ignore format: a table
export const individualExports = [
  { key: 'sales', path: '/api/v1/exports/sales', name: 'sales', followsPeriod: true, managers: false },
  { key: 'purchases', path: '/api/v1/exports/purchases', name: 'purchases', followsPeriod: true, managers: false },
  { key: 'profit', path: '/api/v1/exports/profit-loss', name: 'profit-loss', followsPeriod: true, managers: true },
  // Staff get today's alone, whatever the period says.
  { key: 'day', path: '/api/v1/exports/day', name: 'hisaab', followsPeriod: true, managers: true },
  { key: 'expenses', path: '/api/v1/exports/expenses', name: 'expenses', followsPeriod: true, managers: false },
  { key: 'top', path: '/api/v1/exports/top-sellers', name: 'best-sellers', followsPeriod: true, managers: true },
  { key: 'khata', path: '/api/v1/exports/khata', name: 'udhaar-khata', followsPeriod: false, managers: false },
  { key: 'parties', path: '/api/v1/exports/parties', name: 'people', followsPeriod: false, managers: true },
  { key: 'stock', path: '/api/v1/exports/stock', name: 'stock', followsPeriod: false, managers: false },
  { key: 'stockSummary', path: '/api/v1/exports/stock-summary', name: 'stock-worth', followsPeriod: false, managers: false },
  { key: 'ageing', path: '/api/v1/exports/stock-ageing', name: 'old-stock', followsPeriod: false, managers: true },
  { key: 'forecast', path: '/api/v1/exports/forecast', name: 'estimate', followsPeriod: false, managers: true },
] as const

export const exportsFor = (role: Role | undefined) =>
  individualExports.filter(
    ({ managers }) => role === 'owner' || role === 'manager' || (role === 'technician' && !managers),
  )
