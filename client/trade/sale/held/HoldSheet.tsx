import { useState } from 'react'
import type { Entry } from '../../../foundation/connection/entries.ts'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import { BottomSheet, Form, SaveButton, Text, TextField } from '../../../foundation/kit/index.ts'
import type { SaleDraft } from '../draft.ts'
import { maxNameLength, toHoldRequest } from './resume.ts'

interface Props {
  draft: SaleDraft
  total: number
  entry: Entry
  onHeld: () => void
  onClose: () => void
}

/** Saves the bill on the server as a held sale, which all devices of the shop can resume. */
export function HoldSheet({ draft, total, entry, onHeld, onClose }: Props) {
  const [name, setName] = useState(draft.party?.name.slice(0, maxNameLength) ?? '')
  const holdMutation = useShopMutation('POST', () => '/api/v1/sales/held')
  const save = () => holdMutation.mutate(toHoldRequest(draft, total, entry, name), { onSuccess: onHeld })
  return (
    // Keep the sheet open while saving. Otherwise the user could continue with a bill that is already held.
    <BottomSheet open onClose={() => holdMutation.isPending || onClose()} title="hold.title">
      <Form onSubmit={save}>
        <Text text="hold.explain" tone="muted" />
        <TextField
          label="hold.name"
          help="sale.held"
          maxLength={maxNameLength}
          value={name}
          onChange={setName}
        />
        <SaveButton mutation={holdMutation} text="hold.save" />
      </Form>
    </BottomSheet>
  )
}
