import { Check, X } from 'lucide-react'
import { useState } from 'react'
import { Link, useNavigate } from 'react-router'
import type { LabTrip } from '../../../contract/repairs/labs.ts'
import type { RepairJob } from '../../../contract/repairs/repairs.ts'
import { repairStage } from '../../../contract/repairs/values.ts'
import { formatDate, formatMoney } from '../../foundation/format/index.ts'
import {
  BottomBar,
  Button,
  CardList,
  DotSeparated,
  ListRow,
  Notice,
  Section,
  Text,
  tints,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { CallButton, LtrText, WholeNumber } from '../record.tsx'
import { BackFromLabSheet, CancelTripSheet, SendToLab } from './TripSheets.tsx'
import { TripDates, tripStatusText } from './trips.tsx'

/** Shows at which lab the phone is now, and the labs where it was before. */
export function LabPanel({ repair }: { repair: RepairJob }) {
  const pastTrips = repair.trips.filter(({ status }) => status !== 'at_lab')
  return (
    <>
      {repair.at_lab && <CurrentTrip repairId={repair.id} trip={repair.at_lab} />}
      {!repair.at_lab && repairStage(repair.status) !== 'given' && <SendToLab repairId={repair.id} />}
      {pastTrips.length > 0 && (
        <Section title="rlab.trips" help="rlab.trips">
          <CardList>
            {pastTrips.map((trip) => (
              <PastTrip key={trip.id} trip={trip} />
            ))}
          </CardList>
        </Section>
      )}
    </>
  )
}

function CurrentTrip({ repairId, trip }: { repairId: string; trip: LabTrip }) {
  const { pick } = useUiLanguage()
  const [sheet, setSheet] = useState<'backFromLab' | 'cancel' | null>(null)
  const sheetProps = { repairId, trip, onClose: () => setSheet(null) }
  return (
    <>
      <Notice title="rlab.atLab" help="rlab.atLab" tone={trip.late ? 'payable' : 'repair'}>
        <div className="flex flex-wrap items-center justify-between gap-x-3">
          <Link
            to={`/repairs/labs/${trip.lab_party_id}`}
            className="min-w-0 flex-1 basis-40 py-2 text-lg font-bold underline"
          >
            <bdi>{trip.lab_name}</bdi>
          </Link>
          {trip.lab_phone && <CallButton phone={trip.lab_phone} />}
        </div>
        <p>
          <DotSeparated>
            <span>
              {pick('rlab.sentOn')} <LtrText>{formatDate(trip.sent_on)}</LtrText>
            </span>
            {`${trip.days} ${pick('audit.days', trip.days)}`}
            {trip.expected_back && (
              <span>
                {pick('rlab.expected')} <LtrText>{formatDate(trip.expected_back)}</LtrText>
              </span>
            )}
            {trip.quoted_cost > 0 && (
              <span>
                {pick('rlab.quoted')} <LtrText>{formatMoney(trip.quoted_cost)}</LtrText>
              </span>
            )}
          </DotSeparated>
        </p>
        {trip.problem && <Text text={{ en: trip.problem }} size="sm" />}
        {trip.late && <Text text="rlab.late" size="sm" tone="payable" bold />}
      </Notice>
      <BottomBar>
        <Button
          type="button"
          className="flex-1"
          size="md"
          text="rlab.back"
          onClick={() => setSheet('backFromLab')}
        />
        <Button
          type="button"
          variant="secondary"
          className="flex-1 px-2!"
          size="md"
          text="rlab.cancel"
          onClick={() => setSheet('cancel')}
        />
      </BottomBar>
      {sheet === 'backFromLab' && <BackFromLabSheet {...sheetProps} />}
      {sheet === 'cancel' && <CancelTripSheet {...sheetProps} />}
    </>
  )
}

function PastTrip({ trip }: { trip: LabTrip }) {
  const navigate = useNavigate()
  const { pick } = useUiLanguage()
  const isFixed = trip.outcome === 'fixed'
  return (
    <ListRow
      wrap
      icon={isFixed ? <Check size={18} /> : <X size={18} />}
      iconTone={tints[isFixed ? 'ok' : trip.outcome ? 'payable' : 'plain']}
      title={trip.lab_name}
      sub={
        <DotSeparated>
          <TripDates trip={trip} />
          {pick(tripStatusText(trip))}
        </DotSeparated>
      }
      right={trip.final_cost > 0 && <WholeNumber value={trip.final_cost} />}
      onClick={() => navigate(`/repairs/labs/${trip.lab_party_id}`)}
    />
  )
}
