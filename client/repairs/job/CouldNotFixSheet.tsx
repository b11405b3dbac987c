import { remainingRupees } from '../../../contract/money.ts'
import type { RepairJob } from '../../../contract/repairs/jobs.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { BottomSheet, Button, ErrorNote, Notice, Text } from '../../foundation/kit/index.ts'
import { owedToCustomer } from './BillCard.tsx'

/** Ends a repair that failed. If the customer collects his phone later, the repair stays open until then. */
export function CouldNotFixSheet({ job, onClose }: { job: RepairJob; onClose: () => void }) {
  const change = useShopMutation('POST', () => `/api/v1/repairs/${job.id}/status`)
  const giveBack = (still_here: boolean) =>
    change.mutate({ status: 'returned_unrepaired', still_here }, { onSuccess: onClose })
  // What the shop owes the customer, after subtracting his debts.
  const owed = remainingRupees(job.advance + job.khata, 0)
  return (
    <BottomSheet open onClose={onClose} title="counter.cantFix">
      <div className="space-y-4">
        <Text text="repair.unfixed.takesItNow" bold />
        {job.advance > 0 && owed > 0 && <Notice title={owedToCustomer(owed)} />}
        <ErrorNote error={change.error} />
        <Button
          type="button"
          full
          text="repair.unfixed.yesNow"
          loading={change.isPending}
          onClick={() => giveBack(false)}
        />
        {!job.unfixed && (
          <>
            <Button
              type="button"
              full
              variant="secondary"
              text="repair.unfixed.fetchesLater"
              loading={change.isPending}
              onClick={() => giveBack(true)}
            />
            <Text
              text={job.party_phone ? 'repair.unfixed.staysOpenWithMessage' : 'repair.unfixed.staysOpen'}
              size="sm"
              tone="muted"
            />
          </>
        )}
      </div>
    </BottomSheet>
  )
}
