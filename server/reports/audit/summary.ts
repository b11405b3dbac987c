/*
 * Writes the opening sections of the audit paper: the main figures with the balances, a list of
 * sentences that put the figures into words, and the checks of the books. The first two each read
 * the audit overview themselves, so either can be printed without the other; the third relies on
 * `checkTheBooks`. `listInsights` holds the rules that decide which sentences appear and whether
 * they are marked as good, as a warning or as plain information. Profit and cost are kept off
 * papers that don't show secrets.
 */
import type { Rupees } from '../../../contract/money.ts'
import type { AuditOverview } from '../../../contract/reports/audit-overview.ts'
import type { BooksCheck } from '../../../contract/reports/checks.ts'
import { column, figure, figures, notes, section, table } from '../../core/documents/content.ts'
import { type BilingualText, bilingualName, type Paper } from '../../core/documents/paper.ts'
import { checkTheBooks } from '../figures/checks.ts'
import { type BalanceDayName, changePct } from '../figures/periods.ts'
import { readAuditOverview } from './overview.ts'
import { type AuditSection, withTotal } from './section.ts'

/* The first page of the audit as a paper: its figures, what they mean in words, and the checks of the books. */

export const summarySection: AuditSection = async (tx, asker, period, { paper }) => {
  // `profit` can be missing from the overview, which is why it is read with `?.` here and in
  // `listInsights`.
  const { sales, profit, purchases, expenses, money, stock, debt } = await readAuditOverview(
    tx,
    asker,
    period,
  )
  // A row holds a function instead of amounts, because money, stock and debts store their balances
  // in different shapes. Each column then only has to name its day.
  const balanceRow = (en: string, ur: string, amountOn: (day: BalanceDayName) => Rupees | undefined) => ({
    name: { en, ur },
    amountOn,
  })
  // If the shop sells only accessories and has no phones, leave out the rows about phones.
  const hasPhones =
    paper.tradeLines.devices || stock.opening.count + stock.closing.count + stock.current.count > 0
  // If the chosen day is the last day of the period, its column would repeat "End", so it is left
  // out of both tables. For a period up to the 31st, choosing the 15th adds the column and
  // choosing the 31st doesn't.
  const hasChosenDay = period.as_of !== period.date_to
  // In the table of balances the stock at cost is a row, and the columns also hold balances that
  // anybody may see. Marking a column as secret wouldn't do here, so the row itself is added only
  // if `paper.showsSecrets` is set.
  return section({ en: 'Executive summary', ur: 'خلاصہ' }, [
    figures([
      figure('rupees', 'Net sales', 'خالص فروخت', sales.net_sales, { strong: true }),
      figure('rupees', 'Real profit (after expenses)', 'اصل منافع (خرچوں کے بعد)', profit?.net_profit, {
        strong: true,
        secret: true,
      }),
      figure('rupees', 'Profit on sales', 'فروخت پر منافع', profit?.gross_profit, { secret: true }),
      figure('rupees', 'Expenses', 'خرچے', expenses.total),
      figure('count', 'Bills', 'بل', sales.invoices),
      figure('count', 'Phones sold', 'بکے فون', sales.phones_sold),
      figure('rupees', 'Stock bought', 'خریدا ہوا اسٹاک', purchases.purchases_net, { secret: true }),
      figure('count', 'Phones bought', 'خریدے فون', purchases.phones_bought),
      figure('rupees', 'Money in', 'پیسہ آیا', money.inflows),
      figure('rupees', 'Money out', 'پیسہ گیا', money.outflows),
      figure('rupees', 'Moved between own accounts', 'اپنے اکاؤنٹس میں منتقل', money.transfers || null),
      figure('count', 'Phones in stock at the end', 'آخر میں اسٹاک کے موبائل', stock.closing.count),
    ]),
    table(
      [
        balanceRow('Cash & bank', 'نقد اور بینک', (day) => money[day]),
        ...(paper.showsSecrets && hasPhones
          ? [
              balanceRow(
                'Phones in stock, at cost',
                'اسٹاک کے موبائل، لاگت پر',
                (day) => stock[day].cost_value,
              ),
            ]
          : []),
        ...(hasPhones
          ? [
              balanceRow(
                'Phones in stock, at asking',
                'اسٹاک کے موبائل، مانگی قیمت پر',
                (day) => stock[day].asking_value,
              ),
            ]
          : []),
        balanceRow('People owe us', 'لوگوں پر باقی', (day) => debt.receivable[day]),
        balanceRow('We owe people', 'ہم نے دینے ہیں', (day) => debt.payable[day]),
      ],
      [
        column('text', 'Balance', 'بیلنس', (row) => row.name),
        column('rupees', 'Start', 'شروع', (row) => row.amountOn('opening')),
        column('rupees', 'End', 'آخر', (row) => row.amountOn('closing')),
        hasChosenDay && column('rupees', 'On the chosen day', 'چنے ہوئے دن', (row) => row.amountOn('as_of')),
        column('rupees', 'Now', 'ابھی', (row) => row.amountOn('current')),
      ],
      { title: { en: 'Balances', ur: 'بیلنس' } },
    ),
    table(
      money.accounts,
      [
        column('text', 'Account', 'اکاؤنٹ', (row) => bilingualName(row.name, row.name_ur)),
        column('rupees', 'End', 'آخر', (row) => row.closing, withTotal),
        hasChosenDay && column('rupees', 'On the chosen day', 'چنے ہوئے دن', (row) => row.as_of, withTotal),
      ],
      { title: { en: 'Where the money is', ur: 'رقم کہاں ہے' } },
    ),
  ])
}

/**
 * The keys also define the type of `Insight['mark']`, so a new mark is added only here.
 */
const markWords = {
  good: { en: 'Good', ur: 'اچھا' },
  watch: { en: 'Watch', ur: 'توجہ دیں' },
  info: { en: 'Info', ur: 'اطلاع' },
}
type Insight = BilingualText & { mark: keyof typeof markWords }

export const insightsSection: AuditSection = async (tx, asker, period, { paper }) =>
  section({ en: 'Business insights', ur: 'کاروبار کی خاص باتیں' }, [
    table(listInsights(await readAuditOverview(tx, asker, period), paper), [
      column('text', 'Mark', 'نشان', ({ mark }) => markWords[mark]),
      column('text', 'What the figures say', 'اعداد کیا کہتے ہیں', ({ en, ur }) => ({ en, ur })),
    ]),
  ])

/**
 * The sentences are printed in the order in which they are added. Each is written out in both
 * languages, so a change to one must be made in the other as well.
 */
function listInsights(
  { sales, profit, previous, expenses, money, debt, attention }: AuditOverview,
  paper: Paper,
) {
  const insights: Insight[] = []
  const addInsight = (mark: Insight['mark'], en: string, ur: string) => insights.push({ mark, en, ur })
  // The sentences give the direction in words, so the sign has to go: a change of -3000 reads
  // "fell by 3000", not "fell by -3000".
  const formatAbsoluteRupees = (amount: Rupees) => paper.formatRupees(Math.abs(amount))
  /** Adds a sentence that compares a figure with the previous period, if the previous period has one. */
  const addComparison = (
    en: string,
    ur: string,
    amount: Rupees,
    previousAmount: Rupees,
    goodDirection: 1 | -1,
  ) => {
    // `goodDirection` says whether a rise is welcome. A change of 20 percent gives 20 * 1 for
    // sales, which is good, but 20 * -1 for expenses, which is marked "watch"; the wording is
    // "above" in both cases. No sentence is added if the change is 0 or can't be given. The
    // English text continues with "are", so `en` must be a plural.
    const changePercent = changePct(amount, previousAmount)
    if (!changePercent) return
    const [direction, directionUr] = changePercent > 0 ? ['above', 'اضافہ ہوا'] : ['below', 'کمی ہوئی']
    addInsight(
      changePercent * goodDirection > 0 ? 'good' : 'watch',
      `${en} are ${Math.abs(changePercent)}% ${direction} the period before.`,
      `${ur} میں پچھلے عرصے سے ${Math.abs(changePercent)} فیصد ${directionUr}۔`,
    )
  }

  // The other sentences still follow, since expenses, cash and debts can change in a period
  // without sales.
  if (!sales.invoices) addInsight('info', 'Nothing was sold in this period.', 'اس عرصے میں کچھ نہیں بکا۔')
  addComparison('Net sales', 'خالص فروخت', sales.net_sales, previous.net_sales, 1)
  // Becomes 0 if the paper hides secrets or the profit is missing. Neither sentence below is then
  // added, so the paper doesn't even hint at a profit or loss. A result of exactly 0 is passed
  // over in the same way.
  const netProfit = paper.showsSecrets ? (profit?.net_profit ?? 0) : 0
  if (netProfit > 0)
    addInsight(
      'good',
      `After all expenses the shop earned ${formatAbsoluteRupees(netProfit)}.`,
      `تمام خرچوں کے بعد ${formatAbsoluteRupees(netProfit)} کا منافع ہوا۔`,
    )
  if (netProfit < 0)
    addInsight(
      'watch',
      `After all expenses the shop lost ${formatAbsoluteRupees(netProfit)}.`,
      `تمام خرچوں کے بعد ${formatAbsoluteRupees(netProfit)} کا نقصان ہوا۔`,
    )
  // Passes -1 because lower expenses are the good news.
  addComparison('Expenses', 'خرچوں', expenses.total, previous.total_expenses, -1)
  if (sales.sales_returns > 0)
    addInsight(
      'info',
      `Customers returned goods for ${formatAbsoluteRupees(sales.sales_returns)}.`,
      `گاہکوں نے ${formatAbsoluteRupees(sales.sales_returns)} کا مال واپس کیا۔`,
    )

  // Compares the end of the period with its start: from 50,000 to 42,000 the change is -8,000. A
  // fall is marked "info" and not "watch", as money spent on stock or on paying debts lowers the
  // cash too. No change gives no sentence.
  const cashChange = money.closing - money.opening
  if (cashChange > 0)
    addInsight(
      'good',
      `Cash and bank grew by ${formatAbsoluteRupees(cashChange)}.`,
      `نقد اور بینک میں ${formatAbsoluteRupees(cashChange)} کا اضافہ ہوا۔`,
    )
  if (cashChange < 0)
    addInsight(
      'info',
      `Cash and bank fell by ${formatAbsoluteRupees(cashChange)}.`,
      `نقد اور بینک میں ${formatAbsoluteRupees(cashChange)} کی کمی ہوئی۔`,
    )
  // The marks are the other way round from those for cash: if customers owed 30,000 at the start
  // and 45,000 at the end, the 15,000 more is something to watch, and owing less is good.
  const owedChange = debt.receivable.closing - debt.receivable.opening
  if (owedChange > 0)
    addInsight(
      'watch',
      `People owe ${formatAbsoluteRupees(owedChange)} more than at the start.`,
      `لوگوں پر باقی رقم ${formatAbsoluteRupees(owedChange)} بڑھ گئی۔`,
    )
  if (owedChange < 0)
    addInsight(
      'good',
      `People owe ${formatAbsoluteRupees(owedChange)} less than at the start.`,
      `لوگوں پر باقی رقم ${formatAbsoluteRupees(owedChange)} کم ہو گئی۔`,
    )

  // This text is built even if no plan is late; the loop below then drops the whole entry because
  // its count is 0.
  const lateInstallments = formatAbsoluteRupees(attention.installments_late_amount)
  // Each entry has a count and the words that go before it. The amounts for late installments and
  // len-den stand inside the words, because only the count decides whether the entry is printed.
  const warnings: [count: number | undefined, en: string, ur: string][] = [
    [
      attention.verification_flagged,
      'Phones in stock flagged by their ID check',
      'اسٹاک کے موبائل جن کی شناختی جانچ مشکوک ہے',
    ],
    [
      attention.verification_pending,
      'Phones in stock whose ID check is pending',
      'اسٹاک کے موبائل جن کی شناختی جانچ باقی ہے',
    ],
    [attention.alerts.dead_stock, 'Phones that count as dead stock', 'بہت عرصے سے نہ بکنے والے موبائل'],
    [
      attention.installments_overdue,
      `Installment plans that are late (${lateInstallments})`,
      `دیر والے قسط پلان (${lateInstallments})`,
    ],
    [
      attention.lending_late,
      `People late with len-den (${formatAbsoluteRupees(attention.lending_late_amount)})`,
      `لین دین میں دیر کرنے والے لوگ (${formatAbsoluteRupees(attention.lending_late_amount)})`,
    ],
  ]
  for (const [count, en, ur] of warnings) {
    // Skips a count of 0 as well as one that is `undefined`. With 4 units of dead stock the line
    // reads "Phones that count as dead stock: 4."
    if (count) addInsight('watch', `${en}: ${count}.`, `${ur}: ${count}۔`)
  }
  return insights
}

/**
 * The words state the rule that each check tests. The `Record` makes the compiler ask for words
 * when `BooksCheck` gets another key.
 */
const checkWords: Record<BooksCheck['key'], BilingualText> = {
  cash: { en: 'Cash: start + in − out = end', ur: 'نقد: شروع + آیا − گیا = آخر' },
  groups_balanced: { en: 'Every entry balances', ur: 'ہر اندراج برابر' },
  party_balances: { en: 'Khata = ledger', ur: 'کھاتہ = لیجر' },
  stock_units: { en: 'Stock: start + in − out = end', ur: 'سٹاک: شروع + آیا − گیا = آخر' },
  allocations: { en: 'Payments ≤ bills', ur: 'ادائیگیاں ≤ بل' },
  account_kinds: { en: 'Account types known', ur: 'اکاؤنٹ کی اقسام معلوم' },
}

export const checksSection: AuditSection = async (tx, asker, period) => {
  // `ok` speaks for the books as a whole and decides on the closing note and the column "Where";
  // each check also has an `ok` of its own for its row.
  const { ok, checks } = await checkTheBooks(tx, asker.shop, period)
  // The two compared amounts are secret, but the difference isn't, so a paper without secrets
  // still shows how far a check is off. A missing difference is printed as 0. "Where" appears only
  // if the books as a whole didn't pass.
  return section({ en: 'Reconciliation checks', ur: 'حساب کی جانچ' }, [
    table(checks, [
      column('text', 'Check', 'جانچ', (check) => checkWords[check.key]),
      column('text', 'Result', 'نتیجہ', (check) =>
        check.ok ? { en: 'OK', ur: 'درست' } : { en: 'Failed', ur: 'غلط' },
      ),
      column('count', 'Recorded', 'درج شدہ', (check) => check.left, { secret: true }),
      column('count', 'Worked out', 'حساب سے', (check) => check.right, { secret: true }),
      column('count', 'Difference', 'فرق', (check) => check.diff ?? 0),
      !ok && column('text', 'Where', 'کہاں', (check) => check.name),
    ]),
    notes([
      ok
        ? { en: 'The books check out.', ur: 'حساب برابر ہے۔' }
        : { en: 'A check failed: tell support.', ur: 'ایک جانچ ناکام ہوئی: سپورٹ کو بتائیں۔' },
    ]),
  ])
}
