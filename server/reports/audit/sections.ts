/*
 * Connects the name of an audit section with the function that builds it for paper. The export
 * looks its builders up here and calls them with the same four arguments, so a new section needs a
 * name in the contract and an entry here.
 */
import type { AuditSectionName } from '../../../contract/reports/audit-report.ts'
import { invoicesSection } from './bills/paper.ts'
import { cashSection } from './finance/cash.ts'
import { expensesSection } from './finance/expenses.ts'
import { pnlSection } from './finance/pnl.ts'
import { taxSection } from './finance/tax.ts'
import { lendingSection } from './lending/paper.ts'
import { customersSection, suppliersSection } from './people/paper.ts'
import { productsSection } from './products/paper.ts'
import { repairsSection } from './repairs.ts'
import type { AuditSection } from './section.ts'
import { securitySection, staffSection } from './staff/paper.ts'
import { ageingSection, inventorySection, verificationSection } from './stock/paper.ts'
import { checksSection, insightsSection, summarySection } from './summary.ts'
import { purchasesSection, salesSection } from './trade/paper.ts'
import { udhaarSection } from './udhaar/paper.ts'

/**
 * The order of the entries has no effect on the report, which follows the request or the
 * contract's options. The Record type makes a missing name or an unknown one a compile error.
 */
export const auditSections: Record<AuditSectionName, AuditSection> = {
  summary: summarySection,
  insights: insightsSection,
  sales: salesSection,
  purchases: purchasesSection,
  pnl: pnlSection,
  cash: cashSection,
  expenses: expensesSection,
  tax: taxSection,
  repairs: repairsSection,
  checks: checksSection,
  customers: customersSection,
  suppliers: suppliersSection,
  udhaar: udhaarSection,
  inventory: inventorySection,
  ageing: ageingSection,
  verification: verificationSection,
  products: productsSection,
  invoices: invoicesSection,
  lending: lendingSection,
  staff: staffSection,
  security: securitySection,
}
