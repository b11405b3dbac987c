/*
 * Loads the ages of the stock once and shows them as bars and chips by band, as alerts and as a
 * list of units. The chosen band belongs to the parent: the tab reports taps and gets the band
 * back as a prop. The band filters only the list, from rows already loaded, so the bars, chips and
 * alerts continue to cover all units.
 */
import { TriangleAlert } from 'lucide-react'
import { Link, useNavigate } from 'react-router'
import { formatAgeBand } from '../../../../contract/reports/age-bands.ts'
import type { AuditAgeing, AuditAlertKind, StockAgeBand } from '../../../../contract/reports/audit-goods.ts'
import { BarChart } from '../../../foundation/charts/index.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { useSession } from '../../../foundation/connection/session.ts'
import { formatDate } from '../../../foundation/format/index.ts'
import {
  Badge,
  Card,
  ChoiceChips,
  HelpButton,
  ListRow,
  LoadState,
  VirtualRows,
} from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../../help/terms.ts'
import {
  DotSeparatedLines,
  formatReportMoney,
  formatReportNumber,
  InlineNumber,
  isolateLtr,
  LabelledNumber,
  MutedLine,
  NameWithNumber,
  NumberWithNoun,
  ShortList,
  TitleWithCount,
} from '../frame/index.ts'

interface Props {
  /** The selected age band, such as 31 to 60 days. The list shows only its units. `undefined`: all units. */
  band: StockAgeBand | undefined
  /**
   * Also called for the band that is already chosen. The parent then clears the choice, so a
   * second tap shows all units again.
   */
  onBandTap: (tapped: StockAgeBand) => void
}

/** Lists the units in stock by age. If the user has chosen a band, such as 31 to 60 days, only its units are listed. */
export function AgeingTab({ band, onBandTap }: Props) {
  const { pick } = useUiLanguage()
  // The path contains neither a period nor the band, so the same response serves every choice of
  // band.
  const { data, error, refetch } = useShopQuery('/api/v1/shop-audit/inventory/ageing')
  if (!data) return <LoadState error={error} retry={refetch} />
  return (
    <>
      <MutedLine>{pick('audit.inv.ageHint')}</MutedLine>
      <Bands {...data} band={band} onBandTap={onBandTap} />
      {data.alerts.length > 0 && <Alerts alerts={data.alerts} />}
      <VirtualRows
        rows={band ? data.rows.filter((unit) => unit.band === band) : data.rows}
        keyOf={(unit) => unit.device_id}
        empty="common.nothingFound"
      >
        {(unit) => <AgedUnit unit={unit} />}
      </VirtualRows>
    </>
  )
}

/**
 * Receives the response and the tab's own props merged into one object. The chosen band is renamed
 * because `band` is also the name of the field in each entry of `bands`. Bars and chips call the
 * same handler, so tapping either has the same effect. The link to the thresholds is offered to
 * the owner only.
 */
function Bands({ bands, band_edges, band: chosenBand, onBandTap }: AuditAgeing & Props) {
  const { pick, cls } = useUiLanguage()
  const isOwner = useSession((session) => session.me?.user.role === 'owner')
  // Chart and chips are both built from this array, so their labels and counts can't differ. The
  // index links a band to its edges, so `bands` must keep its order: sorting or filtering it first
  // would put wrong day ranges on the labels. The range is isolated to keep it from being
  // reordered within Urdu text. The hint is the value at cost or, if the cost is `null`, at the
  // asking price; a cost of 0 is kept.
  const bars = bands.map(({ band, count, cost, asking }, index) => ({
    key: band,
    label: `${pick(`audit.band.${band}`)} ${isolateLtr(formatAgeBand(band_edges, index))}`,
    value: count,
    hint: formatReportMoney(cost ?? asking),
  }))
  return (
    <Card title="audit.inv.ageing" help="audit.stock.bands">
      <BarChart data={bars} empty="common.nothingFound" onTap={({ key }) => onBandTap(key)} />
      <ChoiceChips
        options={bars.map(({ key, label, value }) => ({
          value: key,
          text: { en: `${label} · ${value}` },
          help: `audit.stock.band.${key}` as const,
        }))}
        value={chosenBand}
        onChange={onBandTap}
      >
        {isOwner && (
          <span className="flex items-center">
            <Link
              to="/more/settings"
              className={`inline-flex min-h-11 items-center px-1 font-semibold underline ${cls('sm')}`}
            >
              {pick('audit.inv.thresholds')}
            </Link>
            <HelpButton term="audit.stock.thresholds" size="sm" />
          </span>
        )}
      </ChoiceChips>
    </Card>
  )
}

/**
 * A full `Record`, so a new kind of alert doesn't compile until it has a help text. `Alerts`
 * relies on this and looks up the term without a fallback.
 */
const alertHelp: Record<AuditAlertKind, HelpTerm> = {
  dead_stock: 'audit.stock.alert.deadStock',
  high_value_slow: 'audit.stock.alert.highValueSlow',
  low_margin: 'audit.stock.alert.lowMargin',
  missing_cost: 'audit.stock.alert.missingCost',
  missing_asking: 'audit.stock.alert.missingAsking',
  verification_pending: 'audit.stock.alert.verificationPending',
  verification_flagged: 'audit.stock.alert.verificationFlagged',
  repeat_returns: 'audit.stock.alert.repeatReturns',
}

/**
 * The same unit can have several alerts, so the key joins the kind and the unit: `dead_stock d1`
 * and `low_margin d1` are different rows. With the unit alone, React would get duplicate keys.
 * Cost and margin are left out only if they are `null`, so a margin of 0 appears as "0%", while 0
 * returns are not mentioned.
 */
function Alerts({ alerts }: Pick<AuditAgeing, 'alerts'>) {
  const navigate = useNavigate()
  return (
    <section data-testid="stock-alerts" className="space-y-2">
      <TitleWithCount
        icon={<TriangleAlert />}
        title="audit.inv.alerts"
        count={alerts.length}
        help="audit.stock.alerts"
      />
      <ShortList rows={alerts} initialCount={30} keyOf={({ kind, device_id }) => `${kind} ${device_id}`}>
        {({ kind, device_id, label, imei1, days, cost, margin_pct, times, supplier }) => (
          <ListRow
            wrap
            title={
              <>
                <Badge
                  text={`audit.alert.${kind}`}
                  tone={kind === 'dead_stock' || kind === 'verification_flagged' ? 'bad' : 'warn'}
                />{' '}
                <NameWithNumber name={label} no={imei1} />
              </>
            }
            sub={
              <DotSeparatedLines>
                <NumberWithNoun label="audit.days" value={days} />
                {cost !== null && <LabelledNumber label="audit.atCost" value={cost} />}
                {margin_pct !== null && <InlineNumber>{`${margin_pct}%`}</InlineNumber>}
                {/* How often customers have returned the unit. */}
                {times > 0 && <InlineNumber>{`×${times}`}</InlineNumber>}
                {supplier}
              </DotSeparatedLines>
            }
            actions={<HelpButton term={alertHelp[kind]} />}
            onClick={() => navigate(`/stock/${device_id}`)}
          />
        )}
      </ShortList>
    </section>
  )
}

/**
 * The prices on the right shrink with what is known. A cost of 40,000, an asking price of 50,000
 * and a `margin_pct` of 20 give "40,000 → 50,000 (20%)"; if cost and margin are `null`, only
 * "50,000" remains. The margin is taken from the row and not calculated here.
 */
function AgedUnit({ unit }: { unit: AuditAgeing['rows'][number] }) {
  const { pick, cls } = useUiLanguage()
  const navigate = useNavigate()
  // Only a pending or flagged check is mentioned in the row. Any other status adds nothing, so the
  // text appears just where something is still open.
  const { cost, margin_pct, verification_status: idCheck } = unit
  return (
    <ListRow
      wrap
      title={<NameWithNumber name={unit.label} no={unit.imei1} />}
      sub={
        <DotSeparatedLines>
          {pick(`stock.condition.${unit.condition}`)}
          {pick(`stock.pta.${unit.pta_status}`)}
          {unit.supplier}
          <InlineNumber>{formatDate(unit.intake_date)}</InlineNumber>
          {(idCheck === 'pending' || idCheck === 'flagged') && pick(`stock.verification.${idCheck}`)}
        </DotSeparatedLines>
      }
      right={
        <span className="flex max-w-28 flex-col items-end text-end @xl/list:max-w-none">
          <b className={cls('sm')}>
            <NumberWithNoun label="audit.days" value={unit.days} />
          </b>
          <span className="number text-xs text-muted">
            {cost !== null && `${formatReportNumber(cost)} → `}
            {formatReportNumber(unit.asking)}
            {margin_pct !== null && ` (${margin_pct}%)`}
          </span>
        </span>
      }
      onClick={() => navigate(`/stock/${unit.device_id}`)}
    />
  )
}
