import type { AuditSectionName } from '../../../contract/reports/audit-report.ts'
import { invoicesSection } from './bills/paper.ts'
import { customersSection, suppliersSection } from './people/paper.ts'
import { productsSection } from './products/paper.ts'
import type { AuditSection } from './section.ts'
import { ageingSection, inventorySection, verificationSection } from './stock/paper.ts'
import { udhaarSection } from './udhaar/paper.ts'

/** What writes each section of the audit's report. */
export const auditSections: Partial<Record<AuditSectionName, AuditSection>> = {
  // Money and trade.
  // People and goods.
  customers: customersSection,
  suppliers: suppliersSection,
  udhaar: udhaarSection,
  inventory: inventorySection,
  ageing: ageingSection,
  verification: verificationSection,
  products: productsSection,
  invoices: invoicesSection,
  // Bills and staff.
}
