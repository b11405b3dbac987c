import { defineRoutes, shopStaff } from '../../core/http/requests.ts'
import { checkTheBooks } from './checks.ts'
import { readAuditPeriod } from './periods.ts'

/** The parts of the shop audit that are shown in every section: the period, and the checks of the books. */
export const auditFrame = defineRoutes((on) => {
  on.get('/shop-audit/period', { who: shopStaff }, async (tx, asker, query) => {
    const { date_from, date_to, days, as_of } = await readAuditPeriod(tx, asker, query)
    return { date_from, date_to, days, as_of }
  })
  on.get('/shop-audit/reconcile', { who: shopStaff }, async (tx, asker, query) =>
    checkTheBooks(tx, asker.shop, await readAuditPeriod(tx, asker, query)),
  )
})
