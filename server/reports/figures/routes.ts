import { defineRoutes, shopStaff } from '../../core/http/requests.ts'
import { checkTheBooks } from './checks.ts'
import { readAuditPeriod } from './periods.ts'

/** What the shop audit's frame asks whichever section is open. */
export const auditFrame = defineRoutes((on) => {
  on.get('/shop-audit/period', { who: shopStaff }, async (tx, asker, query) => {
    const { date_from, date_to, days, as_of } = await readAuditPeriod(tx, asker, query)
    return { date_from, date_to, days, as_of }
  })
  on.get('/shop-audit/reconcile', { who: shopStaff }, async (tx, asker, query) =>
    checkTheBooks(tx, asker.shop, await readAuditPeriod(tx, asker, query)),
  )
})
