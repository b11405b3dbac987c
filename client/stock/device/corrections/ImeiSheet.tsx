import { useState } from 'react'
import { minCorrectionReasonLength } from '../../../../contract/reasons.ts'
import { isImei } from '../../../../contract/stock/values.ts'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import {
  BottomSheet,
  Checkbox,
  Form,
  ImeiField,
  SaveButton,
  Text,
  TextField,
  useReason,
} from '../../../foundation/kit/index.ts'
import type { DeviceSheetProps } from '../actions.ts'

export function ImeiSheet({ d, onClose }: DeviceSheetProps) {
  // Begin with an empty field if the phone was bought locked and has a barcode instead of an IMEI.
  const [imei1, setImei1] = useState(isImei(d.imei1) ? d.imei1 : '')
  const [imei2, setImei2] = useState(d.imei2 ?? '')
  const [clear2, setClear2] = useState(false)
  const { reason, isMissing, field } = useReason(minCorrectionReasonLength)
  const correct = useShopMutation('POST', () => `/api/v1/devices/${d.id}/correct-imei`)

  const second = clear2 ? '' : imei2
  const isComplete = isImei(imei1) && (!second || isImei(second)) && !isMissing
  const save = () =>
    correct.mutate(
      {
        ...(imei1 !== d.imei1 && { imei1 }),
        ...(second && second !== d.imei2 && { imei2: second }),
        clear_imei2: clear2,
        reason,
      },
      { onSuccess: onClose },
    )
  return (
    <BottomSheet open onClose={onClose} title="stock.fixImei.title">
      <Form onSubmit={save}>
        <Text text="stock.fixImei.hint" tone="muted" />
        <ImeiField
          label="stock.imei"
          help="stock.fixImei"
          exclude={second}
          value={imei1}
          onChange={setImei1}
        />
        {!clear2 && (d.category === 'phone' || d.imei2) && (
          <ImeiField
            label="stock.imei2"
            help="device.imei2"
            second
            exclude={imei1}
            value={imei2}
            onChange={setImei2}
          />
        )}
        {d.imei2 && <Checkbox text="stock.fixImei.clear2" value={clear2} onChange={setClear2} />}
        <TextField {...field} help="stock.fixImeiReason" />
        <SaveButton write={correct} disabled={!isComplete} />
      </Form>
    </BottomSheet>
  )
}
