import { useState } from 'react'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import { BottomSheet, Form, SaveButton, Text, TextField } from '../../../foundation/kit/index.ts'
import type { Bill } from '../bill.ts'
import { heldSaleOf, maxNameLength } from './resume.ts'

interface Props {
  bill: Bill
  total: number
  onHeld: () => void
  onClose: () => void
}

/** Saves the bill on the server as a held sale, which all devices of the shop can resume. */
export function HoldSheet({ bill, total, onHeld, onClose }: Props) {
  const [name, setName] = useState(bill.party?.name.slice(0, maxNameLength) ?? '')
  const hold = useShopMutation('POST', () => '/api/v1/sales/held')
  const save = () => hold.mutate(heldSaleOf(bill, total, name), { onSuccess: onHeld })
  return (
    // Keep the sheet open while saving. Otherwise the user could continue with a bill that is already held.
    <BottomSheet open onClose={() => hold.isPending || onClose()} title="hold.title">
      <Form onSubmit={save}>
        <Text text="hold.explain" tone="muted" />
        <TextField
          label="hold.name"
          help="sale.held"
          maxLength={maxNameLength}
          value={name}
          onChange={setName}
        />
        <SaveButton write={hold} text="hold.save" />
      </Form>
    </BottomSheet>
  )
}
