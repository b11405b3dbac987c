import { useState } from 'react'
import type { Payment } from '../../../contract/money/payments.ts'
import { refreshShopData } from '../connection/queries.ts'
import { useShopMutation } from '../connection/shopMutation.ts'
import { localDate } from '../format/index.ts'
import {
  AmountField,
  BottomSheet,
  DateField,
  Form,
  SaveButton,
  Text,
  TextField,
  useReason,
} from '../kit/index.ts'
import { isStaleRecordError } from './BillActions.tsx'

type EditedPayment = Pick<Payment, 'id' | 'no' | 'amount' | 'date' | 'payment_token'> &
  Partial<Pick<Payment, 'notes' | 'due_date' | 'purpose'>>

interface Props {
  /** The payment or len-den entry to correct. The sheet is open while this is set. */
  p?: EditedPayment | null
  onClose: () => void
  /** Receives the entry that has replaced the corrected one. */
  onDone?: (payment: Payment) => void
}

export const PaymentEditSheet = ({ p: payment, ...sheetProps }: Props) =>
  payment ? <EditSheet key={payment.id} payment={payment} {...sheetProps} /> : null

const toFormFields = ({ amount, date, notes, due_date }: EditedPayment) => ({
  amount: String(Number(amount)),
  date: date as string,
  notes: notes ?? '',
  dueDate: due_date ?? '',
})

function EditSheet({ payment, onClose, onDone }: Omit<Props, 'p'> & { payment: EditedPayment }) {
  /** The payment as the user has seen it. The server refuses the edit if somebody else has changed the payment since. */
  const [basePayment] = useState(payment)
  const [typedFields, setTypedFields] = useState(() => toFormFields(payment))
  const { reason, isMissing: isReasonMissing, field: reasonFieldProps } = useReason()
  const { amount, date, notes, dueDate } = typedFields
  const updateFields = (fields: Partial<typeof typedFields>) => setTypedFields({ ...typedFields, ...fields })
  const isLending = basePayment.purpose === 'lending'

  const editMutation = useShopMutation('PUT', () => `/api/v1/payments/${basePayment.id}`)
  const save = () => {
    const editedPayment = {
      amount: Number(amount),
      ...(date && { date }),
      notes,
      ...(isLending && dueDate && { due_date: dueDate }),
      reason,
      payment_token: basePayment.payment_token,
    }
    editMutation.mutate(editedPayment, {
      onSuccess(newPayment) {
        onClose()
        onDone?.(newPayment)
      },
      onError: (error) => isStaleRecordError(error) && void refreshShopData(),
    })
  }
  return (
    <BottomSheet open onClose={onClose} title={{ en: basePayment.no }}>
      <Form testid="payment-edit" onSubmit={save}>
        <Text text="pedit.hint" size="sm" tone="muted" />
        <AmountField
          label="common.amount"
          help="common.amount"
          data-testid="pedit-amount"
          value={amount}
          onChange={(amount) => updateFields({ amount })}
        />
        <DateField
          label="common.date"
          max={localDate()}
          value={date}
          onChange={(date) => updateFields({ date })}
        />
        {isLending && (
          <DateField
            label="lending.dueDate"
            value={dueDate}
            onChange={(dueDate) => updateFields({ dueDate })}
          />
        )}
        <TextField label="common.notes" value={notes} onChange={(notes) => updateFields({ notes })} />
        <TextField {...reasonFieldProps} help="void" data-testid="pedit-reason" />
        <SaveButton
          mutation={editMutation}
          data-testid="pedit-save"
          disabled={!(Number(amount) > 0) || isReasonMissing}
        />
      </Form>
    </BottomSheet>
  )
}
