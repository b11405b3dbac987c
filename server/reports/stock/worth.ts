/*
 * Values the units on a shop's shelf, as a plain result and as two exported documents. The summary
 * and its export share listModels, which sums costs for a manager and asking prices for other
 * staff. readWorth nests the sorted rows under their brands, while exportWorth prints them as one
 * grouped table. The item-wise sheet has its own query per model and storage size, and picks
 * columns by paper.showsSecrets. Amounts are added in paisa before they are converted or
 * formatted.
 */
import { type Paisa, sumOf, toRupees } from '../../../contract/money.ts'
import type { StockWorth } from '../../../contract/stock/shelf.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { column, figure, figures, table } from '../../core/documents/content.ts'
import { createPaper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { type Asker, canManage, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { isOnShelfSql, withNames } from '../../stock/unit-sql.ts'

export const stockWorth = defineRoutes((on) => {
  on.get('/reports/stock-summary', { who: shopStaff }, readWorth)
  on.get('/exports/stock-summary', { who: shopStaff }, exportWorth)
  // Staff who may not see costs can open this sheet too, so exportModelVariants marks its cost
  // columns as secret.
  on.get('/exports/stock-cost', { who: shopStaff }, exportModelVariants)
})

interface ModelWorth {
  brand_id: string
  brand: string
  model_id: string
  name: string
  count: number
  /**
   * Sum of costs or of asking prices, depending on who asks. It is 0 if no unit of the model has
   * an asking price, though those units are still in count.
   */
  paisa: Paisa
}

/** Lists brands by value, and the models of each brand by value. Users who may not see costs get the asking prices as values. */
const listModels = (tx: Transaction, asker: Asker) =>
  tx.list<ModelWorth>(sql`
    with worth as (
      select brand_id, model_id, count(*) as count, coalesce(sum(${canManage(asker) ? sql`cost_paisa` : sql`asking_paisa`}), 0) as paisa
      from device where shop_id = ${asker.shop} and ${isOnShelfSql} group by brand_id, model_id
    )
    select worth.*, brand.name as brand, model.name
    from worth join brand on brand.id = worth.brand_id join model on model.id = worth.model_id
    order by sum(paisa) over (partition by worth.brand_id) desc, brand.name, paisa desc, model.name`)

const sumPaisa = (models: ModelWorth[]) => sumOf(models, ({ paisa }) => paisa)
/**
 * Adds in paisa and converts the finished sum once. readWorth uses it for the shop, a brand and a
 * single model, so the three levels are calculated alike.
 */
const sumModels = (models: ModelWorth[]) => ({
  count: sumOf(models, ({ count }) => count),
  value: toRupees(sumPaisa(models)),
})

async function readWorth(tx: Transaction, asker: Asker): Promise<StockWorth> {
  const models = await listModels(tx, asker)
  // The Map keeps one entry per brand_id in order of first appearance, so the brands stay sorted
  // by value as the SQL returned them.
  const brands = [...new Map(models.map((model) => [model.brand_id, model.brand]))].map(
    ([brand_id, name]) => {
      const brandModels = models.filter((model) => model.brand_id === brand_id)
      return {
        brand_id,
        name,
        ...sumModels(brandModels),
        models: brandModels.map((model) => ({
          model_id: model.model_id,
          name: model.name,
          ...sumModels([model]),
        })),
      }
    },
  )
  // basis says which price the values are made of, so its test must match the one in listModels.
  return { basis: canManage(asker) ? 'cost' : 'asking', ...sumModels(models), brands }
}

async function exportWorth(tx: Transaction, asker: Asker, query: RequestTo<'GET /exports/stock-summary'>) {
  const paper = await createPaper(tx, asker, query)
  const models = await listModels(tx, asker)
  // These words name the price in the figure, the column and the result sentence. If the test
  // differed from listModels, asking prices could be labelled as buying prices.
  const [en, ur] = canManage(asker) ? ['buying price', 'قیمتِ خرید'] : ['selling price', 'قیمتِ فروخت']
  const worthText = paper.formatPaisa(sumPaisa(models))
  return exportReport(paper, {
    title: { en: 'Stock worth', ur: 'اسٹاک کی مالیت' },
    period: { as_of: asker.day },
    content: [
      figures([
        figure('count', 'Devices in the shop', 'دکان میں ڈیوائس', sumModels(models).count),
        figure('money', `At ${en}`, `${ur} پر`, sumPaisa(models), { strong: true }),
      ]),
      table(
        models,
        [
          column('text', 'Model', 'ماڈل', (model) => model.name),
          column('count', 'Qty', 'تعداد', (model) => model.count, { total: 'sum' }),
          column('money', `At ${en}`, `${ur} پر`, (model) => model.paisa, { total: 'sum' }),
        ],
        { groupBy: (model) => model.brand },
      ),
    ],
    result: {
      en: `The devices in the shop are worth ${worthText} at ${en}.`,
      ur: `دکان میں موجود ڈیوائسز ${ur} پر ${worthText} کی ہیں۔`,
    },
  })
}

interface Variant {
  brand: string
  name: string
  count: number
  cost_paisa: Paisa
  /**
   * Null if no unit in the group has a price, because SQL sum skips nulls.
   */
  asking_paisa: Paisa | null
  /** The average of the asking prices. Units without a price are ignored. */
  average_asking_paisa: Paisa | null
}

/** Exports one row for each model and storage size, with the average price of its units. */
async function exportModelVariants(
  tx: Transaction,
  asker: Asker,
  query: RequestTo<'GET /exports/stock-cost'>,
) {
  const paper = await createPaper(tx, asker, query)
  // concat_ws skips a null storage name. The average is rounded to 100 paisa, which is one rupee:
  // prices of 100000, 100100 and 100100 average 100066.67 and become 100100. Grouping by gigabytes
  // too lets the sizes sort as numbers.
  const variants = await tx.list<Variant>(sql`
    select brand.name as brand, concat_ws(' ', model.name, storage.name) as name, count(*) as count,
      sum(cost_paisa) as cost_paisa, sum(asking_paisa) as asking_paisa, round(avg(asking_paisa), -2) as average_asking_paisa
    from device ${withNames}
    where device.shop_id = ${asker.shop} and ${isOnShelfSql}
    group by brand.name, model.name, storage.name, storage.gigabytes
    order by lower(brand.name), lower(model.name), storage.gigabytes`)
  // If costs are shown, the two asking price entries below are false instead of columns. The cost
  // of one unit is rounded to whole rupees: 1000000 paisa for 3 units becomes 333300. The count is
  // at least 1, since a group exists only if it has a unit.
  const showsCost = paper.showsSecrets
  return exportReport(paper, {
    title: { en: 'Item-wise stock sheet', ur: 'آئٹم کے حساب سے اسٹاک شیٹ' },
    period: { as_of: asker.day },
    content: [
      table(
        variants,
        [
          column('text', 'Model', 'ماڈل', (row) => row.name),
          column('count', 'Qty', 'تعداد', (row) => row.count, { total: 'sum' }),
          column(
            'money',
            'Cost of one',
            'ایک کی قیمتِ خرید',
            (row) => Math.round(row.cost_paisa / row.count / 100) * 100,
            { secret: true },
          ),
          column('money', 'Cost', 'کل قیمتِ خرید', (row) => row.cost_paisa, { total: 'sum', secret: true }),
          !showsCost && column('money', 'Price of one', 'ایک کی قیمت', (row) => row.average_asking_paisa),
          !showsCost &&
            column('money', 'Asking', 'کل مانگی قیمت', (row) => row.asking_paisa, { total: 'sum' }),
        ],
        { groupBy: (row) => row.brand },
      ),
    ],
  })
}
