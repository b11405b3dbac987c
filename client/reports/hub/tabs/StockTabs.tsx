/*
 * Shows the stock in two ways: as one figure per age bucket, and as one card per type of goods
 * with a line of totals below. Both tabs return LoadState until their query has data, so the code
 * after that reads the answer without checks. A cost or value of null is left out along with its
 * label and separator, whereas 0 is still shown. The totals come from the answer itself and aren't
 * added up from the cards.
 */
import type { AgeBucket, StockByType } from '../../../../contract/reports/tabs.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { formatWhole, withCurrency } from '../../../foundation/format/index.ts'
import { Card, Figure, Figures, LoadState, type Tone } from '../../../foundation/kit/index.ts'
import { fillIn } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { InlineNumber, RowFigure } from '../../books/figures.tsx'

/**
 * The keys must match the bucket names of the server exactly. A bucket without an entry here gives
 * undefined, so its figure gets no tone.
 */
const ageTones: Partial<Record<AgeBucket['bucket'], Tone>> = { '31-60': 'khata', '60+': 'expense' }

export function StockAgeTab() {
  const { pick } = useUiLanguage()
  const { data, error, refetch } = useShopQuery('/api/v1/reports/stock-ageing')
  if (!data) return <LoadState error={error} retry={refetch} />
  // The label is filled in two steps: the template literal adds the translated word and leaves the
  // double braces alone, then `fillIn` replaces them. With "days" as the word, "{{bucket}} days"
  // becomes "31-60 days" for the bucket 31-60.
  return (
    <Figures>
      {data.map(({ bucket, count, value }) => (
        <Figure
          key={bucket}
          // `fillIn` isolates the range of days, such as 16-30. Otherwise its two numbers would change places in Urdu.
          label={{ en: fillIn(`{{bucket}} ${pick('counter.days')}`, { bucket }) }}
          help="report.ageBucket"
          tone={ageTones[bucket]}
          value={formatWhole(count)}
          note={value !== null && <InlineNumber>{withCurrency(formatWhole(value))}</InlineNumber>}
        />
      ))}
    </Figures>
  )
}

export function StockTypesTab() {
  const { pick, cls } = useUiLanguage()
  const { data, error, refetch } = useShopQuery('/api/v1/reports/stock-by-type')
  if (!data) return <LoadState error={error} retry={refetch} />
  // The total has its own cost, which is checked for null apart from the cost of the single types.
  const { count, cost, retail } = data.total
  return (
    <>
      {data.types.map((type) => (
        <TypeCard key={type.category} type={type} />
      ))}
      <p className={`text-muted ${cls('md')}`}>
        {pick('devx.types.count')}: <InlineNumber>{formatWhole(count)}</InlineNumber>
        {cost !== null && (
          <>
            {' · '}
            {pick('devx.types.cost')}: <InlineNumber>{formatWhole(cost)}</InlineNumber>
          </>
        )}
        {' · '}
        {pick('devx.types.retail')}: <InlineNumber>{formatWhole(retail)}</InlineNumber>
      </p>
    </>
  )
}

/**
 * The category is both the React key in the list and the end of the title's text key, so a new
 * category needs a text under `devcat.`.
 */
function TypeCard({ type }: { type: StockByType['types'][number] }) {
  const { ur, pick } = useUiLanguage()
  // The number of units whose locks (such as iCloud) weren't checked, and the number of locked units, shown as "3 / 1". In Urdu,
  // the order is reversed to match the label.
  const lockCounts = [type.lock_unchecked, type.lock_failed]
  // The list is copied before it is reversed, because `reverse` changes an array in place. The
  // tone looks at both counts: 0 and 1 give payable, while 0 and 0 give no tone.
  return (
    <Card
      title={`devcat.${type.category}`}
      right={<RowFigure className="text-xl">{formatWhole(type.count)}</RowFigure>}
    >
      <Figures columns={3}>
        {type.cost !== null && (
          <Figure label="devx.types.cost" help="report.typeCost" value={formatWhole(type.cost)} />
        )}
        <Figure label="devx.types.retail" help="report.typeRetail" value={formatWhole(type.retail)} />
        <Figure label="devx.types.used" help="report.typeUsed" value={formatWhole(type.used)} />
        <Figure label="devx.types.nonPta" help="report.typeNonPta" value={formatWhole(type.non_pta)} />
        <Figure
          label={{ en: `${pick('devx.types.lockUnchecked')} / ${pick('devx.types.lockFailed')}` }}
          help="report.typeLock"
          tone={lockCounts.some(Boolean) ? 'payable' : undefined}
          value={(ur ? [...lockCounts].reverse() : lockCounts).join(' / ')}
        />
        <Figure label="devx.types.slow" help="report.typeSlow" value={formatWhole(type.slow_60d)} />
      </Figures>
    </Card>
  )
}
