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
  /** Why it is sold all the same. */
  reason: string
  onReason: (reason: string) => void
}

/** Stands in the way of a phone that may be stolen, or whose seller was not checked yet. */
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
              label="stock.whyAnyway"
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

/** Whether the reason lets this user sell it: a pending check anybody may skip, a phone that may be stolen sells only the owner. */
export const mayPassIdCheck = (
  { verification_status }: Pick<Device, 'verification_status'>,
  reason: string,
  role: Role | undefined,
) =>
  verification_status === 'flagged'
    ? role === 'owner' && reason.trim().length >= minReasonLength
    : verification_status !== 'pending' || reason.trim() !== ''
