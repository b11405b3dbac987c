import type { Paisa } from '../../../contract/money.ts'
import type { TopSeller } from '../../../contract/reports/tabs.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { type Block, column, table } from '../../core/documents/content.ts'
import { takePaper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { ownerOrManager, shopStaff, subject } from '../../core/http/requests.ts'
import { isKept } from '../../trade/bill-sql.ts'
import { allowedPeriod } from '../day/day.ts'
import { lineProfitPaisa } from '../figures/by-bill.ts'
import { type Period, readPeriod, within } from '../figures/periods.ts'
import { inRupees } from '../figures/rupees.ts'

export const topSellers = subject((on) => {
  on.get('/reports/top-sellers', { who: shopStaff }, async (tx, asker, query) =>
    (await listTopSellers(tx, asker.shop, allowedPeriod(asker, query))).map(inRupees),
  )
  on.get('/exports/top-sellers', { who: ownerOrManager }, async (tx, asker, query) => {
    const period = readPeriod(asker, query)
    return exportReport(await takePaper(tx, asker, query), {
      file: 'best-sellers',
      title: { en: 'Best sellers', ur: 'سب سے زیادہ بکنے والے' },
      period,
      content: await topSellerBlocks(tx, asker.shop, period),
    })
  })
})

type Seller = Pick<TopSeller, 'kind' | 'name' | 'qty'> & { amount_paisa: Paisa; profit_paisa: Paisa }

/** "Samsung Galaxy A15", of a row that has a `model_id`. */
export const modelName = sql`(
  select brand.name || ' ' || model.name from model join brand on brand.id = model.brand_id where model.id = model_id
)`

/** Of a bill's row named `line`: a device counts for its model, all other goods for their name. */
export const modelOrLabel = sql`
  case when line.device_id is not null then (select model_id from device where shop_id = line.shop_id and id = line.device_id) end as model_id,
  case when line.device_id is null then line.label end as label`

/** The most pieces first. `modelsFirst`: where few are shown, covers and cables would leave no phone among them. */
export const listTopSellers = (
  tx: Transaction,
  shop: string,
  period: Period,
  { most = 50, modelsFirst = false } = {},
) =>
  tx.list<Seller>(sql`
    select case when model_id is null then 'item' else 'device' end as kind, coalesce(label, ${modelName}) as name,
      qty, amount_paisa, profit_paisa
    from (
      select ${modelOrLabel}, sum(qty) as qty, sum(net_total_paisa)::bigint as amount_paisa, sum(${lineProfitPaisa})::bigint as profit_paisa
      from sale_line line where shop_id = ${shop} and ${within(period)} and ${isKept} group by 1, 2
    ) sold
    order by ${modelsFirst}::boolean and model_id is null, qty desc, amount_paisa desc, name limit ${most}`)

const kinds = { device: { en: 'Device', ur: 'ڈیوائس' }, item: { en: 'Other goods', ur: 'دیگر سامان' } }

export async function topSellerBlocks(tx: Transaction, shop: string, period: Period): Promise<Block[]> {
  const sellers = (await listTopSellers(tx, shop, period)).map((row, index) => ({ ...row, place: index + 1 }))
  return [
    table(
      sellers,
      [
        column('count', 'Place', 'نمبر', (row) => row.place),
        column('text', 'Name', 'نام', (row) => row.name),
        column('text', 'Kind', 'قسم', (row) => kinds[row.kind]),
        column('count', 'Sold', 'بکے', (row) => row.qty, { total: 'sum' }),
        column('money', 'Amount', 'رقم', (row) => row.amount_paisa, { total: 'sum' }),
        column('money', 'Profit', 'منافع', (row) => row.profit_paisa, { total: 'sum', secret: true }),
      ],
      { totals: [{ name: { en: 'These together', ur: 'ان کا کل' }, rows: sellers }] },
    ),
  ]
}
