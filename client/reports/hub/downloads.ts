import type { DocumentRequest } from '../../foundation/documents/files.ts'
import { type DateRange, rangeQuery } from '../../foundation/periods.tsx'

export interface Download extends DocumentRequest {
  /** The file is about the chosen period. All other files show the present state. */
  isForPeriod?: true
}

/** The files that can be downloaded from the list of reports, the report tabs and the audit. */
export const downloads = {
  day: { name: 'hisaab', path: '/api/v1/exports/day', isForPeriod: true },
  khata: { name: 'udhaar-khata', path: '/api/v1/exports/khata' },
  sales: { name: 'sales', path: '/api/v1/exports/sales', isForPeriod: true },
  purchases: { name: 'purchases', path: '/api/v1/exports/purchases', isForPeriod: true },
  expenses: { name: 'expenses', path: '/api/v1/exports/expenses', isForPeriod: true },
  profit: { name: 'profit-loss', path: '/api/v1/exports/profit-loss', isForPeriod: true },
  top: { name: 'best-sellers', path: '/api/v1/exports/top-sellers', isForPeriod: true },
  estimate: { name: 'estimate', path: '/api/v1/exports/forecast' },
  stock: { name: 'stock', path: '/api/v1/exports/stock' },
  worth: { name: 'stock-worth', path: '/api/v1/exports/stock-summary' },
  itemSheet: { name: 'stock-item-wise', path: '/api/v1/exports/stock-cost' },
  oldStock: { name: 'old-stock', path: '/api/v1/exports/stock-ageing' },
  people: { name: 'people', path: '/api/v1/exports/parties' },
} satisfies Record<string, Download>

/** Returns the props for `ExportButtons`. */
export const exportButtonProps = ({ path, name, isForPeriod }: Download, range?: DateRange) => ({
  path: isForPeriod && range ? (`${path}?${rangeQuery(range)}` as typeof path) : path,
  name,
})
