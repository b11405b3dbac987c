import { defineRoutes, shopStaff } from '../../../core/http/requests.ts'
import { forAuditPeriod } from '../section.ts'
import { readAuditCash } from './cash.ts'
import { readAuditExpenses } from './expenses.ts'
import { readRemittances } from './international.ts'
import { readAuditPnl } from './pnl.ts'
import { readAuditTax } from './tax.ts'

export const auditFinance = defineRoutes((on) => {
  on.get('/shop-audit/pnl', { who: shopStaff }, forAuditPeriod(readAuditPnl))
  on.get('/shop-audit/cash', { who: shopStaff }, forAuditPeriod(readAuditCash))
  on.get('/shop-audit/international', { who: shopStaff }, forAuditPeriod(readRemittances))
  on.get('/shop-audit/expenses', { who: shopStaff }, forAuditPeriod(readAuditExpenses))
  on.get('/shop-audit/tax', { who: shopStaff }, forAuditPeriod(readAuditTax))
})
