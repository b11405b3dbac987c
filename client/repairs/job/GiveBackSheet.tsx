import { useState } from 'react'
import { roundUpRupees, subtractRupees } from '../../../contract/money.ts'
import type { RepairJob } from '../../../contract/repairs/repairs.ts'
import { refreshShopData, useShopQuery } from '../../foundation/connection/queries.ts'
import { ApiError } from '../../foundation/connection/requests.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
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
import {
  AmountToCollect,
  OverpaidNotices,
  TotalAndAdvance,
  UncostedAmountNote,
  unpaidAmount,
} from './BillCard.tsx'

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
          <OverpaidNotices repair={repair} paid={paidNow} total={repair.total} />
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
