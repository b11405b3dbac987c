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
  AuditLine,
  FactLines,
  formatReportNumber,
  LabelledNumber,
  NameWithNumber,
  NoRows,
  Num,
  NumberWithNoun,
  TitleWithCount,
  useAuditPeriodState,
} from '../frame/index.ts'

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
  if (!data) return <LoadState error={error} retry={refetch} />
  return (
    <>
      <Figures>
        {statuses.map(({ status, ...look }) => (
          <Figure
            key={status}
            {...look}
            label={`stock.verification.${status}`}
            value={formatReportNumber(data.in_stock[status] ?? 0)}
            note={
              <FactLines>
                {pick('audit.inv.inStock')}
                <LabelledNumber k="audit.inv.allTime" v={data.all_devices[status] ?? 0} />
              </FactLines>
            }
            onClick={() => navigate(`/stock?verification=${status}`)}
          />
        ))}
      </Figures>
      <AuditLine help="audit.stock.checksInPeriod">
        {pick('audit.inv.checksInPeriod')}:
        <FactLines>
          {Object.entries(data.checks_in_period).map(([status, count]) => (
            <LabelledNumber key={status} k={buildTextKey('stock.verification.', status)} v={count} />
          ))}
        </FactLines>
      </AuditLine>
      <section className="space-y-2">
        <TitleWithCount
          icon={<ShieldAlert />}
          title="audit.inv.bypasses"
          count={data.bypasses}
          help="audit.stock.bypasses"
        />
        <AuditLine help="audit.stock.unusual">{pick('audit.inv.skipsAreListed')}</AuditLine>
        {data.by_user.length ? (
          <CardList>
            {data.by_user.map((user, index) => (
              <Skipper key={index} {...user} />
            ))}
          </CardList>
        ) : (
          <NoRows />
        )}
      </section>
      <VirtualRows rows={data.rows} keyOf={(_, index) => index} empty="audit.inv.noBypass">
        {(skip) => (
          <ListRow
            wrap
            title={<NameWithNumber name={skip.label} no={skip.imei1} />}
            sub={
              <FactLines>
                {skip.user_name}
                <Num>{formatDateTime(skip.at)}</Num>
                {skip.party_name}
                {skip.reason}
                {`${pick('audit.inv.was')} ${pick(`stock.verification.${skip.previous}`)}`}
              </FactLines>
            }
            onClick={() => navigate(`/stock/${skip.device_id}`)}
          />
        )}
      </VirtualRows>
    </>
  )
}

const Skipper = (user: AuditVerification['by_user'][number]) => (
  <ListRow
    wrap
    title={
      <>
        {user.user_name} {user.unusual && <Badge text="audit.inv.unusual" tone="bad" />}
      </>
    }
    sub={
      <FactLines>
        <NumberWithNoun k="audit.inv.skipped" v={user.bypasses} />
        {user.flagged_bypassed > 0 && (
          <b className="text-payable">
            <NumberWithNoun k="audit.inv.flagged" v={user.flagged_bypassed} />
          </b>
        )}
        <NumberWithNoun k="unit.boughtWord" v={user.intakes} />
        {user.share !== null && <Num>{`${user.share}%`}</Num>}
      </FactLines>
    }
  />
)
