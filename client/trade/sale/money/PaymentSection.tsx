import { formatMoney, formatNumber } from '../../../foundation/format/index.ts'
import {
  AmountField,
  Checkbox,
  DateField,
  FieldLabel,
  KeyValueRow,
  MoneyAmount,
  NumberField,
  OnOffField,
  SegmentedChoice,
  Text,
} from '../../../foundation/kit/index.ts'
import { fillIn, withValues } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { PartPaymentPicker } from '../../../parties/payments/PartPaymentPicker.tsx'
import { PaymentMethodPicker } from '../../../parties/payments/PaymentMethodPicker.tsx'
import { newPaymentDraft } from '../../../parties/payments/paymentDraft.ts'
import type { SaleDraftProps } from '../figures.ts'
import { maxTaxRate } from '../rules.ts'
import { InstallmentPanel } from './InstallmentPanel.tsx'
import { CustomerPicker, FreeMoneyNotice, KhataPanel, tooLargeError } from './paymentFields.tsx'

/** The payment part of the bill: discount, tax, payment method and customer. */
export function PaymentSection(props: SaleDraftProps) {
  const { draft, figures, changeDraft } = props
  const { payment, inst: installments } = draft
  const isRemittanceUnlikeTotal =
    payment.method === 'remittance' && figures.paid > 0 && figures.unpaid + figures.advance > 0

  const switchInstallments = (on: boolean) =>
    // With installments, the payment method is only for the part that is paid now. This part can't be udhaar.
    changeDraft({
      inst: { ...installments, on },
      ...(on && payment.method === 'udhaar' && { payment: newPaymentDraft() }),
      ...(on && partPaymentFromCash(props)),
    })

  return (
    <>
      {draft.more && (
        <div data-part="discount">
          <AmountField
            compact
            label="common.discount"
            help="common.discount"
            value={draft.discount}
            onChange={(discount) => changeDraft({ discount })}
          />
        </div>
      )}
      <TaxFields {...props} />
      <div data-part="payment">
        <FieldLabel label="counter.howPaid" help="udhaar" />
        <PaymentMethodPicker
          offersRemittance
          offersUdhaar={!installments.on}
          value={payment}
          onChange={(payment) =>
            changeDraft({ payment, ...(payment.method === 'udhaar' && partPaymentFromCash(props)) })
          }
        />
      </div>
      {draft.lines.length > 0 && (
        <OnOffField
          asCheckbox
          text="inst.sellOn"
          help="sale.inst.on"
          value={installments.on}
          onChange={switchInstallments}
        />
      )}
      {installments.on ? (
        <InstallmentPanel {...props} />
      ) : payment.method === 'udhaar' ? (
        <UdhaarPanel {...props} />
      ) : isRemittanceUnlikeTotal ? (
        <RemittancePanel {...props} />
      ) : (
        <CustomerChoice {...props} />
      )}
      {figures.asksAboutFreeMoney && <FreeMoneyChoice {...props} />}
      {payment.method === 'cash' && !installments.on && !draft.replaces && figures.total > 0 && (
        <CashGivenField {...props} />
      )}
    </>
  )
}

/** If the rest may be paid later, too little cash isn't an error, but a part payment. */
const partPaymentFromCash = ({ draft, figures }: Pick<SaleDraftProps, 'draft' | 'figures'>) =>
  figures.isCashShort && {
    paidNow: draft.cashGiven,
    cashGiven: '',
    partPay: newPaymentDraft(),
  }

function TaxFields({ draft, figures, changeDraft }: SaleDraftProps) {
  const { pick } = useUiLanguage()
  return (
    <div data-part="tax" className="space-y-2">
      <div className="flex items-center justify-between gap-3">
        <Checkbox
          text="saleTax.add"
          help="common.tax"
          value={draft.taxOn}
          onChange={(taxOn) => changeDraft({ taxOn })}
        />
        {draft.taxOn && (
          <span className="text-end text-sm text-muted">
            {!figures.isTaxOnTop && `${pick('saleTax.incl')} `}
            <span className="number text-base font-semibold whitespace-nowrap text-ink">
              {figures.isTaxOnTop && '+ '}
              {formatMoney(figures.tax)}
            </span>
          </span>
        )}
      </div>
      {draft.taxOn && (
        <NumberField
          label="saleTax.rate"
          help="sale.taxRate"
          suffix="%"
          error={tooLargeError(figures.rate, maxTaxRate)}
          value={draft.taxRate}
          fallbackValue={figures.isTaxRateKnown ? String(figures.rate) : undefined}
          onChange={(taxRate) => changeDraft({ taxRate })}
        />
      )}
    </div>
  )
}

function CustomerChoice({ draft, changeDraft }: SaleDraftProps) {
  const isCustomerMissing = !draft.party && !draft.walkIn
  return (
    <div
      data-part="customer"
      className={`space-y-3 rounded-card border-2 p-3 ${isCustomerMissing ? 'border-gold' : 'border-line'}`}
    >
      {isCustomerMissing && <Text text="sale.pickOrWalkIn" tone="gold" bold />}
      {/* Show this checkbox above the list of customers, so that it doesn't move when the list opens. */}
      {!draft.party && (
        <OnOffField
          asCheckbox
          text="sale.walkInTick"
          hint="sale.walkInHint"
          help="picker.walkIn"
          value={draft.walkIn}
          onChange={(walkIn) => changeDraft({ walkIn })}
        />
      )}
      {(draft.party || !draft.walkIn) && (
        <CustomerPicker label="sale.whoBuys" draft={draft} changeDraft={changeDraft} />
      )}
    </div>
  )
}

/** Chooses whether a customer with free money on his khata pays only the rest, or the whole bill. */
function FreeMoneyChoice({
  draft,
  figures: { freeMoney, dueAfterFreeMoney, total },
  changeDraft,
}: SaleDraftProps) {
  const paysWithFreeMoney = draft.fromKhata ?? undefined
  const amountToTakeText = (amount: number) => withValues('sale.take', { n: formatNumber(amount) })
  return (
    <div
      data-part="held"
      className={`rounded-card border-2 px-3 pt-1 pb-3 ${paysWithFreeMoney === undefined ? 'border-gold' : 'border-line'}`}
    >
      <SegmentedChoice
        label={withValues('sale.fromKhata', { n: formatNumber(freeMoney) })}
        help="sale.fromKhata"
        options={[
          { value: true, text: amountToTakeText(dueAfterFreeMoney) },
          { value: false, text: amountToTakeText(total) },
        ]}
        value={paysWithFreeMoney}
        onChange={(fromKhata) => changeDraft({ fromKhata })}
      />
    </div>
  )
}

function CashGivenField({ draft, figures, changeDraft }: SaleDraftProps) {
  const { tenderedCash, oldUdhaar, maxChangeToKhata } = figures
  return (
    <div data-part="cash" className="space-y-2">
      <AmountField
        label="sale.cashGiven"
        help="sale.cashGiven"
        value={draft.cashGiven}
        onChange={(cashGiven) => changeDraft({ cashGiven })}
      />
      <div aria-live="polite">
        {tenderedCash !== undefined ? (
          <KeyValueRow
            k="sale.change"
            v={<MoneyAmount value={figures.changeToGive} tone="ink" size="lg" />}
          />
        ) : (
          figures.isCashShort && <Text text="sale.cashShort" tone="payable" bold />
        )}
      </div>
      {maxChangeToKhata > 0 && (
        <OnOffField
          asCheckbox
          help="sale.toKhata"
          text={withValues('sale.toKhata', { n: formatMoney(maxChangeToKhata), due: formatMoney(oldUdhaar) })}
          value={draft.toKhata}
          onChange={(toKhata) => changeDraft({ toKhata })}
        />
      )}
    </div>
  )
}

function UdhaarPanel({ draft, figures, changeDraft }: SaleDraftProps) {
  return (
    <KhataPanel>
      <DateField
        label="counter.promiseDate"
        hint="counter.promiseHint"
        help="sale.promiseDate"
        value={draft.dueDate}
        onChange={(dueDate) => changeDraft({ dueDate })}
      />
      <CustomerPicker draft={draft} changeDraft={changeDraft} />
      <FreeMoneyNotice figures={figures} />
      <div data-part="payment" className="space-y-4">
        <AmountField
          label="counter.paidNowOpt"
          help="common.paid"
          error={tooLargeError(Number(draft.paidNow), figures.total)}
          value={draft.paidNow}
          onChange={(paidNow) => changeDraft({ paidNow })}
        />
        <PartPaymentPicker
          value={draft.partPay}
          paidAmount={figures.paid}
          onChange={(partPay) => changeDraft({ partPay })}
        />
      </div>
    </KhataPanel>
  )
}

/** Money from abroad rarely equals the bill's total. The difference goes on a khata, as udhaar or as an advance. */
function RemittancePanel({ draft, figures: { unpaid, advance }, changeDraft }: SaleDraftProps) {
  const { pick } = useUiLanguage()
  const text = fillIn(pick(unpaid ? 'paym.restUdhaar' : 'sale.staysAsAdvance'), {
    n: formatNumber(unpaid || advance),
  })
  return (
    <KhataPanel>
      <Text text={{ en: text }} bold />
      <CustomerPicker
        label={unpaid ? 'counter.whoTakes' : 'sale.whoBuys'}
        draft={draft}
        changeDraft={changeDraft}
      />
    </KhataPanel>
  )
}
