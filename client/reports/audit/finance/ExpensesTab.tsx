/*
 * Shows the expenses of the period from a single server response, which the tab loads and hands
 * down whole to its parts. One column holds the total, the course over time and the categories;
 * the other holds the largest entries, who entered them and the notes. The parts fetch nothing
 * themselves, so they can rely on the data being there and only have to deal with empty lists and
 * zero amounts.
 */
import { Link, useNavigate } from 'react-router'
import { translateAccountName } from '../../../../contract/money/account-names.ts'
import type { AuditExpenses } from '../../../../contract/reports/audit-finance.ts'
import { BarChart } from '../../../foundation/charts/index.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { formatDate } from '../../../foundation/format/index.ts'
import {
  CardList,
  Column,
  Columns,
  DotSeparated,
  EmptyNote,
  HelpButton,
  ListRow,
  LoadState,
  ProportionBar,
  Section,
  Text,
} from '../../../foundation/kit/index.ts'
import { nameOf } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  AuditMainFigure,
  AuditNotes,
  AuditPanel,
  bucketLabel,
  formatReportMoney,
  formatReportNumber,
  InlineNumber,
  LabelledNumber,
  MutedLine,
  NumberWithNoun,
  PercentChange,
  useAuditPeriodState,
} from '../frame/index.ts'

export function ExpensesTab() {
  const { query } = useAuditPeriodState()
  // The period is part of the path, so another period means another request.
  const { data: expenses, error, refetch } = useShopQuery(`/api/v1/shop-audit/expenses?${query}`)
  // Everything below may rely on `expenses` being loaded. While it is missing, `LoadState` stands
  // in for the whole tab and gets the error, if there is one, and the means to try again.
  if (!expenses) return <LoadState error={error} retry={refetch} />
  return (
    <Columns>
      <Column>
        <Totals expenses={expenses} />
        <AuditPanel help="audit.finance.expSeries" helpSubject={`audit.gran.${expenses.granularity}`}>
          <BarChart
            tone="var(--payable)"
            empty="audit.noData"
            data={expenses.series.map(({ bucket, amount }) => ({
              key: bucket,
              label: bucketLabel(bucket, expenses.granularity),
              value: amount,
            }))}
          />
        </AuditPanel>
        <Categories expenses={expenses} />
      </Column>
      <Column>
        <LargestExpenses expenses={expenses} />
        <UsersAndAccounts expenses={expenses} />
        <AuditNotes notes={expenses.notes} />
      </Column>
    </Columns>
  )
}

/**
 * The parts share this shape, and several destructure only the lists they draw.
 */
interface Props {
  expenses: AuditExpenses
}

/**
 * Sets the total against the previous period, as a percentage and as the earlier amount. Money the
 * owner took and tax paid are listed under the total only when they are not zero. They must not be
 * read as shares of the figure above them, because `expenses.total` leaves both out.
 */
const Totals = ({ expenses }: Props) => (
  <AuditMainFigure
    tone="expense"
    label="audit.expenses"
    help="audit.finance.expTotal"
    right={<PercentChange current={expenses.total} previous={expenses.previous_total} />}
    value={formatReportMoney(expenses.total)}
  >
    <DotSeparated>
      <NumberWithNoun value={expenses.count} label="audit.fin.entries" />
      <LabelledNumber label="audit.vsPrevious" value={expenses.previous_total} />
      {expenses.owner_drawing !== 0 && (
        <LabelledNumber label="counter.ownerTook" value={expenses.owner_drawing} />
      )}
      {expenses.tax_paid !== 0 && <LabelledNumber label="counter.taxPaid" value={expenses.tax_paid} />}
    </DotSeparated>
  </AuditMainFigure>
)

/**
 * Lists the entries in the order the server sent them, with no sorting or limit here. The category
 * name comes in two languages and is picked for the current one, whereas the description appears
 * as it was entered. A tap on any row opens the general expenses page rather than that entry.
 */
function LargestExpenses({ expenses: { largest } }: Props) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  // Drops the heading too, so no empty section is left behind.
  if (!largest.length) return null
  return (
    <Section title="audit.fin.largest" help="audit.finance.largest">
      <CardList>
        {largest.map((expense) => (
          <ListRow
            key={expense.id}
            wrap
            title={
              <DotSeparated>
                {pick({ en: expense.category_name, ur: expense.category_name_ur })}
                {expense.description}
              </DotSeparated>
            }
            sub={
              <DotSeparated>
                <InlineNumber>{formatDate(expense.date)}</InlineNumber>
                <InlineNumber>{expense.no}</InlineNumber>
                {expense.user_name}
                {expense.account && pick(translateAccountName(expense.account))}
              </DotSeparated>
            }
            right={<InlineNumber className="font-bold">{expense.amount}</InlineNumber>}
            onClick={() => navigate('/expenses')}
          />
        ))}
      </CardList>
    </Section>
  )
}

/** Says who has entered the expenses, and from which accounts they were paid. */
function UsersAndAccounts({ expenses: { by_user, by_account } }: Props) {
  const { pick } = useUiLanguage()
  // The list of users decides for the whole line: when it is empty, the accounts aren't shown
  // either. An entry without a user name appears under a dash, as in "—: 500 (2)" for two expenses
  // worth 500. An account without a name is called by its kind, which is why the code uses `||`:
  // it also catches an empty name, which `??` would let through.
  if (!by_user.length) return null
  return (
    <div className="flex items-start gap-1">
      <HelpButton term="audit.finance.expByWho" size="sm" />
      <MutedLine>
        <DotSeparated>
          {by_user.map(
            ({ user_name, amount, count }) => `${user_name ?? '—'}: ${formatReportNumber(amount)} (${count})`,
          )}
          {by_account.map(
            ({ name, kind, amount }) =>
              `${pick(translateAccountName(name || kind))}: ${formatReportNumber(amount)}`,
          )}
        </DotSeparated>
      </MutedLine>
    </div>
  )
}

/**
 * Draws a bar for each category, showing its share of the whole list, and compares it with the
 * previous period where possible.
 */
function Categories({ expenses }: Props) {
  const { cls } = useUiLanguage()
  // This is the only place on the tab that says there are no categories; the lists beside it
  // simply disappear when empty.
  if (!expenses.by_category.length) return <EmptyNote text="audit.noData" />
  // `expenses.total` contains neither taxes nor money that the owner took out, but the list does.
  const listTotal = expenses.total && expenses.total + expenses.owner_drawing + expenses.tax_paid
  // With a total of 800, 150 taken by the owner and 50 tax paid, `listTotal` is 1000, so a
  // category of 250 fills 0.25 of its bar. Dividing by 800 instead would let the shares add up to
  // more than the whole. Shares are rounded to two decimals, so 333 gives 0.33. A `listTotal` of 0
  // is passed on as the proportion itself, which avoids dividing by zero.
  return (
    <AuditPanel help="audit.finance.expCats" helpSubject="crud.categories">
      {expenses.by_category.map((category) => {
        // Categories are matched by key, because names can change or repeat. One that is absent
        // from the previous period gets no comparison line at all, rather than a comparison with
        // 0.
        const previousCategory = expenses.previous_by_category.find(({ key }) => key === category.key)
        return (
          <Link
            key={category.key}
            to="/expenses"
            className="-mx-2 block space-y-1.5 rounded-control p-2 hover:bg-ground"
          >
            <span className="flex items-center gap-1.5">
              <Text text={nameOf(category)} bold className="min-w-0 break-words" />
              <InlineNumber className="text-sm text-muted">{`(${category.count})`}</InlineNumber>
              <span className="ms-auto">
                <InlineNumber className="font-bold">{category.amount}</InlineNumber>
              </span>
            </span>
            <ProportionBar
              tone="payable"
              proportion={listTotal && Math.round((category.amount / listTotal) * 100) / 100}
            />
            {previousCategory && (
              <span className={`block text-muted ${cls('sm')}`}>
                <LabelledNumber label="audit.vsPrevious" value={previousCategory.amount} />{' '}
                <PercentChange current={category.amount} previous={previousCategory.amount} />
              </span>
            )}
          </Link>
        )
      })}
    </AuditPanel>
  )
}
