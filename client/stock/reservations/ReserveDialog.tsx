import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import type { Party } from '../../../contract/parties.ts'
import type { Reservation } from '../../../contract/stock/reservations.ts'
import { type Entry, useEntry } from '../../foundation/connection/entries.ts'
import { formatNumber } from '../../foundation/format/index.ts'
import {
  BottomSheet,
  DateField,
  Form,
  NumberField,
  SaveButton,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { PartyPicker } from '../../parties/PartyPicker.tsx'

interface Props {
  open: boolean
  onClose: () => void
  /** Asks how many pieces to reserve. */
  withQty?: boolean
  /** The number of free pieces. The server checks the number again. */
  freeQty?: number
  /** Sends the request. If it fails, the sheet stays open and shows the error. */
  onSave: (reservation: Reservation & { qty?: number }, entry: Entry) => Promise<unknown>
}

export const ReserveDialog = ({ open, ...sheetProps }: Props) =>
  open ? <ReserveSheet {...sheetProps} /> : null

function ReserveSheet({ onClose, withQty = false, freeQty, onSave }: Omit<Props, 'open'>) {
  const entry = useEntry()
  const [customer, setCustomer] = useState<Party | null>(null)
  const [qty, setQty] = useState('1')
  const [until, setUntil] = useState('')
  const [note, setNote] = useState('')
  const saveReservation = useMutation({
    mutationFn: () =>
      onSave(
        {
          party_id: customer!.id,
          until: until || null,
          note: note.trim() || null,
          ...(withQty && { qty: Number(qty) }),
        },
        entry,
      ),
  })
  return (
    <BottomSheet open onClose={onClose} title="reserve.title">
      <Form onSubmit={() => saveReservation.mutate(undefined, { onSuccess: onClose })}>
        <Text text="reserve.hint" size="sm" tone="muted" />
        <PartyPicker kind="customer" label="reserve.for" value={customer} onChange={setCustomer} />
        {withQty && (
          <NumberField
            label="reserve.qty"
            help="reserve.qty"
            decimals={0}
            {...(freeQty && { suffix: `/ ${formatNumber(freeQty)}` })}
            value={qty}
            onChange={setQty}
          />
        )}
        <DateField label="reserve.until" help="reserve.until" value={until} onChange={setUntil} />
        <TextField label="reserve.note" maxLength={200} value={note} onChange={setNote} />
        <SaveButton mutation={saveReservation} text="reserve.save" disabled={!customer || Number(qty) < 1} />
      </Form>
    </BottomSheet>
  )
}
