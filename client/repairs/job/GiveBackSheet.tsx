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

/** The shop's own phone goes back to its stock. */
export const handOverText = ({ party_id }: RepairJob) =>
  party_id === null ? 'stock.repairReturned' : 'counter.giveBackCustomer'

/** Hands the phone over. What is not paid, or paid too much, stays on the customer's khata. */
export function GiveBackSheet({ job, onClose }: { job: RepairJob; onClose: () => void }) {
  const isOwn = job.party_id === null
  const left = leftOf(job, job.total)
  // Until somebody types, it follows the bill: one that was saved a moment ago may still be on its way.
  const [typed, setTyped] = useState<string>()
  const taken = typed ?? String(job.taken_before ?? rupeesToTake(left))
  const [outside, setOutside] = useState('')
  // A job that is open again keeps what was promised.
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
        // The technician has saved another bill meanwhile: the customer pays that one.
        onError: (error) => isPreviewStale(error) && void refreshShop(),
      },
    )
  return (
    <BottomSheet open onClose={onClose} title={handOverText(job)}>
      {/* Also when another has changed the bill: what is taken follows it. */}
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
