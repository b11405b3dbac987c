import { useState } from 'react'
import type { Payment } from '../../../contract/payments.ts'
import { useShopMutation } from '../connection/shopMutation.ts'
import { localDate } from '../format/index.ts'
import { AmountField, BottomSheet, DateField, Form, SaveButton, Text, TextField } from '../kit/index.ts'

type EditedPayment = Pick<Payment, 'id' | 'no' | 'amount' | 'date'> &
  Partial<Pick<Payment, 'notes' | 'due_date' | 'purpose'>>

interface Props {
  /** The payment or len-den entry to correct; the sheet is open while there is one. */
  p?: EditedPayment | null
  onClose: () => void
  onDone?: () => void
}

export const PaymentEditSheet = ({ p, ...rest }: Props) =>
  p ? <EditSheet key={p.id} p={p} {...rest} /> : null

function EditSheet({ p, onClose, onDone }: Props & { p: EditedPayment }) {
  const [amount, setAmount] = useState(String(Number(p.amount)))
  const [date, setDate] = useState(p.date)
  const [notes, setNotes] = useState(p.notes ?? '')
  const [dueDate, setDueDate] = useState(p.due_date ?? '')
  const [typedReason, setReason] = useState('')
  const reason = typedReason.trim()
  const isLending = p.purpose === 'lending'

  const correct = useShopMutation('PUT', () => `/api/v1/payments/${p.id}`)
  const save = () => {
    const corrected = {
      amount: Number(amount),
      ...(date && { date }),
      notes,
      ...(isLending && dueDate && { due_date: dueDate }),
      reason,
    }
    correct.mutate(corrected, {
      onSuccess() {
        onClose()
        onDone?.()
      },
    })
  }
  return (
    <BottomSheet open onClose={onClose} title={{ en: p.no }}>
      <Form testid="payment-edit" onSubmit={save}>
        <Text text="pedit.hint" size="sm" tone="muted" />
        <AmountField
          label="common.amount"
          help="common.amount"
          data-testid="pedit-amount"
          value={amount}
          onChange={setAmount}
        />
        <DateField label="common.date" max={localDate()} value={date} onChange={setDate} />
        {isLending && <DateField label="lending.dueDate" value={dueDate} onChange={setDueDate} />}
        <TextField label="common.notes" value={notes} onChange={setNotes} />
        <TextField
          label="common.reason"
          minLength={3}
          data-testid="pedit-reason"
          value={typedReason}
          onChange={setReason}
        />
        <SaveButton
          write={correct}
          data-testid="pedit-save"
          disabled={!(Number(amount) > 0) || reason.length < 3}
        />
      </Form>
    </BottomSheet>
  )
}
