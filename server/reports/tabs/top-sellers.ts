import type { Paisa } from '../../../contract/money.ts'
import type { TopSeller } from '../../../contract/reports/tabs.ts'
import { listViaJson, rawSql, sql, type Transaction } from '../../core/database/database.ts'
import { type Block, column, table } from '../../core/documents/content.ts'
import { createPaper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { defineRoutes, ownerOrManager, shopStaff } from '../../core/http/requests.ts'
import type { BillKind } from '../../trade/bill-kinds.ts'
import { isUnreturnedLineSql } from '../../trade/bill-sql.ts'
import { allowedPeriod } from '../day/day.ts'
import { lineProfitPaisaSql } from '../figures/by-bill.ts'
import { dayInPeriodSql, type Period, readInChunks, readPeriod } from '../figures/periods.ts'
import { inRupees } from '../figures/rupees.ts'

export const topSellers = defineRoutes((on) => {
  on.get('/reports/top-sellers', { who: shopStaff }, async (tx, asker, query) =>
    (await listTopGoods(tx, 'sale', asker.shop, allowedPeriod(asker, query))).map(inRupees),
  )
  on.get('/exports/top-sellers', { who: ownerOrManager }, async (tx, asker, query) => {
    const period = readPeriod(asker, query)
    return exportReport(await createPaper(tx, asker, query), {
      title: { en: 'Best sellers', ur: 'زیادہ بکنے والے' },
      period,
      content: await topSellerBlocks(tx, asker.shop, period),
    })
  })
})

interface Goods extends Pick<TopSeller, 'kind' | 'name' | 'qty'> {
  amount_paisa: Paisa
  profit_paisa: Paisa
}

/** SQL for the name of a model, such as "Samsung Galaxy A15". The row needs a `model_id`. */
export const modelNameSql = sql`(
  select brand.name || ' ' || model.name from model join brand on brand.id = model.brand_id where model.id = model_id
)`

/** The columns by which bill lines named `line` are grouped: units by their model, other goods by their name. */
export const modelOrLabelSql = sql`
  case when line.device_id is not null then (select model_id from device where shop_id = line.shop_id and id = line.device_id) end as model_id,
  case when line.device_id is null then line.label end as label`

const sumColumns = {
  sale: sql`sum(qty) as qty, sum(net_total_paisa) as amount_paisa, sum(${lineProfitPaisaSql}) as profit_paisa`,
  purchase: sql`sum(pieces) as qty, sum(landed_cost_paisa) as amount_paisa, 0 as profit_paisa`,
}

/**
 * Lists the goods of which the most pieces were sold or bought. `modelsOnly` leaves out covers and cables, unless nothing else was
 * sold or bought.
 */
export async function listTopGoods(
  tx: Transaction,
  billKind: BillKind,
  shop: string,
  period: Period,
  { maxRows = 50, modelsOnly = false } = {},
): Promise<Goods[]> {
  const chunkGoods = await readInChunks(period, (chunk) =>
    listViaJson<Goods & { key: string }>(
      tx,
      sql`
      select coalesce(model_id::text, label) as key, case when model_id is null then 'item' else 'device' end as kind,
        coalesce(label, ${modelNameSql}) as name, qty, amount_paisa, profit_paisa
      from (
        select ${modelOrLabelSql}, ${sumColumns[billKind]}
        from ${rawSql(`${billKind}_line`)} line where shop_id = ${shop} and ${dayInPeriodSql(chunk)} and ${isUnreturnedLineSql} group by 1, 2
      ) moved`,
    ),
  )
  const goodsByKey = new Map<string, Goods>()
  for (const { key, ...chunkRow } of chunkGoods.flat()) {
    const sum = goodsByKey.get(key)
    if (!sum) goodsByKey.set(key, chunkRow)
    else
      for (const figure of ['qty', 'amount_paisa', 'profit_paisa'] as const) sum[figure] += chunkRow[figure]
  }
  const goods = [...goodsByKey.values()]
  const models = goods.filter(({ kind }) => kind === 'device')
  return (modelsOnly && models.length ? models : goods)
    .sort((a, b) => b.qty - a.qty || b.amount_paisa - a.amount_paisa || a.name.localeCompare(b.name))
    .slice(0, maxRows)
}

const kindWords = { device: { en: 'Device', ur: 'ڈیوائس' }, item: { en: 'Other goods', ur: 'دیگر سامان' } }

async function topSellerBlocks(tx: Transaction, shop: string, period: Period): Promise<Block[]> {
  const rankedGoods = (await listTopGoods(tx, 'sale', shop, period)).map((row, index) => ({
    ...row,
    rank: index + 1,
  }))
  return [
    table(
      rankedGoods,
      [
        column('count', 'Place', 'نمبر', (row) => row.rank),
        column('text', 'Name', 'نام', (row) => row.name),
        column('text', 'Kind', 'قسم', (row) => kindWords[row.kind]),
        column('count', 'Sold', 'بکے', (row) => row.qty, { total: 'sum' }),
        column('money', 'Amount', 'رقم', (row) => row.amount_paisa, { total: 'sum' }),
        column('money', 'Profit', 'منافع', (row) => row.profit_paisa, { total: 'sum', secret: true }),
      ],
      { totals: [{ name: { en: 'These together', ur: 'ان کا کل' }, rows: rankedGoods }] },
    ),
  ]
}
