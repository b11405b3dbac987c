import { remainingRupees, rupeesToTake } from '../../../../contract/money.ts'
import { formatMoney, formatNumber } from '../../../foundation/format/index.ts'
import {
  AmountField,
  Checkbox,
  ChipButton,
  DateField,
  FieldLabel,
  KeyValueRow,
  MoneyAmount,
  NumberField,
  OnOff,
  SegmentedChoice,
  Text,
} from '../../../foundation/kit/index.ts'
import { fill, withValues } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { PartPaymentPicker } from '../../../parties/payments/PartPaymentPicker.tsx'
import { PaymentMethodPicker } from '../../../parties/payments/PaymentMethodPicker.tsx'
import { newPaymentDraft } from '../../../parties/payments/paymentDraft.ts'
import { approvalNotes, useSaleRules } from '../../saleRules.ts'
import { cashKept } from '../figures.ts'
import { maxRate } from '../rules.ts'
import { InstallmentPanel } from './InstallmentPanel.tsx'
import { CustomerPicker, HeldForBill, KhataPanel, type MoneyProps, tooMuchError } from './pieces.tsx'

/** The payment part of the bill: discount, tax, payment method and customer. */
export function PaymentSection(props: MoneyProps) {
  const { bill, figures, change } = props
  const { payment, inst } = bill
  const approvalNote = approvalNotes[useSaleRules().below_asking]
  const isUneven = payment.method === 'remittance' && figures.paid > 0 && figures.rest + figures.advance > 0

  const turnInstallments = (on: boolean) =>
    // With installments, the payment method is only for the part that is paid now. This part can't be udhaar.
    change({
      inst: { ...inst, on },
      ...(on && payment.method === 'udhaar' && { payment: newPaymentDraft() }),
      ...(on && cashAsPart(props)),
    })

  return (
    <>
      {bill.more && (
        <div data-part="discount" className="space-y-2">
          <AmountField
            compact
            label="common.discount"
            help="common.discount"
            value={bill.discount}
            onChange={(discount) => change({ discount })}
          />
          {figures.isUnderByDiscount && approvalNote && (
            <>
              <Text text="sale.discountGoesUnder" size="sm" tone="receivable" bold />
              <Text text={approvalNote} size="sm" tone="receivable" />
            </>
          )}
        </div>
      )}
      <Tax {...props} />
      <div data-part="payment">
        <FieldLabel label="counter.howPaid" help="udhaar" />
        <PaymentMethodPicker
          remittance
          udhaar={!inst.on}
          value={payment}
          onChange={(payment) => change({ payment, ...(payment.method === 'udhaar' && cashAsPart(props)) })}
        />
      </div>
      {bill.lines.length > 0 && (
        <OnOff box text="inst.sellOn" help="sale.inst.on" value={inst.on} onChange={turnInstallments} />
      )}
      {inst.on ? (
        <InstallmentPanel {...props} />
      ) : payment.method === 'udhaar' ? (
        <UdhaarPanel {...props} />
      ) : isUneven ? (
        <RemittancePanel {...props} />
      ) : (
        <CustomerBox {...props} />
      )}
      {figures.asksAboutHeld && <HeldMoneyChoice {...props} />}
      {payment.method === 'cash' && !inst.on && figures.total > 0 && <CashGiven {...props} />}
    </>
  )
}

/** If the rest may be paid later, too little cash isn't an error, but a part payment. */
const cashAsPart = ({ bill, figures }: Pick<MoneyProps, 'bill' | 'figures'>) =>
  figures.isCashShort && {
    paidNow: bill.replaces ? String(cashKept(bill)) : bill.cashGiven,
    cashGiven: '',
    partPay: newPaymentDraft(),
  }

function Tax({ bill, figures, change }: MoneyProps) {
  const { pick } = useUiLanguage()
  return (
    <div data-part="tax" className="space-y-2">
      <div className="flex items-center justify-between gap-3">
        <Checkbox
          text="saleTax.add"
          help="common.tax"
          value={bill.taxOn}
          onChange={(taxOn) => change({ taxOn })}
        />
        {bill.taxOn && (
          <span className="text-end text-sm text-muted">
            {!figures.isTaxOnTop && `${pick('saleTax.incl')} `}
            <span className="number text-base font-semibold whitespace-nowrap text-ink">
              {figures.isTaxOnTop && '+ '}
              {formatMoney(figures.tax)}
            </span>
          </span>
        )}
      </div>
      {bill.taxOn && (
        <NumberField
          label="saleTax.rate"
          help="sale.taxRate"
          suffix="%"
          error={tooMuchError(figures.rate, maxRate)}
          value={bill.taxRate}
          usual={figures.isRateKnown ? String(figures.rate) : undefined}
          onFocus={({ target }) => target.select()}
          onChange={(taxRate) => change({ taxRate })}
        />
      )}
    </div>
  )
}

function CustomerBox({ bill, change }: MoneyProps) {
  const isOpen = !bill.party && !bill.walkIn
  return (
    <div
      data-part="customer"
      className={`space-y-3 rounded-card border-2 p-3 ${isOpen ? 'border-gold' : 'border-line'}`}
    >
      {isOpen && <Text text="sale.pickOrWalkIn" tone="gold" bold />}
      {/* Above the list of people, so that this checkbox doesn't move when the list opens. */}
      {!bill.party && (
        <OnOff
          box
          text="sale.walkInTick"
          hint="sale.walkInHint"
          help="picker.walkIn"
          value={bill.walkIn}
          onChange={(walkIn) => change({ walkIn })}
        />
      )}
      {(bill.party || !bill.walkIn) && <CustomerPicker label="sale.whoBuys" bill={bill} change={change} />}
    </div>
  )
}

/** Chooses whether a customer with free money on his khata pays only the rest, or the whole bill. */
function HeldMoneyChoice({ bill, figures: { held, total }, change }: MoneyProps) {
  const value = bill.fromKhata ?? undefined
  const take = (amount: number) => withValues('sale.take', { n: formatNumber(amount) })
  return (
    <div
      data-part="held"
      className={`rounded-card border-2 px-3 pt-1 pb-3 ${value === undefined ? 'border-gold' : 'border-line'}`}
    >
      <SegmentedChoice
        label={withValues('sale.fromKhata', { n: formatNumber(held) })}
        help="sale.fromKhata"
        options={[
          { value: true, text: take(rupeesToTake(remainingRupees(total, held))) },
          { value: false, text: take(total) },
        ]}
        value={value}
        onChange={(fromKhata) => change({ fromKhata })}
      />
    </div>
  )
}

function CashGiven({ bill, figures, change }: MoneyProps) {
  const { tendered, toTake, owed, kept } = figures
  const mayKeep = Math.min(figures.change, owed)
  return (
    <div data-part="cash" className="space-y-2">
      <AmountField
        label="sale.cashGiven"
        help="sale.cashGiven"
        value={bill.cashGiven}
        onChange={(cashGiven) => change({ cashGiven })}
      />
      <div aria-live="polite">
        {tendered !== undefined ? (
          <KeyValueRow
            k={toTake ? 'counter.leftToTake' : 'sale.change'}
            v={<MoneyAmount value={toTake || remainingRupees(figures.change, kept)} tone="ink" size="lg" />}
          />
        ) : (
          figures.isCashShort && (
            <div className="flex flex-wrap items-center justify-between gap-2">
              <Text text="sale.cashShort" tone="payable" bold />
              <ChipButton
                text="sale.restOnUdhaar"
                onClick={() =>
                  change({ payment: newPaymentDraft('udhaar'), ...cashAsPart({ bill, figures }) })
                }
              />
            </div>
          )
        )}
      </div>
      {mayKeep > 0 && (
        <OnOff
          box
          help="sale.toKhata"
          text={withValues('sale.toKhata', { n: formatMoney(mayKeep), due: formatMoney(owed) })}
          value={bill.toKhata}
          onChange={(toKhata) => change({ toKhata })}
        />
      )}
    </div>
  )
}

function UdhaarPanel({ bill, figures, change }: MoneyProps) {
  return (
    <KhataPanel>
      <DateField
        label="counter.promiseDate"
        hint="counter.promiseHint"
        help="sale.promiseDate"
        value={bill.dueDate}
        onChange={(dueDate) => change({ dueDate })}
      />
      <CustomerPicker bill={bill} change={change} />
      <HeldForBill figures={figures} />
      <div data-part="payment" className="space-y-4">
        <AmountField
          label="counter.paidNowOpt"
          help="common.paid"
          error={tooMuchError(Number(bill.paidNow), figures.total)}
          value={bill.paidNow}
          onChange={(paidNow) => change({ paidNow })}
        />
        <PartPaymentPicker
          value={bill.partPay}
          amount={figures.paid}
          onChange={(partPay) => change({ partPay })}
        />
      </div>
    </KhataPanel>
  )
}

/** Money from abroad rarely equals the bill's total. The difference goes on a khata, as udhaar or as an advance. */
function RemittancePanel({ bill, figures: { rest, advance }, change }: MoneyProps) {
  const { pick } = useUiLanguage()
  const text = fill(pick(rest ? 'paym.restUdhaar' : 'sale.staysAsAdvance'), {
    n: formatNumber(rest || advance),
  })
  return (
    <KhataPanel>
      <Text text={{ en: text }} bold />
      <CustomerPicker label={rest ? 'counter.whoTakes' : 'sale.whoBuys'} bill={bill} change={change} />
    </KhataPanel>
  )
}
