/*
 * Describes the stock on the shelf by days since it came in and by category. The ageing route and
 * its export share listAgeBuckets, and the export adds a list of single units. ageSql defines the
 * age for the buckets, the unit list and the count of slow units, so a change there affects all
 * three. Amounts are summed in paisa, and the rupee conversion comes last.
 */
import type { Day } from '../../../contract/days.ts'
import { type Paisa, sumOf, toRupees } from '../../../contract/money.ts'
import type { AgeBucket, StockByType } from '../../../contract/reports/tabs.ts'
import { deviceCategories } from '../../../contract/stock/values.ts'
import { listViaJson, sql, type Transaction } from '../../core/database/database.ts'
import { type Block, column, table } from '../../core/documents/content.ts'
import { createPaper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { type Asker, defineRoutes, ownerOrManager, shopStaff } from '../../core/http/requests.ts'
import {
  cameInOnSql,
  isLockedSql,
  isLockUncheckedSql,
  isOnShelfSql,
  joinedUnitLabelSql,
  withNames,
} from '../../stock/unit-sql.ts'
import { inRupees } from '../figures/rupees.ts'

/** The stock on the shelf now, by age and by category. */
export const stockTabs = defineRoutes((on) => {
  on.get('/reports/stock-ageing', { who: shopStaff }, async (tx, asker) =>
    (await listAgeBuckets(tx, asker)).map(inRupees),
  )
  on.get('/exports/stock-ageing', { who: ownerOrManager }, async (tx, asker, query) =>
    exportReport(await createPaper(tx, asker, query), {
      title: { en: 'Old stock', ur: 'پرانا اسٹاک' },
      period: { as_of: asker.day },
      content: await stockAgeBlocks(tx, asker),
    }),
  )
  on.get('/reports/stock-by-type', { who: shopStaff }, readStockByType)
})

/**
 * Subtracting dates gives whole days, so a unit that came in today has age 0.
 */
const ageSql = (today: Day) => sql`(${today}::date - ${cameInOnSql})`
/**
 * Has to agree with the last bucket, which starts at 61 days.
 */
export const isOlderThan60DaysSql = (today: Day) => sql`${ageSql(today)} > 60`

/**
 * The position of a name is the bucket number that the SQL returns, so the order must follow the
 * limits in listAgeBuckets.
 */
const ageBuckets = ['0-15', '16-30', '31-60', '60+'] satisfies AgeBucket['bucket'][]

async function listAgeBuckets(tx: Transaction, { shop, day }: Asker) {
  // width_bucket counts how many limits the age has reached: 15 days gives 0, 16 gives 1, 60 gives
  // 2 and 61 gives 3.
  const sums = await tx.list<{ index: number; count: number; paisa: Paisa }>(sql`
    select width_bucket(${ageSql(day)}, array[16, 31, 61]) as index, count(*) as count, sum(cost_paisa)::bigint as paisa
    from device where shop_id = ${shop} and ${isOnShelfSql} group by 1`)
  // Goes through the names rather than the rows, because a bucket without units has no row. It
  // then appears with zeros.
  return ageBuckets.map((bucket, index) => {
    const sum = sums.find((row) => row.index === index)
    return { bucket, count: sum?.count ?? 0, value_paisa: sum?.paisa ?? 0 }
  })
}

interface AgedUnit {
  label: string
  imei1: string
  days: number
  cost_paisa: Paisa
  asking_paisa: Paisa | null
}

async function stockAgeBlocks(tx: Transaction, asker: Asker): Promise<Block[]> {
  // Sorting by days in descending order is what the table title promises. Label and imei1 settle
  // the order of units with the same age.
  const units = await listViaJson<AgedUnit>(
    tx,
    sql`
    select ${joinedUnitLabelSql} as label, imei1, ${ageSql(asker.day)} as days, cost_paisa, asking_paisa
    from device ${withNames} where device.shop_id = ${asker.shop} and ${isOnShelfSql} order by days desc, label, imei1`,
  )
  return [
    table(
      await listAgeBuckets(tx, asker),
      [
        column('code', 'Days in stock', 'اسٹاک میں دن', (row) => row.bucket),
        column('count', 'Devices', 'ڈیوائس', (row) => row.count, { total: 'sum' }),
        column('money', 'Cost', 'قیمتِ خرید', (row) => row.value_paisa, { total: 'sum', secret: true }),
      ],
      { title: { en: 'By age', ur: 'عمر کے حساب سے' } },
    ),
    table(
      units,
      [
        column('text', 'Model', 'ماڈل', (unit) => unit.label),
        column('code', 'IMEI / serial', 'IMEI / سیریل', (unit) => unit.imei1),
        column('count', 'Days', 'دن', (unit) => unit.days),
        column('money', 'Cost', 'قیمتِ خرید', (unit) => unit.cost_paisa, { total: 'sum', secret: true }),
        column('money', 'Asking', 'مانگی قیمت', (unit) => unit.asking_paisa, { total: 'sum' }),
      ],
      { title: { en: 'The oldest first', ur: 'سب سے پرانے پہلے' } },
    ),
  ]
}

/**
 * Replaces the rupee fields of the response with paisa fields, so that readStockByType can add up
 * the totals before converting.
 */
type TypeSums = Omit<StockByType['types'][number], 'cost' | 'retail'> & {
  cost_paisa: Paisa
  retail_paisa: Paisa
}

async function readStockByType(tx: Transaction, { shop, day }: Asker): Promise<StockByType> {
  // The counts overlap: a used unit that is also older than 60 days is in both. Categories without
  // units have no row. The order follows deviceCategories, and a category missing from that list
  // sorts last, because array_position returns null for it. Retail is 0 if no unit has an asking
  // price.
  const types = await tx.list<TypeSums>(sql`
    select category, count(*) as count, sum(cost_paisa)::bigint as cost_paisa, coalesce(sum(asking_paisa), 0)::bigint as retail_paisa,
      count(*) filter (where condition <> 'box_pack') as used,
      count(*) filter (where pta_status in ('non_pta', 'jv')) as non_pta,
      count(*) filter (where ${isLockUncheckedSql}) as lock_unchecked,
      count(*) filter (where ${isLockedSql}) as lock_failed,
      count(*) filter (where ${isOlderThan60DaysSql(day)}) as slow_60d
    from device where shop_id = ${shop} and ${isOnShelfSql}
    group by category order by array_position(${deviceCategories}::text[], category)`)
  // The totals are added from the paisa rows, not from the converted types.
  return {
    types: types.map(inRupees),
    total: {
      count: sumOf(types, (type) => type.count),
      cost: toRupees(sumOf(types, (type) => type.cost_paisa)),
      retail: toRupees(sumOf(types, (type) => type.retail_paisa)),
    },
  }
}
