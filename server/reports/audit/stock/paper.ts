/*
 * Lays out the stock part of the audit as a paper, in English and Urdu: the valuation, the ageing
 * and the ID checks. Each section reads its figures with the same function as the matching route,
 * so paper and screen agree, and then only arranges them in tables. The two sections about stock
 * return `false` when there is nothing to show for a shop that doesn't deal in devices. Columns
 * that reveal cost or margin are marked `secret`, and long lists are cut to `maxRows`, with the
 * full length passed to the title.
 */
import { shopDay } from '../../../../contract/days.ts'
import { formatAgeBand } from '../../../../contract/reports/age-bands.ts'
import type {
  AuditAlertKind,
  AuditInventory,
  StockAgeBand,
} from '../../../../contract/reports/audit-goods.ts'
import { type Column, column, figure, figures, section, table } from '../../../core/documents/content.ts'
import type { BilingualText, Text } from '../../../core/documents/paper.ts'
import {
  categoryWords,
  conditionWords,
  idCheckWords,
  ptaText,
  statusWords,
  writtenOffWords,
} from '../../../stock/unit-words.ts'
import { type AuditSection, listTitle } from '../section.ts'
import { readAgeing } from './ageing.ts'
import { checkStatuses, readIdChecks } from './id-checks.ts'
import { readInventory } from './inventory.ts'

/**
 * Lets the columns and figures below say `{ secret }`. The parameter of the same name in
 * `unitsTable` hides this constant there.
 */
const secret = true

export const inventorySection: AuditSection = async (tx, asker, period, { paper, maxRows }) => {
  // Show today's stock, unless the user chose another day for the balances.
  const day = period.requested_as_of ?? asker.day
  const stock = await readInventory(tx, asker, day)
  // This section covers only phones and other devices. For a shop that sells only accessories, "In stock: 0" would be wrong.
  if (!paper.tradeLines.devices && !stock.count) return false
  // Leaves out the groups without units, since `readInventory` returns a row for every possible
  // condition, status and category. `Key` ties the rows to `nameOf`, so words for the wrong kind
  // of key don't compile.
  const worthTable = <Key>(
    en: string,
    ur: string,
    rows: (Worth & { key: Key })[],
    nameOf: (key: Key) => Text,
  ) =>
    table(
      rows.filter(({ count }) => count),
      [column('text', en, ur, ({ key }) => nameOf(key)), ...worthColumns],
    )
  // Both lists arrive with the largest group first, so cutting them to `maxRows` drops the
  // smallest groups.
  const { by_brand: brands, by_supplier: suppliers } = stock
  // The last block shows where the devices are at present, even if `day` is in the past, because
  // `status_counts` doesn't depend on the day.
  return section({ en: 'Inventory valuation', ur: 'اسٹاک کی مالیت' }, [
    figures([
      figure('day', 'On', 'بتاریخ', day),
      figure('count', 'In stock', 'اسٹاک میں', stock.count),
      figure('count', 'Without asking price', 'بغیر قیمت کے', stock.unpriced || null),
      figure('rupees', 'At cost', 'لاگت پر', stock.cost_value, { secret }),
      figure('rupees', 'At asking', 'مانگی قیمت پر', stock.asking_value),
      figure('rupees', 'Expected margin', 'متوقع منافع', stock.expected_margin, { secret }),
      figure('percent', 'Margin on cost', 'لاگت پر منافع', stock.expected_margin_pct, { secret }),
    ]),
    worthTable('Condition', 'حالت', stock.by_condition, (key) => conditionWords[key]),
    paper.tradeLines.mobiles && worthTable('PTA', 'PTA', stock.by_pta, (key) => ptaText(paper, key)),
    worthTable('ID check', 'شناخت چیک', stock.by_verification, (key) => idCheckWords[key]),
    worthTable('Type', 'قسم', stock.by_category, (key) => categoryWords[key]),
    table(
      brands.slice(0, maxRows),
      [column('text', 'Brand', 'برانڈ', (row) => row.brand), countColumn, askingColumn],
      { title: listTitle('By brand', 'برانڈ کے حساب سے', maxRows, brands.length) },
    ),
    table(
      suppliers.slice(0, maxRows),
      [column('text', 'Supplier', 'سپلائر', (row) => row.name ?? noSupplierWords), countColumn, costColumn],
      { title: listTitle('By supplier', 'سپلائر کے حساب سے', maxRows, suppliers.length) },
    ),
    unitsTable('Most expensive (cost)', 'سب سے مہنگے (لاگت)', stock.most_expensive_cost, secret),
    unitsTable('Most expensive (asking)', 'سب سے مہنگے (مانگی قیمت)', stock.most_expensive_asking, false),
    unitsTable('Highest expected profit', 'سب سے زیادہ متوقع منافع', stock.highest_margin, secret),
    unitsTable('Thinnest margin', 'سب سے کم منافع', stock.lowest_margin, secret),
    figures(
      Object.entries({ ...statusWords, written_off: writtenOffWords }).map(([status, { en, ur }]) =>
        figure('count', en, ur, stock.status_counts[status as keyof typeof stock.status_counts] || null),
      ),
      { title: { en: 'Where every device is now', ur: 'ہر ڈیوائس اب کہاں ہے' } },
    ),
  ])
}

/**
 * Stands for a supplier name of `null`. `listShelf` doesn't join purchases of the kind `trade_in`,
 * so units taken in exchange end up in this group too.
 */
const noSupplierWords: BilingualText = {
  en: 'No supplier (trade-in, opening stock, from a branch)',
  ur: 'سپلائر نہیں (ایکسچینج، پرانا اسٹاک، برانچ سے آیا)',
}

/**
 * `null` is needed for single units: `describeUnit` returns it as the cost when none was recorded.
 */
type Amount = number | null
interface Worth {
  count: number
  cost: Amount
  asking: Amount
}

/**
 * Each of these columns asks only for the field that it prints, so the same column fits groups,
 * age bands and single units.
 */
const countColumn = column('count', 'Phones', 'موبائل', (row: { count: number }) => row.count, {
  total: 'sum',
})
const costColumn = column('rupees', 'At cost', 'لاگت پر', (row: { cost: Amount }) => row.cost, {
  total: 'sum',
  secret,
})
const askingColumn = column('rupees', 'At asking', 'مانگی قیمت پر', (row: { asking: Amount }) => row.asking, {
  total: 'sum',
})
/**
 * This array is built when the module loads, so the three columns must be declared above it. The
 * sections may use constants from further down because they run later.
 */
const worthColumns = [countColumn, costColumn, askingColumn]
/**
 * Has no total, unlike the columns with amounts: percentages of different units can't be added up.
 */
const marginColumn = column('percent', 'Margin', 'منافع', (row: { margin_pct: Amount }) => row.margin_pct, {
  secret,
})
const daysColumn = column('count', 'Days', 'دن', (row: { days: number }) => row.days)
const unitColumns: Column<{ label: string; imei1: string }>[] = [
  column('text', 'Phone', 'موبائل', (row) => row.label),
  column('code', 'IMEI', 'IMEI', (row) => row.imei1),
]

/**
 * `secret` covers the whole table, because a ranking by cost or margin gives something away even
 * without the amounts. The list by asking price passes `false`, and there only its cost and margin
 * columns are secret. `totals` is empty because a sum over a top five would say nothing about the
 * stock.
 */
const unitsTable = (
  en: string,
  ur: string,
  units: AuditInventory['most_expensive_asking'],
  secret: boolean,
) =>
  table(units, [...unitColumns, daysColumn, costColumn, askingColumn, marginColumn], {
    title: { en, ur },
    totals: [],
    secret,
  })

/**
 * As a `Record` over all bands, this stops compiling when a band is added without words. The same
 * goes for `alertWords` and the kinds of alerts.
 */
const bandWords: Record<StockAgeBand, BilingualText> = {
  fresh: { en: 'Fresh', ur: 'تازہ' },
  normal: { en: 'Normal', ur: 'معمول' },
  slow: { en: 'Slow', ur: 'سست' },
  attention: { en: 'Attention', ur: 'توجہ' },
  dead: { en: 'Dead', ur: 'مردہ' },
}

const alertWords: Record<AuditAlertKind, BilingualText> = {
  verification_flagged: { en: 'ID check flagged', ur: 'شناخت چیک میں مسئلہ' },
  dead_stock: { en: 'Dead stock', ur: 'ڈیڈ اسٹاک' },
  high_value_slow: { en: 'High value, slow', ur: 'مہنگا، دیر سے بکنے والا' },
  verification_pending: { en: 'ID check pending', ur: 'شناخت چیک باقی' },
  missing_cost: { en: 'No cost', ur: 'لاگت نہیں لکھی' },
  missing_asking: { en: 'No asking price', ur: 'مانگی قیمت نہیں' },
  low_margin: { en: 'Thin margin', ur: 'کم منافع' },
  repeat_returns: { en: 'Came back more than once', ur: 'ایک سے زیادہ بار واپس آیا' },
}

/**
 * Ignores the chosen period: ages are always counted up to the asker's present day, as the title
 * says.
 */
export const ageingSection: AuditSection = async (tx, asker, _period, { paper, maxRows }) => {
  const { bands, band_edges, alerts, rows } = await readAgeing(tx, asker)
  if (!paper.tradeLines.devices && !rows.length) return false
  // `formatAgeBand` finds the limits of a band by its index, so `bands` must keep the order in
  // which `readAgeing` returns them. A unit appears in the alerts once for each reason that
  // applies to it. The last table needs no sorting, since `listShelf` already returns the oldest
  // units first.
  return section({ en: 'Stock ageing, today', ur: 'اسٹاک کی عمر (آج)' }, [
    table(
      bands.map((band, index) => ({ ...band, range: formatAgeBand(band_edges, index) })),
      [
        column('text', 'Age', 'عمر', ({ band }) => bandWords[band]),
        column('code', 'Days', 'دن', ({ range }) => range),
        ...worthColumns,
      ],
    ),
    alerts.length > 0 &&
      table(
        alerts.slice(0, maxRows),
        [
          column('text', 'Why', 'وجہ', ({ kind }) => alertWords[kind]),
          ...unitColumns,
          daysColumn,
          costColumn,
          marginColumn,
        ],
        { title: listTitle('Needs attention', 'توجہ چاہیے', maxRows, alerts.length), totals: [] },
      ),
    table(
      rows.slice(0, maxRows),
      [
        ...unitColumns,
        column('text', 'Supplier', 'سپلائر', (row) => row.supplier),
        column('day', 'Came in', 'آمد', (row) => row.intake_date),
        daysColumn,
        costColumn,
        askingColumn,
      ],
      { title: listTitle('The oldest first', 'سب سے پرانے پہلے', maxRows, rows.length) },
    ),
  ])
}

/**
 * Unlike the two sections above, this one is printed for every shop, even if all its counts are 0.
 */
export const verificationSection: AuditSection = async (tx, { shop }, period, { maxRows }) => {
  const checks = await readIdChecks(tx, shop, period)
  // `as const` keeps the type at the literal `'sum'` instead of any string. The column "Bought"
  // goes without a total on purpose: `by_user` holds only users who skipped a check, so the sum
  // wouldn't be what the shop bought.
  const withTotal = { total: 'sum' } as const
  // The first table mixes two scopes: the first two counts show the present status of the units,
  // the third shows the checks saved in the period. `checks_in_period` has no entry for
  // `not_required`, so that row has no value in the third column.
  return section({ en: 'ID checks', ur: 'شناخت چیک' }, [
    table(
      [...checkStatuses],
      [
        column('text', 'ID check', 'شناخت چیک', (status) => idCheckWords[status]),
        column('count', 'In stock now', 'اب اسٹاک میں', (status) => checks.in_stock[status], withTotal),
        column('count', 'All time', 'شروع سے اب تک', (status) => checks.all_devices[status], withTotal),
        column(
          'count',
          'Saved in the period',
          'اس عرصے میں محفوظ',
          (status) => checks.checks_in_period[status],
          withTotal,
        ),
      ],
    ),
    table(
      checks.by_user,
      [
        column('text', 'Employee', 'ملازم', (user) => user.user_name),
        column('count', 'Skipped', 'چھوڑے', (user) => user.bypasses, withTotal),
        column('count', 'Of them flagged', 'ان میں مشکوک', (user) => user.flagged_bypassed, withTotal),
        column('count', 'Bought', 'خریدے', (user) => user.intakes),
        column('percent', 'Share', 'حصہ', (user) => user.share),
        column('text', 'Remark', 'نوٹ', (user) =>
          user.unusual ? { en: 'Unusual', ur: 'غیر معمولی' } : null,
        ),
      ],
      {
        title: { en: 'Skipped checks by employee', ur: 'چھوڑے گئے چیک، ملازم کے حساب سے' },
        // Gives `'strong'` for an unusual user and `false` for the others, in step with the remark
        // in the last column.
        rowStyle: (user) => user.unusual && 'strong',
      },
    ),
    checks.bypasses > 0 &&
      table(
        checks.rows.slice(0, maxRows),
        [
          column('day', 'Date', 'تاریخ', (row) => shopDay(new Date(row.at))),
          ...unitColumns,
          column('text', 'By', 'کس نے', (row) => row.user_name),
          column('text', 'Seller', 'بیچنے والا', (row) => row.party_name),
          column('text', 'Reason', 'وجہ', (row) => row.reason),
          // Nearly all skipped checks were pending, so name the old status only if it was "flagged".
          column('text', 'Was', 'پہلے', ({ previous }) =>
            previous === 'flagged' ? idCheckWords.flagged : null,
          ),
        ],
        { title: listTitle('Skipped checks', 'چھوڑے گئے چیک', maxRows, checks.bypasses), totals: [] },
      ),
  ])
}
