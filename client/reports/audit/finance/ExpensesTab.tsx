import { Link, useNavigate } from 'react-router'
import { translateAccountName } from '../../../../contract/ledger/account-names.ts'
import type { AuditExpenses } from '../../../../contract/reports/audit-finance.ts'
import { BarChart } from '../../../foundation/charts/index.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { formatDate } from '../../../foundation/format/index.ts'
import {
  CardList,
  Column,
  Columns,
  EmptyNote,
  Facts,
  ListRow,
  LoadState,
  Section,
  ShareBar,
  Text,
} from '../../../foundation/kit/index.ts'
import { nameOf } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  AuditHero,
  AuditLine,
  AuditNotes,
  AuditPanel,
  bucketLabel,
  formatReportMoney,
  formatReportNumber,
  LabelledNumber,
  Num,
  NumberWithNoun,
  PercentChange,
  useAuditPeriodState,
  useWithAuditDays,
} from '../frame/index.ts'

export function ExpensesTab() {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const { query } = useAuditPeriodState()
  const list = useWithAuditDays()('/expenses')
  const { data: spent, error, refetch } = useShopQuery(`/api/v1/shop-audit/expenses?${query}`)
  if (!spent) return <LoadState error={error} retry={refetch} />
  return (
    <Columns>
      <Column>
        <AuditHero
          tone="expense"
          label="audit.expenses"
          help="audit.finance.expTotal"
          right={<PercentChange now={spent.total} before={spent.previous_total} />}
          value={formatReportMoney(spent.total)}
        >
          <Facts>
            <NumberWithNoun v={spent.count} k="audit.fin.entries" />
            <LabelledNumber k="audit.vsPrevious" v={spent.previous_total} />
            {spent.owner_drawing !== 0 && <LabelledNumber k="counter.ownerTook" v={spent.owner_drawing} />}
            {spent.tax_paid !== 0 && <LabelledNumber k="counter.taxPaid" v={spent.tax_paid} />}
          </Facts>
        </AuditHero>
        <AuditPanel help="audit.finance.expSeries" shows={`audit.gran.${spent.granularity}`}>
          <BarChart
            tone="var(--payable)"
            empty="audit.noData"
            data={spent.series.map(({ bucket, amount }) => ({
              key: bucket,
              label: bucketLabel(bucket, spent.granularity),
              value: amount,
            }))}
          />
        </AuditPanel>
        <Categories spent={spent} to={list} />
      </Column>
      <Column>
        {spent.largest.length > 0 && (
          <Section title="audit.fin.largest" help="audit.finance.largest">
            <CardList>
              {spent.largest.map((entry) => (
                <ListRow
                  key={entry.id}
                  wrap
                  title={
                    <Facts>
                      {pick({ en: entry.category_name, ur: entry.category_name_ur })}
                      {entry.description}
                    </Facts>
                  }
                  sub={
                    <Facts>
                      <Num>{formatDate(entry.date)}</Num>
                      <Num>{entry.no}</Num>
                      {entry.user_name}
                      {entry.account && pick(translateAccountName(entry.account))}
                    </Facts>
                  }
                  right={<Num className="font-bold">{entry.amount}</Num>}
                  onClick={() => navigate(list)}
                />
              ))}
            </CardList>
          </Section>
        )}
        {spent.by_user.length > 0 && (
          <AuditLine help="audit.finance.expByWho">
            <Facts>
              {spent.by_user.map(
                ({ user_name, amount, count }) =>
                  `${user_name ?? '—'}: ${formatReportNumber(amount)} (${count})`,
              )}
              {spent.by_account.map(
                ({ name, kind, amount }) =>
                  `${pick(translateAccountName(name || kind))}: ${formatReportNumber(amount)}`,
              )}
            </Facts>
          </AuditLine>
        )}
        <AuditNotes notes={spent.notes} />
      </Column>
    </Columns>
  )
}

function Categories({ spent, to }: { spent: AuditExpenses; to: string }) {
  const { cls } = useUiLanguage()
  if (!spent.by_category.length) return <EmptyNote text="audit.noData" />
  // `spent.total` contains neither taxes nor money that the owner took out, but the list does.
  const all = spent.total && spent.total + spent.owner_drawing + spent.tax_paid
  return (
    <AuditPanel help="audit.finance.expCats" shows="crud.categories">
      {spent.by_category.map((category) => {
        const before = spent.previous_by_category.find(({ key }) => key === category.key)
        return (
          <Link
            key={category.key}
            to={to}
            className="-mx-2 block space-y-1.5 rounded-control p-2 hover:bg-ground"
          >
            <span className="flex items-center gap-1.5">
              <Text text={nameOf(category)} bold className="min-w-0 break-words" />
              <Num className="text-sm text-muted">{`(${category.count})`}</Num>
              <span className="ms-auto">
                <Num className="font-bold">{category.amount}</Num>
              </span>
            </span>
            <ShareBar tone="payable" share={all && Math.round((category.amount / all) * 100) / 100} />
            {before && (
              <span className={`block text-muted ${cls('sm')}`}>
                <LabelledNumber k="audit.vsPrevious" v={before.amount} />{' '}
                <PercentChange now={category.amount} before={before.amount} />
              </span>
            )}
          </Link>
        )
      })}
    </AuditPanel>
  )
}
