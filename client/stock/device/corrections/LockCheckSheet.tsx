import { useState } from 'react'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import { BottomSheet, Form, SaveButton, Text, TextField } from '../../../foundation/kit/index.ts'
import { applicableLockChecks, deviceLineFromUnit } from '../../form/line.ts'
import { LockCheckFields, lockCheckHint } from '../../units/LockCheckFields.tsx'
import type { DeviceSheetProps } from '../actions.ts'

export function LockCheckSheet({ d, onClose }: DeviceSheetProps) {
  const [checks, setChecks] = useState(() => applicableLockChecks(deviceLineFromUnit(d)))
  const [note, setNote] = useState('')
  const check = useShopMutation('POST', () => `/api/v1/devices/${d.id}/lock-check`)
  return (
    <BottomSheet open onClose={onClose} title="devx.lock.title">
      <Form
        focus={false}
        onSubmit={() => check.mutate({ checks, note: note.trim() || null }, { onSuccess: onClose })}
      >
        <Text text={lockCheckHint(d.category)} tone="muted" />
        <LockCheckFields category={d.category} value={checks} onChange={setChecks} />
        <TextField
          label="devx.lock.note"
          help="common.notes"
          maxLength={200}
          value={note}
          onChange={setNote}
        />
        <SaveButton write={check} disabled={!Object.keys(checks).length} />
      </Form>
    </BottomSheet>
  )
}
