/*
 * Shows the len-den of the chosen period: the two open balances on top, then totals, a chart, the
 * split by payment method and the lists of dues, people and entries. The period state supplies the
 * query for one request, and its answer is handed whole to Lending, which spreads it on to the
 * lists so that each takes the fields it needs. No state is kept here, so a change of period
 * simply leads to a new request and a new drawing.
 */
import type { AuditLending } from '../../../../contract/reports/audit-lending.ts'
import { BarChart } from '../../../foundation/charts/index.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import {
  Column,
  Columns,
  DotSeparated,
  Figures,
  KeyValueRow,
  LoadState,
  Section,
} from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  AuditFigureTile,
  AuditLayout,
  AuditMainFigure,
  AuditPanel,
  bucketLabel,
  DotSeparatedLines,
  formatReportMoney,
  formatReportNumber,
  InlineNumber,
  LabelledNumber,
  MutedLine,
  NumberWithNoun,
  SectionDownload,
  useAuditPeriodState,
} from '../frame/index.ts'
import { DueList, EntryList, PeopleList } from './LendingLists.tsx'

/** Shows the len-den of the period: money that was lent or borrowed without a bill. */
export function AuditLendingPage() {
  // The query becomes part of the request path, so another period or as_of day is another request,
  // not a filter on data already loaded.
  const { query } = useAuditPeriodState()
  const { data, error, refetch } = useShopQuery(`/api/v1/shop-audit/lending?${query}`)
  // Data wins over an error: LoadState, with its retry, appears only as long as there is no answer
  // to draw.
  return (
    <AuditLayout right={<SectionDownload sections={['lending']} fileName="len-den" />}>
      {data ? <Lending {...data} /> : <LoadState error={error} retry={refetch} />}
    </AuditLayout>
  )
}

/**
 * Each key is both a field name in the answer and the end of a test id, such as lend-shop_owes.
 * Without "as const" the labels, help terms and tones would widen to plain strings and lose their
 * checking.
 */
const sides = [
  {
    key: 'owed_to_shop',
    label: 'audit.lend.owedToShop',
    help: 'audit.lending.owedToShop',
    tone: 'receivable',
  },
  { key: 'shop_owes', label: 'audit.lend.shopOwes', help: 'audit.lending.shopOwes', tone: 'payable' },
] as const

function Lending(lending: AuditLending) {
  const { pick } = useUiLanguage()
  const { totals, series, granularity, by_method } = lending
  // When the answer has an as_of part, both balances come from it, otherwise from the answer
  // itself, which has the same two keys. Only the two main figures follow this choice; the totals,
  // chart and lists read the answer directly.
  const balances = lending.as_of ?? lending
  // A bar's height is lent plus borrowed, so it measures activity and not a balance: 3,000 lent
  // and 2,000 borrowed give a bar of 5,000, and the hint states both parts. The chart section
  // stays when there is no data and shows its empty text, whereas the section by method disappears
  // when its list is empty.
  return (
    <>
      <MutedLine help="audit.lending.what">{pick('audit.lend.hint')}</MutedLine>
      <div className="grid grid-cols-1 gap-2.5 min-[22rem]:two-across">
        {sides.map(({ key, ...side }) => (
          <AuditMainFigure
            key={key}
            testid={`lend-${key}`}
            value={formatReportMoney(balances[key].amount)}
            {...side}
          >
            <NumberWithNoun label="audit.people" value={balances[key].people} />
          </AuditMainFigure>
        ))}
      </div>
      <Totals {...totals} />
      <Columns>
        <Column>
          <Section title="audit.lend.series" help="audit.lending.series">
            <AuditPanel>
              <BarChart
                testid="lend-series"
                empty="audit.noData"
                data={series.map(({ bucket, lent, borrowed }) => ({
                  key: bucket,
                  label: bucketLabel(bucket, granularity),
                  value: lent + borrowed,
                  hint: `${pick('lending.lent')} ${formatReportNumber(lent)} · ${pick('lending.borrowed')} ${formatReportNumber(borrowed)}`,
                }))}
              />
            </AuditPanel>
          </Section>
          {by_method.length > 0 && (
            <Section title="audit.lend.byMethod" help="audit.lending.byMethod">
              <AuditPanel>
                {by_method.map(({ method, lent, borrowed }) => (
                  <KeyValueRow
                    key={method}
                    k={`pay.${method}`}
                    v={
                      <DotSeparatedLines>
                        <LabelledNumber label="lending.lent" value={lent} />
                        <LabelledNumber label="lending.borrowed" value={borrowed} />
                      </DotSeparatedLines>
                    }
                  />
                ))}
              </AuditPanel>
            </Section>
          )}
          <DueList {...lending} />
        </Column>
        <Column>
          <PeopleList {...lending} />
          <EntryList {...lending} />
        </Column>
      </Columns>
    </>
  )
}

/**
 * The field names are built from the direction: lent reads lent, lent_count and previous_lent, and
 * borrowed likewise. Renaming one of these fields in the contract breaks this pattern, which the
 * type checker notices thanks to "as const". The voided figure is a count, so it is turned into
 * plain text instead of being formatted as an amount.
 */
const Totals = (totals: AuditLending['totals']) => (
  <div data-testid="lend-totals">
    <Figures>
      {(['lent', 'borrowed'] as const).map((direction) => (
        <AuditFigureTile
          key={direction}
          label={`audit.lend.${direction}`}
          help={`audit.lending.${direction}`}
          value={formatReportNumber(totals[direction])}
        >
          <DotSeparated>
            <InlineNumber>{totals[`${direction}_count`]}</InlineNumber>
            <LabelledNumber label="audit.lend.prev" value={totals[`previous_${direction}`]} />
          </DotSeparated>
        </AuditFigureTile>
      ))}
      <AuditFigureTile
        label="audit.lend.adjusted"
        help="audit.lending.adjusted"
        value={formatReportNumber(totals.adjusted_on_bills)}
      />
      <AuditFigureTile label="audit.lend.voided" help="audit.lending.voided" value={String(totals.voided)} />
    </Figures>
  </div>
)
