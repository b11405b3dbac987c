import { AuditSectionName } from '../../../contract/reports/audit-report.ts'
import type { Transaction } from '../../core/database/database.ts'
import { keepShown, type Section } from '../../core/documents/content.ts'
import { takePaper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, type RequestTo, shopStaff, subject } from '../../core/http/requests.ts'
import { readAuditPeriod } from '../figures/periods.ts'
import { auditSections } from './sections.ts'

export const auditReport = subject((on) => {
  on.get('/shop-audit/report', { who: shopStaff }, exportAudit)
})

const mostRows = { summary: 10, detail: 100 }

/** One document of the asked sections, without those that are not for this reader. */
async function exportAudit(tx: Transaction, asker: Asker, query: RequestTo<'GET /shop-audit/report'>) {
  const period = await readAuditPeriod(tx, asker, query)
  const paper = await takePaper(tx, asker, query)
  const written: Section[] = []
  for (const name of new Set(query.sections ?? AuditSectionName.options)) {
    const one = await auditSections[name]?.(tx, asker, period, { paper, most: mostRows[query.mode] })
    if (one) written.push(one)
  }
  if (!keepShown(paper, written).length) throw new Refusal('forbidden')
  return exportReport(paper, {
    file: `shop-audit-${query.sections?.length === 1 ? query.sections[0] : 'report'}`,
    title: { en: 'Shop audit', ur: 'دکان کا آڈٹ' },
    period: { date_from: period.date_from, date_to: period.date_to },
    content: written,
  })
}
