import type { AuditSectionName } from '../../../contract/reports/audit-report.ts'
import type { AuditSection } from './section.ts'

/** What writes each section of the audit's report. */
export const auditSections: Partial<Record<AuditSectionName, AuditSection>> = {
  // Money and trade.
  // People and goods.
  // Bills and staff.
}
