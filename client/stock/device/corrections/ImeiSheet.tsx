/*
 * Corrects one or both IMEIs of a unit and requires a reason for it. The text of the second IMEI
 * and the wish to remove it are kept apart, and `newImei2` combines them for the validity check
 * and the request.
 */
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
  WithHelp,
} from '../../../foundation/kit/index.ts'
import type { DeviceSheetProps } from '../actions.ts'

export function ImeiSheet({ unit, onClose }: DeviceSheetProps) {
  // Begin with an empty field if the phone was bought locked and has a barcode instead of an IMEI.
  const [imei1, setImei1] = useState(isImei(unit.imei1) ? unit.imei1 : '')
  const [imei2, setImei2] = useState(unit.imei2 ?? '')
  const [clearsImei2, setClearsImei2] = useState(false)
  const { reason, isMissing: isReasonMissing, field: reasonField } = useReason(minCorrectionReasonLength)
  const correctImei = useShopMutation('POST', () => `/api/v1/devices/${unit.id}/correct-imei`)

  // Ticking the checkbox doesn't touch `imei2`, so unticking it brings the typed number back.
  const newImei2 = clearsImei2 ? '' : imei2
  // The first IMEI must be valid. The second may be empty, but not half typed.
  const isComplete = isImei(imei1) && (!newImei2 || isImei(newImei2)) && !isReasonMissing
  // Sends only the numbers that differ from the stored ones. If just the first was changed, the
  // request has `imei1`, `clear_imei2: false` and the reason.
  const save = () =>
    correctImei.mutate(
      {
        ...(imei1 !== unit.imei1 && { imei1 }),
        ...(newImei2 && newImei2 !== unit.imei2 && { imei2: newImei2 }),
        clear_imei2: clearsImei2,
        reason,
      },
      { onSuccess: onClose },
    )
  return (
    <BottomSheet open onClose={onClose} title="stock.fixImei.title">
      <Form onSubmit={save}>
        <WithHelp help="stock.fixImei">
          <Text text="stock.fixImei.hint" tone="muted" />
        </WithHelp>
        <ImeiField label="stock.imei" exclude={newImei2} value={imei1} onChange={setImei1} />
        {!clearsImei2 && (unit.category === 'phone' || unit.imei2) && (
          <ImeiField
            label="stock.imei2"
            help="device.imei2"
            isSecondImei
            exclude={imei1}
            value={imei2}
            onChange={setImei2}
          />
        )}
        {unit.imei2 && <Checkbox text="stock.fixImei.clear2" value={clearsImei2} onChange={setClearsImei2} />}
        <TextField {...reasonField} help="stock.fixImeiReason" />
        <SaveButton mutation={correctImei} disabled={!isComplete} />
      </Form>
    </BottomSheet>
  )
}
