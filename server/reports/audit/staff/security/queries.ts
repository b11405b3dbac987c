import type { SecurityKind } from '../../../../../contract/reports/audit-staff.ts'
import type { Sql } from '../../../../core/database/database.ts'
import type { Period } from '../../../figures/periods.ts'
import { documentQueries } from './documents.ts'
import { goodsQueries } from './goods.ts'
import { moneyQueries } from './money.ts'
import { peopleQueries } from './people.ts'
import { priceQueries } from './prices.ts'

/**
 * The queries of the security list, one for each kind of record. A record is listed under the day on which it was entered, even
 * if it is dated on another day.
 */
export const securityQueries = (shop: string, period: Period): Record<SecurityKind, Sql> => ({
  ...priceQueries(shop, period),
  ...documentQueries(shop, period),
  ...goodsQueries(shop, period),
  ...moneyQueries(shop, period),
  ...peopleQueries(shop, period),
})
