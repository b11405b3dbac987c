import type { LabTrip, RepairLab } from '../../../contract/repairs/labs.ts'
import { formatDate } from '../../foundation/format/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { LtrText } from '../record.tsx'

export const tripStatusText = ({ status, outcome }: LabTrip): TextValue =>
  outcome ? `rlab.o.${outcome}` : status === 'cancelled' ? 'rlab.cancelled' : 'rlab.atLabShort'

/** A narrow row breaks the line between the two dates. */
export const TripDates = ({ trip: { sent_on, back_on } }: { trip: LabTrip }) => (
  <bdi dir="ltr">
    <LtrText>{formatDate(sent_on)}</LtrText>
    {back_on && (
      <>
        {' → '}
        <LtrText>{formatDate(back_on)}</LtrText>
      </>
    )}
  </bdi>
)

export const amountOwedTo = ({ balance }: RepairLab) => Math.max(0, -balance)

export const formatRepairSuccessRate = ({ fix_rate }: RepairLab) => (fix_rate === null ? '—' : `${fix_rate}%`)
