/*
 * Shows the result of a saved payment and offers to print its receipt. The figures come from the
 * server's `PaymentResult`; nothing is calculated here. Printing and closing are independent, so a
 * failed print leaves the panel open and can be repeated. The closing button waits for the refresh
 * and then calls `onDone`, even if the refresh failed, so that the user is never stuck here.
 */
import { useMutation } from '@tanstack/react-query'
import { Printer } from 'lucide-react'
import { useState } from 'react'
import type { PaymentResult } from '../../../contract/money/payments.ts'
import { waitForRefresh } from '../../foundation/connection/queries.ts'
import { printDocument } from '../../foundation/documents/index.ts'
import {
  Button,
  DonePanel,
  ErrorNote,
  FieldLabel,
  HelpButton,
  KeyValueRow,
  MoneyAmount,
  PartyBalance,
} from '../../foundation/kit/index.ts'

interface Props {
  payment: PaymentResult
  /**
   * Hides the advance row, even if a part of the amount is unallocated.
   */
  isLending: boolean
  onDone: (payment: PaymentResult) => void
}

/** Shows a saved payment: the bills that it paid, the rest that stays as an advance, and the new balance. */
export function PaymentSaved({ payment, isLending, onDone }: Props) {
  const [printError, setPrintError] = useState<unknown>()
  // Close the receipt only when the page behind it shows the new balance. If the user saw the old balance, he might enter the
  // payment again.
  const closeMutation = useMutation({ networkMode: 'always', mutationFn: async () => waitForRefresh() })
  // Clears the last error first, so that an old message does not stay beside a new attempt. A
  // failure is only shown: the payment itself is already saved.
  const printReceipt = () => {
    setPrintError(undefined)
    printDocument(`/api/v1/payments/${payment.id}/receipt?format=thermal`).catch(setPrintError)
  }
  // The list of bills appears only if something was allocated, and the advance only if something
  // is left. A payment of 5,000 with 4,000 allocated shows one bill and an advance of 1,000.
  return (
    <DonePanel title="pay.saved">
      <div className="card divide-y divide-line px-4 py-1">
        <KeyValueRow k={{ en: payment.no }} v={<MoneyAmount value={payment.amount} tone="ink" size="lg" />} />
        {payment.allocations.length > 0 && (
          <div className="pt-2">
            <FieldLabel label="pay.allocated" help={<HelpButton term="payment.allocated" size="sm" />} />
            {payment.allocations.map((bill) => (
              <KeyValueRow
                key={bill.document_id}
                k={{ en: bill.document_no }}
                v={<MoneyAmount value={bill.amount} tone="ink" />}
              />
            ))}
          </div>
        )}
        {payment.unallocated > 0 && !isLending && (
          <KeyValueRow
            k="pay.unallocated"
            help="payment.advance"
            v={<MoneyAmount value={payment.unallocated} tone="ink" />}
          />
        )}
        <KeyValueRow
          k="party.balance"
          help="payment.balance"
          v={<PartyBalance value={payment.party_balance_after} />}
        />
      </div>
      <ErrorNote error={printError} />
      <Button
        type="button"
        full
        variant="secondary"
        text="unit.printReceipt"
        icon={<Printer size={20} />}
        onClick={printReceipt}
      />
      <Button
        type="button"
        full
        text="common.done"
        loading={closeMutation.isPending}
        onClick={() => closeMutation.mutate(undefined, { onSettled: () => onDone(payment) })}
      />
    </DonePanel>
  )
}
