import { useState } from 'react'
import { roundUpRupees, subtractRupees, sumOf } from '../../../contract/money.ts'
import type { RepairJob } from '../../../contract/repairs/repairs.ts'
import { refreshShopData, useShopQuery } from '../../foundation/connection/queries.ts'
import { ApiError } from '../../foundation/connection/requests.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import {
  AmountField,
  BottomSheet,
  Form,
  IgnoreEarlyTaps,
  Notice,
  NumberField,
  SaveButton,
  Text,
  useOwnerPin,
} from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { AmountToCollect, TotalAndAdvance, unpaidAmount } from './BillCard.tsx'

/** Returns the text of the button that ends a repair. The shop's own phone isn't given to a customer, but returns to stock. */
export const handOverText = ({ party_id }: RepairJob) =>
  party_id === null ? 'stock.repairReturned' : 'counter.giveBackCustomer'

/** Gives the phone back to its owner. An unpaid rest or an overpayment is booked on his khata. */
export function GiveBackSheet({ repair, onClose }: { repair: RepairJob; onClose: () => void }) {
  // Load the repair again when the sheet opens, because a colleague may have changed the bill. The page then passes the new
  // version to this sheet.
  useShopQuery(`/api/v1/repairs/${repair.id}`, { staleTime: 0 })
  const belongsToShop = repair.party_id === null
  const unpaid = unpaidAmount(repair, repair.total)
  // The amount that the user has typed. Until then, the field shows the rest of the bill or, for a reopened repair, what the
  // customer paid when he fetched the phone.
  const [typedPayment, setTypedPayment] = useState<string>()
  const payment = typedPayment ?? String(repair.taken_before ?? roundUpRupees(unpaid))
  const [outsideCost, setOutsideCost] = useState('')
  // If the repair was opened again, begin with the warranty that was promised before.
  const [warrantyDays, setWarrantyDays] = useState(repair.warranty_days ? String(repair.warranty_days) : '')
  const handOverPhone = useShopMutation('POST', () => `/api/v1/repairs/${repair.id}/deliver`)
  const { approval, field: pinField, write: requestState } = useOwnerPin(handOverPhone, 'repair.ownerPin')
  const paidNow = belongsToShop ? 0 : Number(payment)
  const fromKhata = Math.min(repair.khata, subtractRupees(repair.total, repair.advance + paidNow))
  const giveBack = () =>
    handOverPhone.mutate(
      {
        paid: paidNow,
        ...(warrantyDays && { warranty_days: Number(warrantyDays) }),
        ...(outsideCost && { outside_cost: Number(outsideCost) }),
        bill_token: repair.bill_token,
        ...(fromKhata > 0 && { from_khata: fromKhata }),
        ...approval,
      },
      {
        onSuccess: onClose,
        // The technician has changed the bill in the meantime, or another till has used the customer's money. Load the repair
        // again, so that the customer pays the new amount.
        onError: (error) =>
          error instanceof ApiError &&
          ['preview_stale', 'customer_money_used'].includes(error.code) &&
          void refreshShopData(),
      },
    )
  return (
    <BottomSheet open onClose={onClose} title={handOverText(repair)}>
      {/* If the bill or the customer's money changes, ignore taps for a moment, so that the user sees the new amount first. */}
      <IgnoreEarlyTaps key={`${repair.bill_token} ${unpaid}`}>
        <Form onSubmit={giveBack}>
          <div className="card px-4 py-2">
            <TotalAndAdvance repair={repair} total={repair.total} />
            {belongsToShop ? <UncostedAmountNote repair={repair} /> : <AmountToCollect amount={unpaid} />}
          </div>
          {belongsToShop && <MissingPurchaseNotice parts={repair.parts} />}
          {!belongsToShop && (
            <AmountField
              label="counter.takeNow"
              help="common.paid"
              value={payment}
              onChange={setTypedPayment}
            />
          )}
          {!belongsToShop && paidNow < unpaid && (
            <Text text="counter.restToKhata" size="sm" tone="receivable" bold />
          )}
          <OverpaidNotices repair={repair} paid={paidNow} />
          {belongsToShop && !repair.trips.some(({ status }) => status === 'back') && (
            <AmountField
              label="counter.outsideCostOpt"
              help="repair.outsideCost"
              value={outsideCost}
              onChange={setOutsideCost}
            />
          )}
          <NumberField
            label="counter.warrantyOpt"
            help="warranty"
            decimals={0}
            maxLength={4}
            value={warrantyDays}
            onChange={setWarrantyDays}
          />
          {pinField}
          {!belongsToShop && repair.total === 0 && <Text text="repair.nothingBilled" tone="payable" bold />}
          <SaveButton mutation={requestState} text={handOverText(repair)} />
        </Form>
      </IgnoreEarlyTaps>
    </BottomSheet>
  )
}

/**
 * Shows how much of the bill isn't added to the cost of the shop's own phone: the work charge, and the price of spare parts that
 * didn't come from stock.
 */
function UncostedAmountNote({ repair: { parts, labour } }: { repair: RepairJob }) {
  const partsNotFromStock = parts.filter((part) => !part.accessory_id)
  const uncostedAmount = sumOf(partsNotFromStock, ({ qty, unit_price }) => qty * unit_price) + labour
  if (!uncostedAmount) return null
  return (
    <Text text={withValues('repair.noCost', { n: formatMoney(uncostedAmount) })} size="sm" tone="muted" />
  )
}

/**
 * Says what happens to the money that the customer has paid above the total: it first pays his debts (a negative `khata`), and the
 * shop owes him the rest.
 */
function OverpaidNotices({ repair, paid }: { repair: RepairJob; paid: number }) {
  const { advance, khata, total } = repair
  const owedToCustomer = subtractRupees(advance + khata + paid, total)
  const paidKhataDebt = subtractRupees(subtractRupees(advance + paid, total), owedToCustomer)
  return (
    <>
      {paidKhataDebt >= 1 && (
        <Notice title={withValues('repair.takenOffKhata', { n: formatMoney(paidKhataDebt) })} />
      )}
      {owedToCustomer >= 1 && <Notice title={owedToCustomerText(owedToCustomer)} />}
    </>
  )
}

export const owedToCustomerText = (amount: number) =>
  withValues('repair.owedToCustomer', { n: formatMoney(amount) })

/**
 * Asks the user to enter the purchase of spare parts that are built into the shop's own phone, but were never in stock. A purchase
 * that is entered after the repair doesn't raise the phone's cost.
 */
function MissingPurchaseNotice({ parts }: Pick<RepairJob, 'parts'>) {
  const { data: items = [] } = useShopQuery('/api/v1/accessories')
  // `fitted`: the pieces that are built into phones in repair. If they are more than the stock, their purchase is missing.
  const missingParts = parts.filter(({ accessory_id }) =>
    items.some(({ id, qty, fitted }) => id === accessory_id && qty < fitted),
  )
  if (!missingParts.length) return null
  const names = missingParts.map(({ description }) => description).join(', ')
  return <Notice title={withValues('repair.buyPartFirst', { part: names })} />
}
