import { useState } from 'react'
import type { Direction } from '../../../contract/money/payments.ts'
import type { Party } from '../../../contract/parties.ts'
import { usePartyQuery } from '../../foundation/connection/reads.ts'
import { BottomSheet } from '../../foundation/kit/index.ts'
import { PartyPicker } from '../PartyPicker.tsx'
import { PaymentForm } from './PaymentForm.tsx'

interface Props {
  direction: Direction
  onClose: () => void
}

/** Enters a payment from or to any party: first the party, then the amount. */
export function PaymentSheet({ direction, onClose }: Props) {
  const [chosenParty, setChosenParty] = useState<Party | null>(null)
  // The party is loaded again after the payment, so that the balance beside his name is the same as on the receipt.
  const { data: party = chosenParty } = usePartyQuery(chosenParty?.id)
  return (
    <BottomSheet open onClose={onClose} title={direction === 'in' ? 'counter.gotMoney' : 'counter.gaveMoney'}>
      <div className="space-y-4">
        <PartyPicker label="party.name" value={party} onChange={setChosenParty} />
        {party && <PaymentForm key={party.id} party={party} direction={direction} onDone={onClose} />}
      </div>
    </BottomSheet>
  )
}
