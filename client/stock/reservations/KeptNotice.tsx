import { Bookmark } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { Device } from '../../../contract/stock/devices.ts'
import { ChipButton, Notice, Text } from '../../foundation/kit/index.ts'
import { KeptBadge } from '../list/DeviceRow.tsx'

/** The unit waits for another customer than this one. */
export const isKeptFrom = ({ reserved_party_id }: Device, partyId: string | undefined) =>
  reserved_party_id !== null && reserved_party_id !== partyId

/** Stands in the way before the deal is done, not after it. */
export function KeptNotice({ unit }: { unit: Device }) {
  const navigate = useNavigate()
  return (
    <div data-part="kept">
      <Notice tone="payable" icon={<Bookmark size={20} />}>
        <KeptBadge unit={unit} />
        <Text text="reserve.releaseFirst" tone="inherit" />
        <ChipButton text="ret.d.open" onClick={() => navigate(`/stock/${unit.id}`)} />
      </Notice>
    </div>
  )
}
