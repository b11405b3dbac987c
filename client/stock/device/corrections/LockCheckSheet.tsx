/*
 * Records a new check of the locks of a unit, with an optional note. The fields start from the
 * checks that apply to the unit, and the whole set is sent, not only what the user changed.
 */
import { useState } from 'react'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import { BottomSheet, Form, SaveButton, Text, TextField, WithHelp } from '../../../foundation/kit/index.ts'
import { applicableLockChecks, deviceLineFromUnit } from '../../form/line.ts'
import { LockCheckFields } from '../../units/LockCheckFields.tsx'
import type { DeviceSheetProps } from '../actions.ts'

export function LockCheckSheet({ unit, onClose }: DeviceSheetProps) {
  // Read once when the sheet opens, so loading the unit again doesn't overwrite the answers.
  const [checks, setChecks] = useState(() => applicableLockChecks(deviceLineFromUnit(unit)))
  const [note, setNote] = useState('')
  // Saving needs at least one entry in `checks`. A note with only spaces is sent as null.
  const saveMutation = useShopMutation('POST', () => `/api/v1/devices/${unit.id}/lock-check`)
  return (
    <BottomSheet open onClose={onClose} title="devx.lock.title">
      <Form
        focus={false}
        onSubmit={() => saveMutation.mutate({ checks, note: note.trim() || null }, { onSuccess: onClose })}
      >
        <WithHelp help="device.lock">
          <Text text="devx.lock.hint" tone="muted" />
        </WithHelp>
        <LockCheckFields category={unit.category} value={checks} onChange={setChecks} />
        <TextField
          label="devx.lock.note"
          help="common.notes"
          maxLength={200}
          value={note}
          onChange={setNote}
        />
        <SaveButton mutation={saveMutation} disabled={!Object.keys(checks).length} />
      </Form>
    </BottomSheet>
  )
}
