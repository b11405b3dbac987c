/*
 * Holds two sheets: one changes the count of an item by a typed number, the other takes a piece
 * out of the accessories and records it as a unit. Both keep their input in local state and send
 * it with a POST request for the given item. After success the first closes itself, while the
 * second moves on to the page of the new unit.
 */
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { AccessoryItem } from '../../../contract/accessories/items.ts'
import { minCorrectionReasonLength } from '../../../contract/reasons.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import {
  AmountField,
  BottomSheet,
  Form,
  NumberField,
  SaveButton,
  Text,
  TextField,
  useReason,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { DeviceForm } from '../../stock/form/DeviceForm.tsx'
import { blankDeviceLine, type DeviceFormLine, deviceLinePayload } from '../../stock/form/line.ts'
import { piecesInRepairsText } from '../../stock/units/labels.ts'

/* The two ways to change the count of an item without a bill. */

interface Props {
  item: AccessoryItem
  onClose: () => void
}

/**
 * The note that is sent is the reason from useReason. Saving stays disabled while the reason is
 * missing or the change is zero.
 */
export function AdjustCountSheet({ item, onClose }: Props) {
  const { pick } = useUiLanguage()
  const [typedChange, setTypedChange] = useState('')
  const [cost, setCost] = useState('')
  const { reason, isMissing: isReasonMissing, field: reasonField } = useReason(minCorrectionReasonLength)
  const adjustCount = useShopMutation('POST', () => `/api/v1/accessories/${item.id}/adjust`)
  // Unfinished input such as '' or '-' becomes 0, because Number gives 0 or NaN for it. Zero keeps
  // the save button disabled and hides the cost field.
  const qty_delta = Number(typedChange) || 0
  // A cost is sent only with added pieces. A change of '5' with cost '12' sends qty_delta 5 and
  // unit_cost 12. If the user then types '-2', the cost stays in the state but is left out,
  // because spreading a false value adds nothing.
  const save = () =>
    adjustCount.mutate(
      { qty_delta, ...(qty_delta > 0 && cost && { unit_cost: Number(cost) }), note: reason },
      { onSuccess: onClose },
    )
  return (
    <BottomSheet open onClose={onClose} title="acc.adjust">
      <Form onSubmit={save}>
        {item.in_repairs > 0 && <Text text={piecesInRepairsText(item.in_repairs)} bold />}
        <NumberField
          signed
          decimals={0}
          label="acc.delta"
          help="items.delta"
          placeholder="-2"
          autoFocus
          value={typedChange}
          onChange={setTypedChange}
        />
        {qty_delta > 0 && (
          <AmountField compact label="acc.cost" help="items.adjustCost" value={cost} onChange={setCost} />
        )}
        <TextField
          {...reasonField}
          label="acc.reason"
          help="items.reason"
          placeholder={pick('acc.reasonPh')}
        />
        <SaveButton mutation={adjustCount} disabled={!qty_delta || isReasonMissing} />
      </Form>
    </BottomSheet>
  )
}

/** Turns one piece of an item into a unit with its own history, for example a watch that was entered as an accessory. */
export function ConvertToUnitSheet({ item, category, onClose }: Props & { category: 'watch' | 'tablet' }) {
  const navigate = useNavigate()
  // Built once by the state initializer, so a refreshed item doesn't replace the line that was
  // handed to the form. An average cost or price of 0 or null starts as an empty field instead of
  // '0'.
  const [initialLine] = useState<DeviceFormLine>(() => ({
    ...blankDeviceLine(),
    category,
    condition: 'box_pack',
    cost: String(item.avg_cost || ''),
    asking_price: String(item.price || ''),
  }))
  const convertToUnit = useShopMutation('POST', () => `/api/v1/devices/from-item/${item.id}`)
  // The cost is sent twice: inside the identity as cost_price, unchanged, and beside it as cost,
  // where 0 becomes null. The spread order matters too: otherFields override device fields of the
  // same name.
  function save(line: DeviceFormLine) {
    const { device, cost, ...otherFields } = deviceLinePayload(line)
    convertToUnit.mutate(
      { identity: { ...device, ...otherFields, cost_price: cost }, cost: cost || null },
      { onSuccess: ({ id }) => navigate(`/stock/${id}`) },
    )
  }
  return (
    <BottomSheet open onClose={onClose} title="devx.makeUnit">
      <Text text="devx.makeUnitHint" size="sm" tone="muted" className="mb-4" />
      <DeviceForm initialLine={initialLine} requestState={convertToUnit} onSave={save} />
    </BottomSheet>
  )
}
