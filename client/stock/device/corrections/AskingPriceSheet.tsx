import { useState } from 'react'
import { ApiError } from '../../../foundation/connection/requests.ts'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import {
  Alert,
  AmountField,
  BottomSheet,
  Form,
  OwnerPinField,
  SaveButton,
  TextField,
} from '../../../foundation/kit/index.ts'
import { PriceHintCard } from '../../units/PriceHintCard.tsx'
import type { SheetProps } from '../actions.ts'

/** The shop's rule says who may change a price. The server tells when that takes the owner, or his PIN. */
export function AskingPriceSheet({ d, onClose }: SheetProps) {
  const [price, setPrice] = useState(String(d.asking_price ?? ''))
  const [reason, setReason] = useState('')
  const [pin, setPin] = useState('')
  // Kept beside the write, which forgets its error at each try: the PIN's field would go and lose the focus.
  const [pinRefusal, setPinRefusal] = useState<'pin_required' | 'pin_wrong' | null>(null)
  const change = useShopMutation('PATCH', () => `/api/v1/devices/${d.id}`)

  const isBelowCost = price !== '' && Number(price) < (d.cost_price ?? 0)
  const save = () =>
    change.mutate(
      {
        asking_price: Number(price),
        ...(reason && { asking_reason: reason }),
        ...(pin && { approval_pin: pin }),
      },
      {
        onSuccess: onClose,
        onError(error) {
          const code = codeOf(error)
          if (code === 'pin_required') setPinRefusal('pin_required')
          if (code === 'pin_wrong') setPinRefusal('pin_wrong')
        },
      },
    )
  const refused = codeOf(change.error)
  const isToldAbove = ['pin_required', 'pin_wrong', 'approval_required'].includes(refused)
  return (
    <BottomSheet open onClose={onClose} title="stock.changePrice">
      <Form onSubmit={save}>
        <AmountField
          label="stock.asking"
          help="asking"
          value={price}
          onChange={setPrice}
          {...(isBelowCost && { error: 'field.askingBelowCost' })}
        />
        <PriceHintCard
          modelId={d.model_id}
          storageId={d.storage_id}
          condition={d.condition}
          excludeDeviceId={d.id}
          onUse={(suggested) => setPrice(String(suggested))}
        />
        <TextField
          label="confirm.reason"
          help="price.reason"
          maxLength={200}
          value={reason}
          onChange={setReason}
        />
        {pinRefusal && (
          <OwnerPinField
            help="price.ownerPin"
            wasWrong={pinRefusal === 'pin_wrong'}
            value={pin}
            onChange={setPin}
          />
        )}
        {refused === 'approval_required' && <Alert text="confirm.blocked" />}
        <SaveButton
          write={{ isPending: change.isPending, error: !isToldAbove && change.error }}
          disabled={isBelowCost}
        />
      </Form>
    </BottomSheet>
  )
}

const codeOf = (error: unknown) => (error instanceof ApiError ? error.code : '')
