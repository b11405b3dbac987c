import { roundDownRupees, toPaisa, toRupees } from '../../../contract/money.ts'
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
  Text,
} from '../../foundation/kit/index.ts'
import { fillIn, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { PartyNameWithDetails } from '../../parties/partyFacts.tsx'
import { CoveredAmountNotice } from '../../parties/payments/CoveredAmountNotice.tsx'
import { PaymentMethodPicker } from '../../parties/payments/PaymentMethodPicker.tsx'
import {
  newPaymentDraft,
  paymentDetailsOf,
  paymentDraftComplete,
} from '../../parties/payments/paymentDraft.ts'
import { type DeviceFormLine, deviceLinePayload } from '../../stock/form/line.ts'
import { DeviceRow } from '../../stock/list/DeviceRow.tsx'
import { BalanceAfter } from '../BalanceAfter.tsx'
import { billsBalance, isMoneyUsedError, reloadCustomer } from '../customer.ts'
import { OldPhoneCard } from './PhoneSteps.tsx'

/** By default, the customer pays nothing now, and the shop pays everything that it owes. */
export const newSettlement = () => ({ paid: '', refund: null as string | null, payment: newPaymentDraft() })
type TypedMoney = ReturnType<typeof newSettlement>

export function exchangeMoney(
  price: number,
  tradeIn: number,
  party: Party,
  typed: Omit<TypedMoney, 'payment'>,
) {
  const difference = toPaisa(price) - toPaisa(tradeIn)
  const paisaOf = (text: string) => Math.max(0, toPaisa(toNumber(text)))
  const paid = difference > 0 ? paisaOf(typed.paid) : 0
  const owed = Math.max(0, -difference)
  const refund = typed.refund === null ? owed : Math.min(owed, paisaOf(typed.refund))
  const before = toPaisa(party.balance)
  const balance = before + difference - paid + refund
  const held = toPaisa(roundDownRupees(Math.max(0, -billsBalance(party))))
  return {
    difference: toRupees(difference),
    paid: toRupees(paid),
    refund: toRupees(refund),
    balance: toRupees(balance),
    /** `held`: the customer's free money. `toTake`: what he still has to pay. */
    held: toRupees(held),
    toTake: toRupees(Math.max(0, difference - held)),
    /** The part of the difference that the customer's free money pays. */
    fromKhata: toRupees(Math.min(held, Math.max(0, difference - paid))),
    /** By how much the customer's debt on his khata grows. Free money on the khata doesn't count as debt. */
    addedToKhata: toRupees(difference > 0 ? Math.max(0, balance) - Math.max(0, before) : balance - before),
  }
}

interface Props {
  party: Party
  old: DeviceFormLine
  phone: Device
  price: number
  money: TypedMoney
  onMoney: (money: TypedMoney) => void
  entry: Entry
  onSaved: (exchange: SavedExchange) => void
  onPartyReloaded: (party: Party) => void
}

export function SettleStep({
  party,
  old,
  phone,
  price,
  money,
  onMoney,
  entry,
  onSaved,
  onPartyReloaded,
}: Props) {
  const { pick } = useUiLanguage()
  const write = useShopMutation('POST', () => '/api/v1/exchanges', { entry, hasReceipt: true })
  const previous = party.balance
  const { difference, paid, refund, balance, held, toTake, fromKhata, addedToKhata } = exchangeMoney(
    price,
    toNumber(old.cost),
    party,
    money,
  )
  const moves = paid + refund > 0
  const isTooMuch = paid > Math.max(0, difference)
  const isUnclear = moves && !paymentDraftComplete(money.payment)
  const save = () =>
    write.mutate(
      {
        party_id: party.id,
        trade_in: [deviceLinePayload(old)],
        devices: [{ device_id: phone.id, price }],
        paid,
        refund,
        ...(moves && { payment: paymentDetailsOf(money.payment) }),
        ...(fromKhata > 0 && { from_khata: fromKhata }),
      },
      {
        onSuccess: onSaved,
        onError: (error) => isMoneyUsedError(error) && void reloadCustomer(party).then(onPartyReloaded),
      },
    )

  useResumeIfSending(entry, save)

  const size = formatMoney(Math.abs(difference))
  return (
    <Columns>
      <Column>
        <OldPhoneCard line={old} />
        <CardList>
          {/* Show the agreed price instead of the asking price. */}
          <DeviceRow d={{ ...phone, asking_price: price }} />
        </CardList>
        <div className="card px-4 py-2">
          <KeyValueRow k="party.one" v={<PartyNameWithDetails party={party} />} />
          <KeyValueRow
            k="exchange.newDevice"
            help="exchange.newPrice"
            v={<MoneyAmount value={price} tone="ink" />}
          />
          <KeyValueRow
            k="exchange.tradeValue"
            help="exchange.tradeValue"
            v={<span className="number">{`− ${formatMoney(old.cost)}`}</span>}
          />
          {previous !== 0 && (
            <KeyValueRow
              k="exchange.previous"
              help="exchange.previous"
              v={<PartyBalance value={previous} />}
            />
          )}
        </div>
      </Column>
      <Column>
        <Figure
          main
          label={
            difference > 0
              ? 'exchange.customerPays'
              : difference < 0
                ? 'exchange.shopPays'
                : 'exchange.noDifference'
          }
          tone={difference > 0 ? 'receivable' : difference < 0 ? 'payable' : 'ok'}
          help="exchange.difference"
          value={size}
          {...(toTake > 0 && {
            note: held
              ? fillIn(pick('exchange.restPaid'), { held: formatMoney(held), n: formatMoney(toTake) })
              : pick('exchange.allPaid'),
            pressed: paid === toTake,
            onClick: () => onMoney({ ...money, paid: paid === toTake ? '' : String(toTake) }),
          })}
        />
        {difference > 0 && toTake === 0 && (
          <CoveredAmountNotice direction="in" due={difference} held={difference} />
        )}
        <Form onSubmit={save}>
          {difference > 0 && (
            <AmountField
              label="common.paid"
              help="common.paid"
              hint="exchange.paidHint"
              error={isTooMuch ? tooLargeMessage(size) : undefined}
              value={money.paid}
              onChange={(typed) => onMoney({ ...money, paid: typed })}
            />
          )}
          {difference < 0 && (
            <AmountField
              label="exchange.shopPaysNow"
              help="exchange.shopPaysNow"
              hint="exchange.paidHint"
              value={money.refund ?? String(refund)}
              maxValue={-difference}
              onChange={(typed) => onMoney({ ...money, refund: typed })}
            />
          )}
          {moves && (
            <div data-part="payment">
              <PaymentMethodPicker
                udhaar={false}
                value={money.payment}
                onChange={(payment) => onMoney({ ...money, payment })}
              />
            </div>
          )}
          <BalanceAfter balance={balance} format={formatMoney} help="exchange.newBalance" />
          {addedToKhata !== 0 && (
            <Text
              text={withValues('exchange.notPaidNow', {
                n: formatMoney(Math.abs(addedToKhata)),
                name: party.name,
              })}
              bold
              tone={addedToKhata > 0 ? 'receivable' : 'payable'}
            />
          )}
          {/*
           * Not in the bottom bar, which would hide the payment fields on a phone. The user could then save without entering the
           * payment, and the whole amount would go on udhaar.
           */}
          <SaveButton
            write={write}
            text="exchange.confirm"
            missing={isTooMuch ? 'common.paid' : isUnclear ? 'payment' : undefined}
          />
        </Form>
      </Column>
    </Columns>
  )
}
