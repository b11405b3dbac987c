import { toPaisa, toRupees } from '../../../contract/money.ts'
import type { Party } from '../../../contract/parties.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { SavedExchange } from '../../../contract/trade/exchanges.ts'
import { type Entry, useResumeIfSending } from '../../foundation/connection/entries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatMoney, toNumber } from '../../foundation/format/index.ts'
import { tooLargeMessage } from '../../foundation/kit/fieldMessages.ts'
import {
  AmountField,
  CardList,
  Column,
  Columns,
  Figure,
  Form,
  KeyValueRow,
  MoneyAmount,
  PartyBalance,
  SaveButton,
} from '../../foundation/kit/index.ts'
import { CoveredAmountNotice } from '../../parties/payments/CoveredAmountNotice.tsx'
import { PaymentMethodPicker } from '../../parties/payments/PaymentMethodPicker.tsx'
import {
  newPaymentDraft,
  paymentDetailsOf,
  paymentDraftComplete,
} from '../../parties/payments/paymentDraft.ts'
import { type DeviceFormLine, deviceLinePayload } from '../../stock/form/line.ts'
import { DeviceRow } from '../../stock/list/DeviceRow.tsx'
import { findUsableFreeMoney, reloadPartyIfFreeMoneySpent } from '../customer.ts'
import { NewBalanceNotice } from '../NewBalanceNotice.tsx'
import { OldPhoneCard } from './PhoneSteps.tsx'

/** By default, the customer pays nothing now, and the shop pays everything that it owes. */
export const newExchangeMoneyDraft = () => ({
  paid: '',
  refund: null as string | null,
  payment: newPaymentDraft(),
})
type ExchangeMoneyDraft = ReturnType<typeof newExchangeMoneyDraft>

export function calculateExchangeMoney(
  newPhonePrice: number,
  tradeIn: number,
  party: Party,
  typedMoney: Omit<ExchangeMoneyDraft, 'payment'>,
) {
  const difference = toPaisa(newPhonePrice) - toPaisa(tradeIn)
  const parsePaisa = (text: string) => Math.max(0, toPaisa(toNumber(text)))
  const paid = difference > 0 ? parsePaisa(typedMoney.paid) : 0
  const owedByShop = Math.max(0, -difference)
  const refund = typedMoney.refund === null ? owedByShop : Math.min(owedByShop, parsePaisa(typedMoney.refund))
  const previousBalance = toPaisa(party.balance)
  const freeMoney = toPaisa(findUsableFreeMoney(party))
  return {
    difference: toRupees(difference),
    paid: toRupees(paid),
    refund: toRupees(refund),
    balance: toRupees(previousBalance + difference - paid + refund),
    /** The part of the difference that the customer's free money can pay, if he pays nothing now. */
    maxFreeMoney: toRupees(Math.min(freeMoney, Math.max(0, difference))),
    /** The part of the difference that the customer's free money pays. */
    usedFreeMoney: toRupees(Math.min(freeMoney, Math.max(0, difference - paid))),
  }
}

interface Props {
  party: Party
  oldPhone: DeviceFormLine
  newPhone: Device
  price: number
  money: ExchangeMoneyDraft
  onMoneyChange: (money: ExchangeMoneyDraft) => void
  entry: Entry
  onSaved: (exchange: SavedExchange) => void
  onPartyReloaded: (party: Party) => void
}

export function ExchangePaymentStep({
  party,
  oldPhone,
  newPhone,
  price,
  money,
  onMoneyChange,
  entry,
  onSaved,
  onPartyReloaded,
}: Props) {
  const saveMutation = useShopMutation('POST', () => '/api/v1/exchanges', { entry, hasReceipt: true })
  const previousBalance = party.balance
  const { difference, paid, refund, balance, maxFreeMoney, usedFreeMoney } = calculateExchangeMoney(
    price,
    toNumber(oldPhone.cost),
    party,
    money,
  )
  const isMoneyPaidNow = paid + refund > 0
  const isPaidAboveDifference = paid > Math.max(0, difference)
  const isPaymentIncomplete = isMoneyPaidNow && !paymentDraftComplete(money.payment)
  const save = () =>
    saveMutation.mutate(
      {
        party_id: party.id,
        trade_in: [deviceLinePayload(oldPhone)],
        devices: [{ device_id: newPhone.id, price }],
        paid,
        refund,
        ...(isMoneyPaidNow && { payment: paymentDetailsOf(money.payment) }),
        ...(usedFreeMoney > 0 && { from_khata: usedFreeMoney }),
      },
      {
        onSuccess: onSaved,
        onError: (error) => void reloadPartyIfFreeMoneySpent(error, party, onPartyReloaded),
      },
    )

  useResumeIfSending(entry, save)

  const differenceText = formatMoney(Math.abs(difference))
  return (
    <Columns>
      <Column>
        <OldPhoneCard line={oldPhone} />
        <CardList>
          {/* Show the agreed price instead of the asking price. */}
          <DeviceRow unit={{ ...newPhone, asking_price: price }} />
        </CardList>
        <div className="card px-4 py-2">
          <KeyValueRow
            k="exchange.newDevice"
            help="exchange.newPrice"
            v={<MoneyAmount value={price} tone="ink" />}
          />
          <KeyValueRow
            k="exchange.tradeValue"
            help="exchange.tradeValue"
            v={<span className="number">{`− ${formatMoney(oldPhone.cost)}`}</span>}
          />
          {previousBalance !== 0 && (
            <KeyValueRow
              k="exchange.previous"
              help="exchange.previous"
              v={<PartyBalance value={previousBalance} />}
            />
          )}
        </div>
      </Column>
      <Column>
        <Figure
          isMain
          label={
            difference > 0 ? 'exchange.customerPays' : difference < 0 ? 'exchange.shopPays' : 'exchange.even'
          }
          tone={difference > 0 ? 'receivable' : difference < 0 ? 'payable' : 'ok'}
          help="exchange.difference"
          value={differenceText}
        />
        <CoveredAmountNotice direction="in" unpaid={difference} coveredAmount={maxFreeMoney} />
        <Form onSubmit={save}>
          {difference > 0 && (
            <AmountField
              label="sale.paidNow"
              help="common.paid"
              hint="exchange.paidHint"
              error={isPaidAboveDifference ? tooLargeMessage(differenceText) : undefined}
              value={money.paid}
              onChange={(typedAmount) => onMoneyChange({ ...money, paid: typedAmount })}
            />
          )}
          {difference < 0 && (
            <AmountField
              label="exchange.shopPaysNow"
              help="exchange.shopPaysNow"
              // If the customer owes other money, the rest only reduces his debt.
              hint={previousBalance > 0 ? 'exchange.paidHint' : 'exchange.shopPaysHint'}
              value={money.refund ?? String(refund)}
              maxValue={-difference}
              onChange={(typedAmount) => onMoneyChange({ ...money, refund: typedAmount })}
            />
          )}
          {isMoneyPaidNow && (
            <div data-part="payment">
              <PaymentMethodPicker
                offersUdhaar={false}
                value={money.payment}
                onChange={(payment) => onMoneyChange({ ...money, payment })}
              />
            </div>
          )}
          <NewBalanceNotice balance={balance} formatAmount={formatMoney} help="exchange.newBalance" />
          {/*
           * Don't put this button into the bottom bar: on a phone, the bar would hide the payment fields. The user could then save
           * without entering the payment, and the whole amount would go on udhaar.
           */}
          <SaveButton
            mutation={saveMutation}
            text="exchange.confirm"
            missingField={
              isPaidAboveDifference ? 'sale.paidNow' : isPaymentIncomplete ? 'payment' : undefined
            }
          />
        </Form>
      </Column>
    </Columns>
  )
}
