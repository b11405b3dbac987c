import { useState } from 'react'
import type { Party } from '../../../../contract/parties.ts'
import { minCorrectionReasonLength } from '../../../../contract/reasons.ts'
import type { Purchase } from '../../../../contract/trade/purchases.ts'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import { RefusalBlockers } from '../../../foundation/corrections/index.ts'
import { BottomSheet, Form, SaveButton, Text, TextField, useReason } from '../../../foundation/kit/index.ts'
import { PartyPicker } from '../../../parties/PartyPicker.tsx'

export interface SheetProps {
  purchase: Purchase
  onClose: () => void
}

export function ChangeSellerSheet({ purchase, onClose }: SheetProps) {
  const [newSeller, setNewSeller] = useState<Party | null>(null)
  const { reason, isMissing: isReasonMissing, field: reasonField } = useReason(minCorrectionReasonLength)
  const changeSeller = useShopMutation('POST', () => `/api/v1/purchases/${purchase.id}/party`)
  const isReady = newSeller && newSeller.id !== purchase.party_id && !isReasonMissing
  return (
    <BottomSheet open onClose={onClose} title="purchase.fix.partyTitle">
      <Form onSubmit={() => changeSeller.mutate({ party_id: newSeller!.id, reason }, { onSuccess: onClose })}>
        <Text text="purchase.fix.partyHint" tone="muted" />
        <PartyPicker label="purchase.fix.partyNew" value={newSeller} onChange={setNewSeller} />
        <TextField {...reasonField} help="purchase.fixReason" />
        <RefusalBlockers error={changeSeller.error} />
        <SaveButton mutation={changeSeller} disabled={!isReady} />
      </Form>
    </BottomSheet>
  )
}
