import { useNavigate, useParams } from 'react-router'
import type { RepairLab, TripOfLab } from '../../../contract/repairs/labs.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { ExportButtons } from '../../foundation/documents/index.ts'
import { formatWhole, withCurrency } from '../../foundation/format/index.ts'
import {
  Badge,
  Button,
  Column,
  Columns,
  DotSeparated,
  Figure,
  ListRow,
  LoadStatePage,
  PageHeader,
  Section,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { LtrText, WholeNumber } from '../record.tsx'
import { amountOwedTo, formatRepairSuccessRate, TripDates, tripStatusText } from './trips.tsx'

/** Returns the label, help term and value of each figure. */
const listLabFigures = (lab: RepairLab) =>
  [
    ['rlab.sent', 'rlab.sent', lab.sent],
    ['rlab.atLabShort', 'rlab.atLabShort', lab.at_lab],
    ['rlab.lateShort', 'rlab.late', lab.late],
    ['rlab.o.fixed', 'rlab.fixed', lab.fixed],
    ['rlab.o.not_fixed', 'rlab.notFixed', lab.not_fixed],
    ['rlab.fixRate', 'rlab.fixRate', formatRepairSuccessRate(lab)],
    ['rlab.avgDays', 'rlab.avgDays', lab.avg_days ?? '—'],
    ['rlab.charges', 'rlab.charges', formatWhole(lab.cost)],
    ['rlab.paidSpot', 'rlab.paidNow', formatWhole(lab.paid_now)],
  ] as const

export function LabDetailPage() {
  const { id = '' } = useParams()
  const navigate = useNavigate()
  const { data: lab, error, refetch } = useShopQuery(`/api/v1/repairs/labs/${id}`)
  if (!lab) return <LoadStatePage title="rlab.labs" error={error} retry={refetch} />
  return (
    <div className="space-y-4">
      <PageHeader
        title={{ en: lab.name }}
        help="rlab.labPage"
        right={
          <ExportButtons
            compact
            formats={['pdf', 'xlsx']}
            path={`/api/v1/repairs/labs/report?lab_id=${id}`}
            name={`lab-${lab.name}`}
          />
        }
      />
      <Columns>
        <Column isSticky>
          <Figure
            isMain
            tone="repair"
            label="rlab.owe"
            help="rlab.owe"
            value={withCurrency(formatWhole(amountOwedTo(lab)))}
            note={
              <DotSeparated>
                {lab.phone && <LtrText>{lab.phone}</LtrText>}
                {lab.address && <bdi>{lab.address}</bdi>}
              </DotSeparated>
            }
          />
          <Button
            type="button"
            full
            variant="secondary"
            size="md"
            text="rlab.khata"
            onClick={() => navigate(`/parties/${id}`)}
          />
          <div className="grid three-across gap-2">
            {listLabFigures(lab).map(([label, help, value]) => (
              <Figure key={label} label={label} help={help} value={String(value)} />
            ))}
          </div>
        </Column>
        <Column>
          <Section title="rlab.trips" help="rlab.trips">
            <VirtualRows rows={lab.trips} empty="rlab.noTrips" keyOf={(trip) => trip.id}>
              {(trip) => <TripRow trip={trip} onOpen={() => navigate(`/repairs/${trip.job_id}`)} />}
            </VirtualRows>
          </Section>
        </Column>
      </Columns>
    </div>
  )
}

function TripRow({ trip, onOpen }: { trip: TripOfLab; onOpen: () => void }) {
  const { pick } = useUiLanguage()
  const atLabTone = trip.late ? 'bad' : 'warn'
  const tone = trip.status === 'at_lab' ? atLabTone : trip.outcome === 'fixed' ? 'ok' : 'muted'
  return (
    <ListRow
      wrap
      title={[trip.device_desc, trip.customer_name].filter(Boolean).join(' · ')}
      sub={
        <DotSeparated>
          <LtrText>{trip.job_no}</LtrText>
          <TripDates trip={trip} />
          {`${trip.days} ${pick('audit.days', trip.days)}`}
          {trip.problem && <bdi>{trip.problem}</bdi>}
        </DotSeparated>
      }
      right={
        <span className="flex flex-col items-end gap-1">
          <Badge text={tripStatusText(trip)} tone={tone} />
          {trip.final_cost > 0 && <WholeNumber value={trip.final_cost} />}
        </span>
      }
      onClick={onOpen}
    />
  )
}
