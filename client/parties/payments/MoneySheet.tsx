import { useState } from 'react'
import type { Direction } from '../../../contract/ledger/payments.ts'
import type { Party } from '../../../contract/parties.ts'
import { usePartyQuery } from '../../foundation/connection/reads.ts'
import { BottomSheet } from '../../foundation/kit/index.ts'
import { PartyPicker } from '../PartyPicker.tsx'
import { PaymentForm } from './PaymentForm.tsx'

interface Props {
  direction: Direction
  onClose: () => void
}

/** Money from or to anybody: first who, then how much. */
export function MoneySheet({ direction, onClose }: Props) {
  const [chosen, setChosen] = useState<Party | null>(null)
  // Read again after the payment: the balance beside the name must be the one on the receipt.
  const { data: party = chosen } = usePartyQuery(chosen?.id)
  return (
    <BottomSheet open onClose={onClose} title={direction === 'in' ? 'counter.gotMoney' : 'counter.gaveMoney'}>
      <div className="space-y-4">
        <PartyPicker label="party.name" value={party} onChange={setChosen} />
        {party && (
          <PaymentForm key={party.id} party={party} partyShown direction={direction} onDone={onClose} />
        )}
      </div>
    </BottomSheet>
  )
}
