import type { SecurityKind } from '../../../../../contract/reports/audit-staff.ts'
import type { Sql } from '../../../../core/database/database.ts'
import type { Period } from '../../../figures/periods.ts'
import { documentSources } from './documents.ts'
import { goodsSources } from './goods.ts'
import { moneySources } from './money.ts'
import { peopleSources } from './people.ts'
import { priceSources } from './prices.ts'

/**
 * The queries of the security list, one for each kind of record. A record is listed under the day on which it was entered, even
 * if it is dated on another day.
 */
export const securityQueries = (shop: string, period: Period): Record<SecurityKind, Sql> => ({
  ...priceSources(shop, period),
  ...documentSources(shop, period),
  ...goodsSources(shop, period),
  ...moneySources(shop, period),
  ...peopleSources(shop, period),
})
