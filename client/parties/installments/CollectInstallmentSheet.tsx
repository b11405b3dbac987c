import { useState } from 'react'
import { roundUpRupees } from '../../../contract/money.ts'
import type { InstallmentPlan } from '../../../contract/trade/installments.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatDate, formatNumber } from '../../foundation/format/index.ts'
import { tooLargeMessage } from '../../foundation/kit/fieldMessages.ts'
import {
  AmountField,
  BottomSheet,
  Form,
  IgnoreEarlyTaps,
  KeyValueRow,
  SaveButton,
} from '../../foundation/kit/index.ts'
import { PaymentMethodPicker } from '../payments/PaymentMethodPicker.tsx'
import { newPaymentDraft, paymentDetailsOf, paymentDraftComplete } from '../payments/paymentDraft.ts'

interface Props {
  plan: InstallmentPlan
  /** Receives the number of the payment. */
  onDone: (no: string) => void
  onClose: () => void
}

export function CollectInstallmentSheet({ plan, onDone, onClose }: Props) {
  const [typedAmount, setTypedAmount] = useState(String(roundUpRupees(plan.next_amount ?? plan.monthly)))
  const [paymentDraft, setPaymentDraft] = useState(newPaymentDraft())
  const collectMutation = useShopMutation('POST', () => `/api/v1/installments/${plan.id}/collect`)
  const amount = Number(typedAmount)
  // Round up to whole rupees: because of taxes, the last installment can contain paisa, but the customer pays in whole rupees.
  const maxAmount = roundUpRupees(plan.remaining)
  const isAmountValid = amount >= Math.min(1, plan.remaining) && amount <= maxAmount
  const save = () =>
    collectMutation.mutate(
      { amount, payment: paymentDetailsOf(paymentDraft) },
      {
        onSuccess({ payment_no }) {
          onDone(payment_no)
          onClose()
        },
      },
    )
  return (
    <BottomSheet open onClose={onClose} title="inst.collect">
      {/* The amount is already filled in, so a quick second Enter would save it before the user has checked it. */}
      <IgnoreEarlyTaps>
        <Form onSubmit={save}>
          <KeyValueRow
            k="inst.nextDue"
            help="inst.nextDue"
            v={<span className="number">{plan.next_due ? formatDate(plan.next_due) : '—'}</span>}
          />
          <AmountField
            label="inst.amount"
            help="inst.amount"
            error={amount > maxAmount ? tooLargeMessage(formatNumber(maxAmount)) : undefined}
            value={typedAmount}
            onChange={setTypedAmount}
          />
          <PaymentMethodPicker offersUdhaar={false} value={paymentDraft} onChange={setPaymentDraft} />
          <SaveButton
            mutation={collectMutation}
            text="inst.collectNow"
            disabled={!isAmountValid || !paymentDraftComplete(paymentDraft)}
          />
        </Form>
      </IgnoreEarlyTaps>
    </BottomSheet>
  )
}
