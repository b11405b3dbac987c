import type { RepairJob } from '../../../contract/repairs/repairs.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { BottomSheet, Form, SaveButton } from '../../foundation/kit/index.ts'
import { OverpaidNotices } from './BillCard.tsx'

/** Ends a repair that failed, and says where the customer's advance goes. */
export function CouldNotFixSheet({ repair, onClose }: { repair: RepairJob; onClose: () => void }) {
  const statusChange = useShopMutation('POST', () => `/api/v1/repairs/${repair.id}/status`)
  return (
    <BottomSheet open onClose={onClose} title="counter.cantFix">
      <Form onSubmit={() => statusChange.mutate({ status: 'returned_unrepaired' }, { onSuccess: onClose })}>
        <OverpaidNotices repair={repair} total={0} />
        <SaveButton mutation={statusChange} text="counter.cantFix" />
      </Form>
    </BottomSheet>
  )
}
