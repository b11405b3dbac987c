/*
 * Builds the sections of the audit paper that rank customers and suppliers. Each section is a
 * title and a set of lists given to `peopleSection`, which returns the function that reads the
 * data and lays it out. That function ranks the parties once for each list, then uses the totals
 * for the figures at the top and the rows for the tables below. The order of the lists is thus the
 * order of both.
 */
import type { AuditPeopleMetric } from '../../../../contract/reports/audit-people.ts'
import { column, figure, figures, section, table } from '../../../core/documents/content.ts'
import { type BilingualText, bilingualName } from '../../../core/documents/paper.ts'
import { type AuditSection, listTitle } from '../section.ts'
import { countParties, isCountMetric, type Ranking, rankParties } from './rankings.ts'

interface RankingList {
  /**
   * Decides more than the ranking: `isCountMetric` uses it to choose between plain numbers and
   * rupees, and `rankingTable` to choose the columns.
   */
  metric: AuditPeopleMetric
  title: BilingualText
  /** The label of the figure by which the parties are ranked. */
  valueLabel: BilingualText
  /**
   * Marks both the figure and the table of the list as secret. Left out, it counts as false.
   */
  secret?: boolean
}

export const customersSection = peopleSection('customer', { en: 'Top customers', ur: 'بڑے گاہک' }, [
  {
    metric: 'customers_sales',
    title: { en: 'Customers by sales', ur: 'گاہک، فروخت کے حساب سے' },
    valueLabel: { en: 'Sales less returns', ur: 'بکری، واپسی نکال کر' },
  },
  {
    metric: 'customers_bills',
    title: { en: 'Customers by bills', ur: 'گاہک، بل کے حساب سے' },
    valueLabel: { en: 'Bills', ur: 'بل' },
  },
  {
    metric: 'customers_profit',
    title: { en: 'Customers by profit', ur: 'گاہک، منافع کے حساب سے' },
    valueLabel: { en: 'Profit', ur: 'منافع' },
    secret: true,
  },
  {
    metric: 'receivable',
    title: { en: 'Largest amounts owed to us', ur: 'جن سے سب سے زیادہ لینا ہے' },
    valueLabel: { en: 'To get', ur: 'لینے ہیں' },
  },
])

export const suppliersSection = peopleSection('supplier', { en: 'Top suppliers', ur: 'بڑے سپلائر' }, [
  {
    metric: 'suppliers_purchases',
    title: { en: 'Suppliers by purchases', ur: 'سپلائر، خریداری کے حساب سے' },
    valueLabel: { en: 'Purchases less returns', ur: 'خریداری، واپسی نکال کر' },
  },
  {
    metric: 'suppliers_devices',
    title: { en: 'Suppliers by phones', ur: 'سپلائر، موبائل کے حساب سے' },
    valueLabel: { en: 'Phones less returns', ur: 'موبائل، واپسی نکال کر' },
  },
  {
    metric: 'suppliers_profit',
    title: { en: 'Suppliers by profit on their phones', ur: 'سپلائر، ان کے موبائل پر منافع' },
    valueLabel: { en: 'Profit', ur: 'منافع' },
    secret: true,
  },
  {
    metric: 'payable',
    title: { en: 'Largest amounts we owe', ur: 'جنہیں سب سے زیادہ دینا ہے' },
    valueLabel: { en: 'To give', ur: 'دینے ہیں' },
  },
])

/**
 * Must stay a function declaration: the constants above call it while the module loads, before
 * this line is reached.
 */
function peopleSection(
  kind: 'customer' | 'supplier',
  title: BilingualText,
  lists: RankingList[],
): AuditSection {
  return async (tx, asker, period, { paper, maxRows }) => {
    // Leaves out the whole section, before any query runs, if the paper doesn't show secrets. That
    // is why only the profit list of the suppliers carries its own `secret`.
    if (kind === 'supplier' && !paper.showsSecrets) return false
    const counts = (await countParties(tx, asker.shop, period))[kind]
    const rankings: (RankingList & Ranking)[] = []
    // Reads the lists one by one in the shared transaction. `maxRows` shortens `rows` only:
    // `total` and `parties` still cover everyone who was ranked.
    for (const list of lists)
      rankings.push({ ...list, ...(await rankParties(tx, asker, period, list.metric, maxRows)) })
    return section(title, [
      figures([
        kind === 'customer'
          ? figure('count', 'Customers', 'گاہک', counts.total)
          : figure('count', 'Suppliers', 'سپلائر', counts.total),
        figure('count', 'New in the period', 'اس عرصے میں نئے', counts.new),
        figure('count', 'Dealt with', 'جن سے لین دین ہوا', counts.active),
        ...rankings.map(({ metric, valueLabel: { en, ur }, total, secret = false }) =>
          isCountMetric(metric)
            ? figure('count', en, ur, total)
            : figure('rupees', en, ur, total, { secret }),
        ),
      ]),
      ...rankings.map(rankingTable),
    ])
  }
}

function rankingTable({
  metric,
  title,
  valueLabel: { en, ur },
  secret = false,
  rows,
  parties,
}: RankingList & Ranking) {
  // An entry that is `false` stands for a column that doesn't apply. Count metrics have no
  // separate count column, because the count is already their value. For `suppliers_profit` the
  // count is of phones, otherwise of bills. The bills column disappears if each row has 0, as
  // happens with khatas of a past day, and a single 0 among other counts is left blank.
  return table(
    rows,
    [
      column('count', 'Place', 'نمبر', (row) => row.rank),
      column('text', 'Name', 'نام', (row) => bilingualName(row.name, row.name_ur)),
      column('code', 'Phone', 'فون', (row) => row.phone),
      !isCountMetric(metric) &&
        (metric === 'suppliers_profit'
          ? column('count', 'Phones', 'موبائل', (row) => row.count)
          : rows.some((row) => row.count) && column('count', 'Bills', 'بل', (row) => row.count || null)),
      column('percent', 'Share', 'حصہ', (row) => row.share),
      isCountMetric(metric)
        ? column('count', en, ur, (row) => row.value, { total: 'sum' })
        : column('rupees', en, ur, (row) => row.value, { total: 'sum' }),
    ],
    { title: listTitle(title.en, title.ur, rows.length, parties), secret },
  )
}
