import { useState } from 'react'
import type { Party } from '../../../../contract/parties.ts'
import type { Purchase } from '../../../../contract/trade/purchases.ts'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import { DeleteBlockers, DeleteWarning } from '../../../foundation/corrections/index.ts'
import { BottomSheet, Form, SaveButton, Text, TextField } from '../../../foundation/kit/index.ts'
import { PartyPicker } from '../../../parties/PartyPicker.tsx'

export interface SheetProps {
  purchase: Purchase
  onClose: () => void
}

export function DeleteSheet({ purchase: { id }, onClose }: SheetProps) {
  const [reason, setReason] = useState('')
  const remove = useShopMutation('POST', () => `/api/v1/purchases/${id}/void`)
  return (
    <BottomSheet open onClose={onClose} title="common.void">
      <Form onSubmit={() => remove.mutate({ reason }, { onSuccess: onClose })}>
        <DeleteBlockers kind="purchase" id={id} open onGo={onClose} />
        <DeleteWarning kind="purchase" />
        <TextField
          label="common.reason"
          help="void"
          minLength={3}
          maxLength={300}
          value={reason}
          onChange={setReason}
        />
        <SaveButton
          write={remove}
          variant="danger"
          text="common.confirm"
          disabled={reason.trim().length < 3}
        />
      </Form>
    </BottomSheet>
  )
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
        <Text text="purchase.fix.partyHint" tone="muted" />
        <PartyPicker label="purchase.fix.partyNew" value={party} onChange={setParty} />
        <FixReason value={reason} onChange={setReason} />
        <SaveButton write={move} disabled={!isReady} />
      </Form>
    </BottomSheet>
  )
}

export const FixReason = (field: { value: string; onChange: (reason: string) => void }) => (
  <TextField label="common.reason" help="purchase.fixReason" maxLength={200} {...field} />
)
