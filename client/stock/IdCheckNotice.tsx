import { ShieldAlert } from 'lucide-react'
import { useNavigate } from 'react-router'
import { minReasonLength } from '../../contract/reasons.ts'
import type { Device } from '../../contract/stock/devices.ts'
import type { Role } from '../../contract/users/users.ts'
import { useSession } from '../foundation/connection/session.ts'
import { ChipButton, ChoiceChips, Notice, TextField } from '../foundation/kit/index.ts'
import { currentTranslator } from '../foundation/text/translator.ts'

interface Props {
  unit: Pick<Device, 'id' | 'verification_status'>
  /** The reason for selling the unit anyway. */
  reason: string
  onReason: (reason: string) => void
}

/** Warns that a phone may be stolen, or that its seller wasn't checked yet. The user must enter a reason to sell it anyway. */
export function IdCheckNotice({ unit, reason, onReason }: Props) {
  const navigate = useNavigate()
  const isOwner = useSession(({ me }) => me?.user.role === 'owner')

  if (unit.verification_status === 'flagged') {
    return (
      <div data-part="check">
        <Notice
          tone="payable"
          icon={<ShieldAlert size={20} />}
          title="counter.flaggedSale"
          help="sale.flagged"
        >
          {isOwner && (
            <TextField
              label="sale.override"
              help="sale.override"
              maxLength={500}
              value={reason}
              onChange={onReason}
            />
          )}
        </Notice>
      </div>
    )
  }
  if (unit.verification_status !== 'pending') return null
  return (
    <div data-part="check">
      <Notice icon={<ShieldAlert size={20} />} title="counter.pendingSale" help="sale.pendingCheck">
        <div className="flex flex-wrap gap-2">
          <ChipButton text="counter.checkNow" onClick={() => navigate(`/stock/${unit.id}/verify`)} />
          <ChoiceChips
            options={[{ value: true, text: 'counter.skipAndSell' }]}
            value={reason !== ''}
            onChange={() => onReason(reason ? '' : currentTranslator()('purchase.skipReason'))}
          />
        </div>
      </Notice>
    </div>
  )
}

/**
 * Whether this user may sell the unit with the entered reason. Anybody may skip a pending ID check, but only the owner may sell a
 * phone that is flagged as stolen.
 */
export const maySellDespiteIdCheck = (
  { verification_status }: Pick<Device, 'verification_status'>,
  reason: string,
  role: Role | undefined,
) =>
  verification_status === 'flagged'
    ? role === 'owner' && reason.trim().length >= minReasonLength
    : verification_status !== 'pending' || reason.trim() !== ''
