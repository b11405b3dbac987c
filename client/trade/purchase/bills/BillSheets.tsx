import { useState } from 'react'
import type { Party } from '../../../../contract/parties.ts'
import type { Purchase } from '../../../../contract/trade/purchases.ts'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import { RefusalBlockers } from '../../../foundation/corrections/index.ts'
import { BottomSheet, Form, SaveButton, Text, TextField } from '../../../foundation/kit/index.ts'
import { PartyPicker } from '../../../parties/PartyPicker.tsx'

export interface SheetProps {
  purchase: Purchase
  onClose: () => void
}

/** The bill was entered under the wrong name. */
export function ChangeSellerSheet({ purchase, onClose }: SheetProps) {
  const [party, setParty] = useState<Party | null>(null)
  const [reason, setReason] = useState('')
  const move = useShopMutation('POST', () => `/api/v1/purchases/${purchase.id}/party`)
  const isReady = party && party.id !== purchase.party_id && reason.trim().length >= 2
  return (
    <BottomSheet open onClose={onClose} title="purchase.fix.partyTitle">
      <Form
        onSubmit={() => move.mutate({ party_id: party!.id, reason: reason.trim() }, { onSuccess: onClose })}
      >
        <Text
          text={
            purchase.lines.some(({ device_id }) => device_id)
              ? 'purchase.fix.partyHint'
              : 'goods.fixPartyHint'
          }
          tone="muted"
        />
        <PartyPicker label="purchase.fix.partyNew" value={party} onChange={setParty} />
        <FixReason value={reason} onChange={setReason} />
        <RefusalBlockers error={move.error} />
        <SaveButton write={move} disabled={!isReady} />
      </Form>
    </BottomSheet>
  )
}

export const FixReason = (field: { value: string; onChange: (reason: string) => void }) => (
  <TextField label="common.reason" help="purchase.fixReason" maxLength={200} {...field} />
)
