import { useState } from 'react'
import type { Payment } from '../../../contract/ledger/payments.ts'
import { apiGet } from '../connection/requests.ts'
import { useShopMutation } from '../connection/shopMutation.ts'
import { localDate } from '../format/index.ts'
import {
  AmountField,
  BottomSheet,
  DateField,
  Form,
  InlineButton,
  SaveButton,
  Text,
  TextField,
  useReason,
} from '../kit/index.ts'
import { mergeFields } from '../mergeChanges.ts'
import { DeleteDocumentSheet, isStaleRecordError } from './BillActions.tsx'

type EditedPayment = Pick<Payment, 'id' | 'no' | 'amount' | 'date' | 'payment_token'> &
  Partial<Pick<Payment, 'notes' | 'due_date' | 'purpose'>>

interface Props {
  /** The payment or len-den entry to correct. The sheet is open while this is set. */
  p?: EditedPayment | null
  onClose: () => void
  onDone?: () => void
}

export const PaymentEditSheet = ({ p, ...rest }: Props) =>
  p ? <EditSheet key={p.id} p={p} {...rest} /> : null

const fieldsOf = ({ amount, date, notes, due_date }: EditedPayment) => ({
  amount: String(Number(amount)),
  date: date as string,
  notes: notes ?? '',
  dueDate: due_date ?? '',
})

function EditSheet({ p, onClose, onDone }: Props & { p: EditedPayment }) {
  const [payment, setPayment] = useState(p)
  const [isDeleting, setDeleting] = useState(false)
  const [typed, setTyped] = useState(() => fieldsOf(p))
  const { reason, isMissing, field } = useReason()
  const { amount, date, notes, dueDate } = typed
  const change = (fields: Partial<typeof typed>) => setTyped({ ...typed, ...fields })
  const isLending = payment.purpose === 'lending'

  const correct = useShopMutation('PUT', () => `/api/v1/payments/${payment.id}`)
  const save = () => {
    const corrected = {
      amount: Number(amount),
      ...(date && { date }),
      notes,
      ...(isLending && dueDate && { due_date: dueDate }),
      reason,
      payment_token: payment.payment_token,
    }
    correct.mutate(corrected, {
      onSuccess() {
        onClose()
        onDone?.()
      },
      onError: (error) => isStaleRecordError(error) && void readAnew(),
    })
  }
  /** Loads the newest version of the payment. Fields that the user has changed keep his values. */
  async function readAnew() {
    const now = await readLatest(payment.id)
    setTyped(mergeFields(typed, fieldsOf(payment), fieldsOf(now)))
    setPayment(now)
  }
  return (
    <BottomSheet open onClose={onClose} title={{ en: payment.no }}>
      <Form testid="payment-edit" onSubmit={save}>
        <Text text="pedit.hint" size="sm" tone="muted" />
        <AmountField
          label="common.amount"
          help="common.amount"
          data-testid="pedit-amount"
          value={amount}
          onChange={(amount) => change({ amount })}
        />
        <DateField label="common.date" max={localDate()} value={date} onChange={(date) => change({ date })} />
        {isLending && (
          <DateField label="lending.dueDate" value={dueDate} onChange={(dueDate) => change({ dueDate })} />
        )}
        <TextField label="common.notes" value={notes} onChange={(notes) => change({ notes })} />
        <TextField {...field} help="void" data-testid="pedit-reason" />
        <SaveButton write={correct} data-testid="pedit-save" disabled={!(Number(amount) > 0) || isMissing} />
      </Form>
      {/*
       * A payment that was entered twice or for the wrong person can't be corrected by its amount, so offer to delete it, too.
       */}
      <div className="mt-3 text-center">
        <InlineButton text="bill.delete" tone="text-payable" onClick={() => setDeleting(true)} />
      </div>
      {isDeleting && (
        <DeleteDocumentSheet
          kind={isLending ? 'lending' : 'payment'}
          id={payment.id}
          no={payment.no}
          onClose={() => setDeleting(false)}
          onDone={onClose}
        />
      )}
    </BottomSheet>
  )
}

async function readLatest(id: string): Promise<Payment> {
  const [payment] = await apiGet(`/api/v1/payments?id=${id}`)
  return payment!.replaced_by ? readLatest(payment!.replaced_by.id) : payment!
}
