/*
 * Shows how devices stand by verification status and who skipped checks. One request, built from
 * the audit period, feeds the whole tab, so the figures, the totals and both lists come from the
 * same answer. The lists go from coarse to fine: first the skipped checks summed for each user,
 * then the single cases, where a click opens the device in the stock pages.
 */
import { ShieldAlert } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { AuditVerification } from '../../../../contract/reports/audit-goods.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { formatDateTime } from '../../../foundation/format/index.ts'
import {
  Badge,
  CardList,
  Figure,
  Figures,
  ListRow,
  LoadState,
  VirtualRows,
} from '../../../foundation/kit/index.ts'
import { buildTextKey } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  DotSeparatedLines,
  InlineNumber,
  LabelledNumber,
  MutedLine,
  NameWithNumber,
  NoRows,
  NumberWithNoun,
  TitleWithCount,
  useAuditPeriodState,
} from '../frame/index.ts'

/**
 * The order here is the order of the figures. `status` serves as React key, as lookup key in the
 * server's counts and as the end of the text key, so it must match in these places. `tone` and
 * `help` are spread into `Figure` unchanged.
 */
const statuses = [
  { status: 'clear', tone: 'ok', help: 'audit.stock.ver.clear' },
  { status: 'pending', tone: 'receivable', help: 'audit.stock.ver.pending' },
  { status: 'flagged', tone: 'payable', help: 'audit.stock.ver.flagged' },
  { status: 'not_required', tone: 'ok', help: 'audit.stock.ver.notRequired' },
] as const

export function IdChecksTab() {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const { query } = useAuditPeriodState()
  const { data, error, refetch } = useShopQuery(`/api/v1/shop-audit/verification?${query}`)
  // Covers both a request that is still running and one that has failed. The hooks stand above
  // this return because React needs them in the same order on each render.
  if (!data) return <LoadState error={error} retry={refetch} />
  // A status that is missing from `in_stock` or `all_devices` shows as 0, but the line of checks
  // in the period lists just the statuses that the server sent.
  return (
    <>
      <Figures>
        {statuses.map(({ status, ...figureProps }) => (
          <Figure
            key={status}
            {...figureProps}
            label={`stock.verification.${status}`}
            value={String(data.in_stock[status] ?? 0)}
            note={
              <DotSeparatedLines>
                {pick('audit.inv.inStock')}
                <LabelledNumber label="audit.inv.allTime" value={data.all_devices[status] ?? 0} />
              </DotSeparatedLines>
            }
          />
        ))}
      </Figures>
      <MutedLine help="audit.stock.checksInPeriod">
        {pick('audit.inv.checksInPeriod')}:
        <DotSeparatedLines>
          {Object.entries(data.checks_in_period).map(([status, count]) => (
            <LabelledNumber key={status} label={buildTextKey('stock.verification.', status)} value={count} />
          ))}
        </DotSeparatedLines>
      </MutedLine>
      <section className="space-y-2">
        <TitleWithCount
          icon={<ShieldAlert />}
          title="audit.inv.bypasses"
          count={data.bypasses}
          help="audit.stock.bypasses"
        />
        <MutedLine help="audit.stock.unusual">{pick('audit.inv.bypassHint')}</MutedLine>
        {data.by_user.length ? (
          <CardList>
            {data.by_user.map((user, index) => (
              <SkippedChecksOfUser key={index} {...user} />
            ))}
          </CardList>
        ) : (
          <NoRows />
        )}
      </section>
      <VirtualRows rows={data.rows} keyOf={(_, index) => index} empty="audit.inv.noBypass">
        {(skippedCheck) => (
          <ListRow
            wrap
            title={<NameWithNumber name={skippedCheck.label} no={skippedCheck.imei1} />}
            sub={
              <DotSeparatedLines>
                {skippedCheck.user_name}
                <InlineNumber>{formatDateTime(skippedCheck.at)}</InlineNumber>
                {skippedCheck.party_name}
                {skippedCheck.reason}
                {`${pick('audit.inv.was')} ${pick(`stock.verification.${skippedCheck.previous}`)}`}
              </DotSeparatedLines>
            }
            onClick={() => navigate(`/stock/${skippedCheck.device_id}`)}
          />
        )}
      </VirtualRows>
    </>
  )
}

/**
 * The server decides who is `unusual`; there is no threshold here. The flagged count appears only
 * above 0, while the share is left out only for null: a share of 0 still shows as "0%". With 5
 * bypasses, 0 flagged, 20 intakes and a share of 25, the line holds 5, 20 and "25%".
 */
const SkippedChecksOfUser = (user: AuditVerification['by_user'][number]) => (
  <ListRow
    wrap
    title={
      <>
        {user.user_name} {user.unusual && <Badge text="audit.inv.unusual" tone="bad" />}
      </>
    }
    sub={
      <DotSeparatedLines>
        <NumberWithNoun label="audit.inv.skipped" value={user.bypasses} />
        {user.flagged_bypassed > 0 && (
          <b className="text-payable">
            <NumberWithNoun label="stock.verification.flagged" value={user.flagged_bypassed} />
          </b>
        )}
        <NumberWithNoun label="audit.inv.intakes" value={user.intakes} />
        {user.share !== null && <InlineNumber>{`${user.share}%`}</InlineNumber>}
      </DotSeparatedLines>
    }
  />
)
