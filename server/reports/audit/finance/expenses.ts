/*
 * Reports the expenses of a period from two sources and lays them out as a section. The total, the
 * series and the amounts by category come from the profit figures, while the counts, the largest
 * entries and the sums by user and by account come from the entries themselves. The two can
 * differ, because some expenses have no entry and some entries are no expenses. `expensesSection`
 * prints the report that `readAuditExpenses` returns.
 */
import { isNonExpense } from '../../../../contract/money/expenses.ts'
import { sumOf, toRupees } from '../../../../contract/money.ts'
import type { AuditExpenses } from '../../../../contract/reports/audit-finance.ts'
import { sql, type Transaction } from '../../../core/database/database.ts'
import { column, figure, figures, notes, section, table } from '../../../core/documents/content.ts'
import { bilingualName } from '../../../core/documents/paper.ts'
import { type Asker, canManage } from '../../../core/http/requests.ts'
import { deletedExpenseAccount } from '../../books/accounts.ts'
import { listProfits, type Profit, readProfit } from '../../figures/by-book.ts'
import { type AuditPeriod, chooseGranularity, dayInPeriodSql } from '../../figures/periods.ts'
import { type AuditSection, inEnglish, withTotal } from '../section.ts'

/**
 * The notes below the list of expenses. Salesmen and technicians don't get the second note, because their list leaves out lost
 * stock and typed lines.
 */
const listExplanations = (asker: Asker) => [
  {
    en: 'What the owner took out and sales tax paid to the government are listed, but are no expenses and no part of the total.',
    ur: 'مالک کی نکالی ہوئی رقم اور حکومت کو جمع کرایا سیلز ٹیکس فہرست میں ہیں، مگر خرچہ نہیں اور کل میں شامل نہیں۔',
  },
  ...(canManage(asker)
    ? [
        {
          en: 'Lost stock and typed lines of purchase bills count as expenses, without an entry of their own.',
          ur: 'گم یا خراب مال اور خرید کے بلوں کی ہاتھ سے لکھی چیزیں خرچوں میں شامل ہیں، مگر ان کا الگ اندراج نہیں۔',
        },
      ]
    : []),
]

/** Reads the expenses of a period. The sums come from the profit and loss report, so that both reports agree. */
export async function readAuditExpenses(
  tx: Transaction,
  asker: Asker,
  period: AuditPeriod,
): Promise<AuditExpenses> {
  const { shop } = asker
  const profit = await readProfit(tx, shop, period, asker)
  // The same calculation for the period before, so that both totals can be compared.
  const previousProfit = await readProfit(tx, shop, period.previous, asker)
  const series = await listProfits(tx, shop, period, asker)
  // The condition that an entry belongs to the shop and the period and isn't voided. It names the
  // table in its columns, so each query that uses it must read from `expense` without an alias.
  const isLiveInPeriodSql = sql`expense.shop_id = ${shop} and ${dayInPeriodSql(period, 'expense.day')} and expense.voided_at is null`
  // Reads names and counts only, since the amounts come from the profit. The condition stands
  // inside the joined subquery, so categories without entries are kept with a count of 0. Rows
  // without a shop are read for every shop.
  const categories = await tx.list<Omit<AuditExpenses['by_category'][number], 'amount'>>(sql`
    select key, name, name_ur, coalesce(count, 0) as count from expense_category
    left join (select category_id, count(*) from expense where ${isLiveInPeriodSql} group by 1) used on category_id = id
    where shop_id = ${shop} or shop_id is null`)
  // Takes `user_id` from the query around it, so it fits only where that column is available and,
  // in a grouped query, part of the grouping.
  const userNameSql = sql`(select name from app_user where id = user_id) as user_name`
  // `count` skips entries in categories that are no expense, such as money the owner took.
  // `by_user` and `by_account` have no such condition, so their sums need not equal `total`. In
  // `by_category`, a key without a category row gets its name from `deletedExpenseAccount` and a
  // count of 0, so that its amount isn't lost. `largest` picks ten entries before it joins the
  // category names, and sorts again afterwards because a join doesn't guarantee the order.
  return {
    total: toRupees(profit.total_expenses_paisa),
    previous_total: toRupees(previousProfit.total_expenses_paisa),
    count: sumOf(categories, ({ key, count }) => (isNonExpense(key) ? 0 : count)),
    owner_drawing: toRupees(profit.owner_drawing_paisa),
    tax_paid: toRupees(profit.tax_paid_paisa),
    series: series.map(({ bucket, total_expenses_paisa }) => ({
      bucket,
      amount: toRupees(total_expenses_paisa),
    })),
    granularity: chooseGranularity(period),
    by_category: listCategoryAmounts(profit).map(({ key, amount }) => ({
      ...(categories.find((category) => category.key === key) ?? {
        key,
        ...deletedExpenseAccount(key).customName!,
        count: 0,
      }),
      amount,
    })),
    previous_by_category: listCategoryAmounts(previousProfit),
    largest: await tx.list(sql`
      select largest_expense.id, category.name as category_name, category.name_ur as category_name_ur, description, day as date, no, ${userNameSql},
        (select name from cash_account where shop_id = ${shop} and id = cash_account_id) as account, rupees(amount_paisa) as amount
      from (select * from expense where ${isLiveInPeriodSql} order by amount_paisa desc, day desc, no limit 10) largest_expense
      join expense_category category on category.id = category_id order by amount_paisa desc, day desc, no`),
    by_user: await tx.list(sql`
      select ${userNameSql}, rupees(sum(amount_paisa)) as amount, count(*) as count
      from expense where ${isLiveInPeriodSql} group by user_id order by amount desc, user_id`),
    by_account: await tx.list(sql`
      select name, kind, rupees(paisa) as amount
      from (select cash_account_id, sum(amount_paisa) as paisa from expense where ${isLiveInPeriodSql} group by 1) spent
      join cash_account on shop_id = ${shop} and id = cash_account_id order by paisa desc, name`),
    notes: inEnglish(listExplanations(asker)),
  }
}

/**
 * Lists the amounts by category, the largest first. Includes money that the owner took, and sales tax that was paid to the
 * government.
 */
const listCategoryAmounts = ({ expenses, owner_drawing_paisa, tax_paid_paisa }: Profit) =>
  Object.entries({ ...expenses, owner_drawing: owner_drawing_paisa, tax_payable: tax_paid_paisa })
    .filter(([, paisa]) => paisa !== 0)
    .sort((a, b) => b[1] - a[1])
    .map(([key, paisa]) => ({ key, amount: toRupees(paisa) }))

export const expensesSection: AuditSection = async (tx, asker, period) => {
  const report = await readAuditExpenses(tx, asker, period)
  // Looks up the earlier amount by category key. Categories with an amount of zero are missing
  // from the list, so the lookup can give undefined. A category with 5000 in the period before and
  // nothing now gets no row at all, yet its 5000 is part of `previous_total`. That is why the
  // column of earlier amounts may add up to less than the figure above it.
  const previousAmounts = new Map(report.previous_by_category.map(({ key, amount }) => [key, amount]))
  // What the owner took and the sales tax paid appear as figures of their own, with null in place
  // of zero, and the table by category filters out the keys that are no expense. The tables of
  // largest entries and of employees are replaced by `false` if they have no rows. The notes at
  // the end depend on the asker's role, as in the report, but come in both languages.
  return section({ en: 'Expenses', ur: 'خرچے' }, [
    figures([
      figure('rupees', 'Expenses', 'خرچے', report.total, { strong: true }),
      figure('rupees', 'Period before', 'پچھلا عرصہ', report.previous_total),
      figure('count', 'Entries', 'اندراج', report.count),
      figure(
        'rupees',
        'Owner took out (not an expense)',
        'مالک نے نکالے (خرچہ نہیں)',
        report.owner_drawing || null,
      ),
      figure(
        'rupees',
        'Sales tax paid to the government (not an expense)',
        'حکومت کو جمع کرایا سیلز ٹیکس (خرچہ نہیں)',
        report.tax_paid || null,
      ),
    ]),
    table(
      report.by_category.filter(({ key }) => !isNonExpense(key)),
      [
        column('text', 'Category', 'قسم', (row) => bilingualName(row.name, row.name_ur)),
        column('count', 'Entries', 'اندراج', (row) => row.count, withTotal),
        column('rupees', 'Amount', 'رقم', (row) => row.amount, withTotal),
        column('rupees', 'Period before', 'پچھلا عرصہ', (row) => previousAmounts.get(row.key)),
      ],
      { title: { en: 'By category', ur: 'قسم کے حساب سے' } },
    ),
    report.largest.length > 0 &&
      table(
        report.largest,
        [
          column('day', 'Date', 'تاریخ', (row) => row.date),
          column('code', 'No.', 'نمبر', (row) => row.no),
          column('text', 'Category', 'قسم', (row) => bilingualName(row.category_name, row.category_name_ur)),
          column('text', 'Details', 'تفصیل', (row) => row.description),
          column('text', 'Entered by', 'درج کرنے والا', (row) => row.user_name),
          column('rupees', 'Amount', 'رقم', (row) => row.amount),
        ],
        { title: { en: 'Largest expenses', ur: 'سب سے بڑے خرچے' } },
      ),
    report.by_user.length > 0 &&
      table(
        report.by_user,
        [
          column('text', 'Entered by', 'درج کرنے والا', (row) => row.user_name),
          column('count', 'Entries', 'اندراج', (row) => row.count, withTotal),
          column('rupees', 'Amount', 'رقم', (row) => row.amount, withTotal),
        ],
        { title: { en: 'By employee', ur: 'ملازم کے حساب سے' } },
      ),
    notes(listExplanations(asker)),
  ])
}
