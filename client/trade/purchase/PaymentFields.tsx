import { SlidersHorizontal } from 'lucide-react'
import { useOnline } from '../../foundation/connection/online.ts'
import { formatMoney, formatNumber } from '../../foundation/format/index.ts'
import { tooLargeMessage } from '../../foundation/kit/fieldMessages.ts'
import {
  AmountField,
  ChipButton,
  DateField,
  FieldLabel,
  Figure,
  Figures,
  SegmentedChoice,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { PartPaymentPicker } from '../../parties/payments/PartPaymentPicker.tsx'
import { PaymentMethodPicker } from '../../parties/payments/PaymentMethodPicker.tsx'
import { type DraftProps, nowLocalDateTime } from './draft.ts'
import { calculateTotals, isOverpaid, isPurchaseTimeInFuture } from './request.ts'

/** How and when the seller was paid, and the total. */
export function PaymentFields({ draft, changeDraft }: DraftProps) {
  const { total, paid, unpaid } = calculateTotals(draft)
  const isUdhaar = draft.payment.method === 'udhaar'
  const isOnline = useOnline()
  return (
    <>
      <div>
        <FieldLabel label="counter.paidHowBuy" help="purchase.paidHow" />
        <PaymentMethodPicker value={draft.payment} onChange={(payment) => changeDraft({ payment })} />
      </div>
      {draft.kind !== 'supplier' && (
        <div>
          <FieldLabel label="counter.idCheck" help="purchase.idCheck" />
          <SegmentedChoice
            options={[
              { value: false, text: 'counter.checkLater' },
              { value: true, text: 'counter.skipCheck' },
            ]}
            value={draft.skipCheck}
            onChange={(skipCheck) => changeDraft({ skipCheck })}
          />
          {draft.skipCheck && !isOnline && (
            <Text className="mt-1" text="purchase.skipAtSale" size="sm" tone="muted" />
          )}
        </div>
      )}
      {isUdhaar && (
        <>
          <AmountField
            label="counter.paidNowBuy"
            help="purchase.paidNow"
            error={isOverpaid(draft, total) ? tooLargeMessage(formatNumber(total)) : undefined}
            value={draft.paidNow}
            onChange={(paidNow) => changeDraft({ paidNow })}
          />
          <PartPaymentPicker
            paidAmount={paid}
            value={draft.partPay}
            onChange={(partPay) => changeDraft({ partPay })}
          />
          <DateField
            label="counter.promiseDateBuy"
            help="purchase.dueDate"
            hint="counter.promiseHint"
            value={draft.dueDate}
            onChange={(dueDate) => changeDraft({ dueDate })}
          />
        </>
      )}
      <PurchaseTimeFields draft={draft} changeDraft={changeDraft} />
      {draft.more ? (
        <MoreFields draft={draft} changeDraft={changeDraft} />
      ) : (
        <ChipButton
          icon={<SlidersHorizontal size={18} />}
          text="counter.moreBuyOptions"
          onClick={() => changeDraft({ more: true })}
        />
      )}
      <Figures columns={2}>
        <Figure
          isMain
          testid="purchase-total"
          label="common.total"
          help="purchase.total"
          value={formatMoney(total)}
        />
        {isUdhaar && (
          <div className="col-span-full">
            <Figure
              label="counter.stillToGive"
              help="purchase.stillToGive"
              tone="payable"
              value={formatMoney(unpaid)}
            />
          </div>
        )}
      </Figures>
    </>
  )
}

/** Asks when the goods were bought. `earlier`: at the time `when`, and not just now. */
const PurchaseTimeFields = ({ draft, changeDraft }: DraftProps) => (
  <div className="space-y-2">
    <div>
      <FieldLabel label="purchase.when" help="purchase.when" />
      <SegmentedChoice
        options={[
          { value: false, text: 'purchase.whenNow' },
          { value: true, text: 'purchase.whenEarlier' },
        ]}
        value={draft.earlier}
        onChange={(earlier) =>
          earlier !== draft.earlier && changeDraft({ earlier, when: nowLocalDateTime() })
        }
      />
    </div>
    {draft.earlier && (
      <DateField
        type="datetime-local"
        label="common.date"
        max={nowLocalDateTime()}
        error={isPurchaseTimeInFuture(draft) ? 'purchase.timeNotYet' : undefined}
        value={draft.when}
        onChange={(when) => changeDraft({ when })}
      />
    )}
  </div>
)

function MoreFields({ draft, changeDraft }: DraftProps) {
  const isFromDealer = draft.kind === 'supplier'
  const fieldProps = (name: 'discount' | 'reference' | 'supplierBill' | 'extraCosts' | 'extraNote') => ({
    help: `purchase.${name}` as const,
    value: draft[name],
    onChange: (value: string) => changeDraft({ [name]: value }),
  })
  // Only purchases from dealers need these fields. But always show a field that is filled in, because it is part of the bill.
  const showsField = (name: 'reference' | 'extraCosts' | 'extraNote') => isFromDealer || draft[name] !== ''
  return (
    <div className="card space-y-4 p-4">
      <AmountField compact label="common.discount" {...fieldProps('discount')} />
      {showsField('reference') && (
        <TextField label="purchase.reference" maxLength={120} {...fieldProps('reference')} />
      )}
      {isFromDealer && (
        <TextField
          dir="ltr"
          label="purchase.supplierInvoice"
          maxLength={40}
          {...fieldProps('supplierBill')}
        />
      )}
      {showsField('extraCosts') && (
        <AmountField
          compact
          label="purchase.extraCosts"
          hint="purchase.extraHint"
          {...fieldProps('extraCosts')}
        />
      )}
      {showsField('extraNote') && (
        <TextField label="purchase.extraNote" maxLength={120} {...fieldProps('extraNote')} />
      )}
    </div>
  )
}
