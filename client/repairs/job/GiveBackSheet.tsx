import { useState } from 'react'
import { remainingRupees, rupeesToTake } from '../../../contract/money.ts'
import type { RepairJob } from '../../../contract/repairs/jobs.ts'
import { refreshShop } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { isPreviewStale } from '../../foundation/corrections/index.ts'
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
import { LeftToTake, leftOf, NoCost, owedToCustomer, TotalAndAdvance } from './BillCard.tsx'

/** The shop's own phone isn't given to a customer, but returns to stock. */
export const handOverText = ({ party_id }: RepairJob) =>
  party_id === null ? 'stock.repairReturned' : 'counter.giveBackCustomer'

/** Gives the phone back to its owner. An unpaid rest or an overpayment is booked on his khata. */
export function GiveBackSheet({ job, onClose }: { job: RepairJob; onClose: () => void }) {
  const isOwn = job.party_id === null
  const left = leftOf(job, job.total)
  // The amount that the user has typed. Until then, the field shows the rest of the bill or, for a reopened repair, what the
  // customer paid when he fetched the phone.
  const [typed, setTyped] = useState<string>()
  const taken = typed ?? String(job.taken_before ?? rupeesToTake(left))
  const [outside, setOutside] = useState('')
  // If the repair was opened again, begin with the warranty that was promised before.
  const [warranty, setWarranty] = useState(job.warranty_days ? String(job.warranty_days) : '')
  const deliver = useShopMutation('POST', () => `/api/v1/repairs/${job.id}/deliver`)
  const { approval, field: pinField, write } = useOwnerPin(deliver, 'repair.ownerPin')
  const paid = isOwn ? 0 : Number(taken)
  const tooMuch = remainingRupees(job.advance + job.khata + paid, job.total)
  const giveBack = () =>
    deliver.mutate(
      {
        paid,
        ...(warranty && { warranty_days: Number(warranty) }),
        ...(outside && { outside_cost: Number(outside) }),
        bill_token: job.bill_token,
        ...approval,
      },
      {
        onSuccess: onClose,
        // The technician has changed the bill in the meantime. Load it, so that the customer pays the new amount.
        onError: (error) => isPreviewStale(error) && void refreshShop(),
      },
    )
  return (
    <BottomSheet open onClose={onClose} title={handOverText(job)}>
      {/* If somebody else changes the bill, ignore taps for a moment, so that the user sees the new amount first. */}
      <IgnoreEarlyTaps key={job.bill_token}>
        <Form onSubmit={giveBack}>
          <div className="card px-4 py-2">
            <TotalAndAdvance job={job} total={job.total} />
            {isOwn ? <NoCost of={job} /> : <LeftToTake amount={left} />}
          </div>
          {!isOwn && (
            <AmountField label="counter.takeNow" help="common.paid" value={taken} onChange={setTyped} />
          )}
          {!isOwn && paid < left && <Text text="counter.restToKhata" size="sm" tone="receivable" bold />}
          {tooMuch >= 1 && <Notice title={owedToCustomer(tooMuch)} />}
          {isOwn && !job.trips.some(({ status }) => status === 'back') && (
            <AmountField
              label="counter.outsideCostOpt"
              help="repair.outsideCost"
              value={outside}
              onChange={setOutside}
            />
          )}
          <NumberField
            label="counter.warrantyOpt"
            help="warranty"
            decimals={0}
            maxLength={4}
            value={warranty}
            onChange={setWarranty}
          />
          {pinField}
          {!isOwn && job.total === 0 && <Text text="repair.nothingBilled" tone="payable" bold />}
          <SaveButton write={write} text={handOverText(job)} />
        </Form>
      </IgnoreEarlyTaps>
    </BottomSheet>
  )
}
