import { Bookmark, Lock } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { Device } from '../../../contract/stock/devices.ts'
import { isSaleBlockedByLock } from '../../../contract/stock/values.ts'
import { ChipButton, Notice, Text } from '../../foundation/kit/index.ts'
import { ReservedBadge } from '../list/DeviceRow.tsx'
import { deviceTitle } from '../units/labels.ts'

/** Whether this customer can't buy the unit now: it is reserved for somebody else, or one of its locks is still on. */
export const isUnavailableTo = (unit: Device, partyId: string | undefined) =>
  (unit.reserved_party_id !== null && unit.reserved_party_id !== partyId) || isSaleBlockedByLock(unit)

/** Explains why the unit can't be sold now. */
export function UnavailableNotice({ unit }: { unit: Device }) {
  const navigate = useNavigate()
  const isLocked = isSaleBlockedByLock(unit)
  return (
    <div data-part="kept">
      <Notice tone="payable" icon={isLocked ? <Lock size={20} /> : <Bookmark size={20} />}>
        {isLocked ? (
          <>
            <bdi className="block font-bold">{deviceTitle(unit)}</bdi>
            <Text text="devx.lock.stillOn" tone="inherit" />
          </>
        ) : (
          <>
            <ReservedBadge unit={unit} />
            <Text text="reserve.releaseFirst" tone="inherit" />
          </>
        )}
        <ChipButton text="ret.d.open" onClick={() => navigate(`/stock/${unit.id}`)} />
      </Notice>
    </div>
  )
}
