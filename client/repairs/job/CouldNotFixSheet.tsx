import type { RepairJob } from '../../../contract/repairs/jobs.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { BottomSheet, Button, ErrorNote, Text } from '../../foundation/kit/index.ts'
import { OverpaidNotices } from './BillCard.tsx'

/** Ends a repair that failed. If the customer collects his phone later, the repair stays open until then. */
export function CouldNotFixSheet({ repair, onClose }: { repair: RepairJob; onClose: () => void }) {
  const statusChange = useShopMutation('POST', () => `/api/v1/repairs/${repair.id}/status`)
  const endRepair = (still_here: boolean) =>
    statusChange.mutate({ status: 'returned_unrepaired', still_here }, { onSuccess: onClose })
  return (
    <BottomSheet open onClose={onClose} title="counter.cantFix">
      <div className="space-y-4">
        <Text text="repair.unfixed.takesItNow" bold />
        {repair.advance > 0 && <OverpaidNotices repair={repair} total={0} />}
        <ErrorNote error={statusChange.error} />
        <Button
          type="button"
          full
          text="repair.unfixed.yesNow"
          loading={statusChange.isPending}
          onClick={() => endRepair(false)}
        />
        {!repair.unfixed && (
          <>
            <Button
              type="button"
              full
              variant="secondary"
              text="repair.unfixed.fetchesLater"
              loading={statusChange.isPending}
              onClick={() => endRepair(true)}
            />
            <Text
              text={repair.party_phone ? 'repair.unfixed.staysOpenWithMessage' : 'repair.unfixed.staysOpen'}
              size="sm"
              tone="muted"
            />
          </>
        )}
      </div>
    </BottomSheet>
  )
}
