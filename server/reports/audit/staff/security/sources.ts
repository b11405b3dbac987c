import type { SecurityKind } from '../../../../../contract/reports/audit-staff.ts'
import type { Sql } from '../../../../core/database/database.ts'
import type { Period } from '../../../figures/periods.ts'
import { goodsSources } from './goods.ts'
import { moneySources } from './money.ts'
import { paperSources } from './papers.ts'
import { peopleSources } from './people.ts'
import { priceSources } from './prices.ts'

/**
 * Where the security list finds its records: for each kind a query of the `columns`. Nothing is written for it: it reads what bills,
 * units, the ledger and the activity log keep anyway. Each counts when it was entered or done, however old its record or the date on it.
 */
export const securitySources = (shop: string, period: Period): Record<SecurityKind, Sql> => ({
  ...priceSources(shop, period),
  ...paperSources(shop, period),
  ...goodsSources(shop, period),
  ...moneySources(shop, period),
  ...peopleSources(shop, period),
})
