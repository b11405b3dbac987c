import { useState } from 'react'
import { toPaisa, toRupees } from '../../../../contract/money.ts'
import { minCorrectionReasonLength } from '../../../../contract/reasons.ts'
import type { PurchasePaidInfo } from '../../../../contract/trade/purchase-corrections.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import { formatMoney } from '../../../foundation/format/index.ts'
import {
  AmountField,
  BottomSheet,
  ChoiceChips,
  DateField,
  FieldLabel,
  Form,
  KeyValueRow,
  LoadState,
  Notice,
  SaveButton,
  Text,
  TextField,
  useReason,
  WithHelp,
} from '../../../foundation/kit/index.ts'
import { fillIn, withValues } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { PaymentMethodPicker } from '../../../parties/payments/PaymentMethodPicker.tsx'
import {
  newPaymentDraft,
  paymentDetailsOf,
  paymentDraftComplete,
} from '../../../parties/payments/paymentDraft.ts'
import type { SheetProps } from './BillSheets.tsx'

/** Corrects how much was paid with a purchase. This is possible even after the goods were sold. */
export function PaidFixSheet({ purchase, onClose }: SheetProps) {
  const paidInfoQuery = useShopQuery(`/api/v1/purchases/${purchase.id}/paid`, { staleTime: 0 })
  return (
    <BottomSheet open onClose={onClose} title="purchase.paidFix.title">
      {!paidInfoQuery.data ? (
        <LoadState error={paidInfoQuery.error} retry={paidInfoQuery.refetch} />
      ) : paidInfoQuery.data.max_at_purchase === 0 ? (
        // There is nothing to correct, because an exchange or later payments have paid the whole bill.
        <Text text="purchase.paidFix.nothing" />
      ) : (
        <PaidAmountForm purchase={purchase} paidInfo={paidInfoQuery.data} onClose={onClose} />
      )}
    </BottomSheet>
  )
}

function PaidAmountForm({ purchase, paidInfo, onClose }: SheetProps & { paidInfo: PurchasePaidInfo }) {
  const { pick } = useUiLanguage()
  const saveMutation = useShopMutation('POST', () => `/api/v1/purchases/${purchase.id}/paid`)
  const [typedAmount, setTypedAmount] = useState('')
  const [payment, setPayment] = useState(() => newPaymentDraft())
  const [dueDate, setDueDate] = useState('')
  const { reason, isMissing: isReasonMissing, field: reasonField } = useReason(minCorrectionReasonLength)

  const { paid_at_purchase, max_at_purchase: maxPaid, paid_later } = paidInfo
  const newPaidAmount = typedAmount === '' ? undefined : Number(typedAmount) || 0
  const isAboveMax = newPaidAmount !== undefined && newPaidAmount > maxPaid
  const difference =
    newPaidAmount === undefined || isAboveMax
      ? 0
      : toRupees(toPaisa(newPaidAmount) - toPaisa(paid_at_purchase))
  const leavesUdhaar = newPaidAmount !== undefined && newPaidAmount < maxPaid
  const isReady = difference !== 0 && !isReasonMissing && (difference < 0 || paymentDraftComplete(payment))
  const save = () =>
    saveMutation.mutate(
      {
        paid_now: newPaidAmount!,
        ...(difference > 0 && { payment: paymentDetailsOf(payment) }),
        ...(leavesUdhaar && dueDate && { due_date: dueDate }),
        reason,
      },
      { onSuccess: onClose },
    )

  return (
    <Form onSubmit={save}>
      <WithHelp help="purchase.paidFix">
        <Text text="purchase.paidFix.hint" size="sm" tone="muted" />
      </WithHelp>
      <div className="card px-4 py-2">
        <KeyValueRow k="common.total" v={formatMoney(purchase.total)} />
        <KeyValueRow k="purchase.paidFix.atPurchase" v={formatMoney(paid_at_purchase)} />
        {paid_later > 0 && <KeyValueRow k="purchase.paidFix.later" v={formatMoney(paid_later)} />}
      </div>
      <ChoiceChips
        options={[
          { value: 0, text: 'purchase.paidFix.allUdhaar' },
          { value: maxPaid, text: 'purchase.paidFix.full' },
        ]}
        value={newPaidAmount}
        onChange={(chosenAmount) => setTypedAmount(String(chosenAmount))}
      />
      <AmountField
        label="purchase.paidFix.new"
        help="purchase.paidFix"
        error={isAboveMax ? withValues('purchase.paidFix.atMost', { n: formatMoney(maxPaid) }) : undefined}
        value={typedAmount}
        onChange={setTypedAmount}
      />
      {difference !== 0 && (
        <Notice tone={difference < 0 ? 'payable' : 'ok'}>
          {fillIn(pick(difference < 0 ? 'purchase.paidFix.effectLess' : 'purchase.paidFix.effectMore'), {
            n: formatMoney(Math.abs(difference)),
            who: purchase.party_name,
          })}
        </Notice>
      )}
      {difference > 0 && (
        <div>
          <FieldLabel label="purchase.paidFix.how" />
          <PaymentMethodPicker offersUdhaar={false} value={payment} onChange={setPayment} />
        </div>
      )}
      {leavesUdhaar && (
        <DateField
          label="counter.promiseDateBuy"
          help="purchase.dueDate"
          value={dueDate}
          onChange={setDueDate}
        />
      )}
      <TextField {...reasonField} help="purchase.fixReason" />
      <SaveButton mutation={saveMutation} disabled={!isReady} />
    </Form>
  )
}
