/*
 * Edits the price as text and turns it into a number only for the comparison with the cost and for
 * the request. `useOwnerPin` wraps the request: it supplies the PIN field, the approval that is
 * sent along with the next save, and the state that the save button shows.
 */
import { useState } from 'react'
import { ApiError } from '../../../foundation/connection/requests.ts'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import {
  Alert,
  AmountField,
  BottomSheet,
  Form,
  SaveButton,
  TextField,
  useOwnerPin,
} from '../../../foundation/kit/index.ts'
import { PriceHintCard } from '../../units/PriceHintCard.tsx'
import type { DeviceSheetProps } from '../actions.ts'

/** Changes the asking price. If the server asks for the owner's PIN, a field for the PIN appears. */
export function AskingPriceSheet({ unit, onClose }: DeviceSheetProps) {
  const [price, setPrice] = useState(String(unit.asking_price ?? ''))
  const [reason, setReason] = useState('')
  const changeUnit = useShopMutation('PATCH', () => `/api/v1/devices/${unit.id}`)
  const { approval, field: pinField, write: requestState } = useOwnerPin(changeUnit, 'price.ownerPin')

  // An empty field shows no error. With a cost of 500, '450' shows the error and disables saving,
  // while '500' is accepted. A unit without a cost is compared with 0.
  const isBelowCost = price !== '' && Number(price) < (unit.cost_price ?? 0)
  const save = () =>
    changeUnit.mutate(
      {
        asking_price: Number(price),
        ...(reason && { asking_reason: reason }),
        ...approval,
      },
      { onSuccess: onClose },
    )
  // This refusal has its own alert in the form. Its error is therefore taken out of the state
  // passed to the save button, so that the button doesn't report it a second time.
  const isPriceChangeForbidden =
    changeUnit.error instanceof ApiError && changeUnit.error.code === 'approval_required'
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
          modelId={unit.model_id}
          storageId={unit.storage_id}
          condition={unit.condition}
          excludeDeviceId={unit.id}
          onUse={(suggestedPrice) => setPrice(String(suggestedPrice))}
        />
        <TextField
          label="confirm.reason"
          help="price.reason"
          maxLength={200}
          value={reason}
          onChange={setReason}
        />
        {pinField}
        {isPriceChangeForbidden && <Alert text="confirm.blocked" />}
        <SaveButton
          mutation={isPriceChangeForbidden ? { ...requestState, error: null } : requestState}
          disabled={isBelowCost}
        />
      </Form>
    </BottomSheet>
  )
}
