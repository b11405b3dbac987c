import { ChevronDown, Route } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { Party } from '../../../contract/parties.ts'
import type { JourneyEvent } from '../../../contract/reports/parties.ts'
import { queryString, useShopQuery } from '../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { ExportButtons } from '../../foundation/documents/index.ts'
import { formatDate, formatWhole } from '../../foundation/format/index.ts'
import {
  Card,
  DateField,
  DotSeparated,
  HelpButton,
  ListRow,
  LoadState,
  Text,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { useToday } from '../../foundation/today.ts'
import { JourneyFigures } from './JourneyFigures.tsx'

/** Shows owners and managers all dealings with a party, up to today or an earlier day. */
export const PartyJourneySection = ({ party }: { party: Party }) =>
  useIsOwnerOrManager() && <Journey party={party} />

function Journey({ party }: { party: Party }) {
  const { pick, cls } = useUiLanguage()
  const today = useToday()
  const [typedDate, setTypedDate] = useState('')
  // Ignore incomplete dates: while a year is being typed, the field contains days such as 0020-03-01.
  const day = typedDate >= '1990' && typedDate <= today ? typedDate : ''
  const asOf = queryString({ as_of: day })
  const { data, error, refetch } = useShopQuery(`/api/v1/shop-audit/parties/${party.id}/journey${asOf}`)
  const renderDate = (date: string) => <span className="number whitespace-nowrap">{formatDate(date)}</span>
  return (
    <Card
      addsTitleToButtonNames
      title="audit.journey.title"
      icon={<Route size={22} />}
      help="party.journey"
      right={
        <ExportButtons
          path={`/api/v1/exports/parties/${party.id}/journey${asOf}`}
          name={`journey-${party.id.slice(0, 8)}`}
        />
      }
    >
      <div className="ms-auto w-fit">
        <DateField
          label="audit.asOf"
          help="common.asOf"
          max={today}
          value={typedDate || today}
          onChange={setTypedDate}
        />
      </div>
      {data ? (
        <>
          <div className={`flex items-center gap-1 text-muted ${cls('sm')}`}>
            <p>
              <DotSeparated>
                {data.first_transaction ? (
                  <span>
                    {pick('audit.journey.first')} {renderDate(data.first_transaction)}
                  </span>
                ) : (
                  pick('audit.journey.none')
                )}
                {data.last_transaction && (
                  <span>
                    {pick('audit.journey.last')} {renderDate(data.last_transaction)}
                  </span>
                )}
              </DotSeparated>
            </p>
            <HelpButton term="party.j.firstLast" size="sm" />
          </div>
          <JourneyFigures journey={data} isPast={Boolean(day)} />
          {data.timeline.length > 0 && <Timeline events={data.timeline} />}
        </>
      ) : (
        <LoadState error={error} retry={refetch} />
      )}
    </Card>
  )
}

/**
 * Returns the path of a document's page. A return is shown on the page of its bill, whose id is `ref_id`. A payment is shown alone
 * in the list of payments: an old one could hardly be found there, to correct it.
 */
function documentPath({ kind, id, ref_id }: JourneyEvent) {
  if (kind === 'sale' || kind === 'sale_return') return `/sales/${ref_id ?? id}`
  if (kind === 'purchase' || kind === 'purchase_return') return `/purchases/${ref_id ?? id}`
  return `/payments?id=${id}`
}

function Timeline({ events }: { events: JourneyEvent[] }) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const [isOpen, setOpen] = useState(false)
  return (
    <div className="space-y-2">
      <div className="flex items-center gap-1">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
          className="flex min-h-11 flex-1 items-center gap-2 rounded-control px-1 hover:bg-ground"
        >
          <ChevronDown
            size={18}
            className={`text-muted transition-transform ${isOpen ? 'rotate-180' : ''}`}
          />
          <Text text={{ en: `${pick('audit.journey.timeline')} (${events.length})` }} bold />
        </button>
        <HelpButton term="party.j.timeline" size="sm" />
      </div>
      {isOpen && (
        <VirtualRows rows={events} keyOf={({ id }) => id}>
          {(event) => (
            <ListRow
              wrap
              title={
                <DotSeparated>
                  {pick(`audit.journey.k.${event.kind}`)}
                  <span className="number whitespace-nowrap">{event.no}</span>
                </DotSeparated>
              }
              sub={
                <DotSeparated>
                  <span className="number whitespace-nowrap">{formatDate(event.date)}</span>
                  {event.devices.map(({ label }) => label).join(', ')}
                </DotSeparated>
              }
              right={<span className="number font-bold">{formatWhole(event.amount)}</span>}
              onClick={() => navigate(documentPath(event))}
            />
          )}
        </VirtualRows>
      )}
    </div>
  )
}
