import { Check, HandHelping, Undo2 } from 'lucide-react'
import { useState } from 'react'
import type { RepairJob } from '../../../contract/repairs/repairs.ts'
import { repairStage } from '../../../contract/repairs/values.ts'
import { useIsOwnerOrManager, useSession } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import { BottomBar, Button, ErrorNote, Notice, WithHelp } from '../../foundation/kit/index.ts'
import { LabPanel } from '../labs/LabPanel.tsx'
import { BillSheet } from './BillSheet.tsx'
import { GiveBackSheet, handOverText, owedToCustomerText } from './GiveBackSheet.tsx'

const statusChanges = [
  { status: 'in_progress', text: 'counter.startFix' },
  { status: 'waiting_parts', text: 'counter.waitParts' },
  { status: 'returned_unrepaired', text: 'counter.cantFix' },
] as const

type Sheet = 'bill' | 'bill first' | 'give back' | 'undo'

/** Shows what can be done with a repair at its present stage. */
export function NextSteps({ repair }: { repair: RepairJob }) {
  const isTechnician = useSession(({ me }) => me?.user.role === 'technician')
  const mayManage = useIsOwnerOrManager()
  const [sheet, setSheet] = useState<Sheet | null>(null)
  const stage = repairStage(repair.status)
  const closeSheet = () => setSheet(null)
  // Once the phone is given back, the repair no longer contains the balance of the customer's khata. If the server's answer was
  // lost, the sheet is still open then, and would show wrong amounts. So it shows the repair as it was before.
  const [repairBeforeHandOver, setRepairBeforeHandOver] = useState(repair)
  if (repair !== repairBeforeHandOver && stage !== 'given') setRepairBeforeHandOver(repair)
  // The repair has no bill yet though the customer was told a price, for example because a lab has fixed the phone.
  const isBillMissing = repair.party_id !== null && repair.total === 0 && repair.estimate > 0
  return (
    <>
      {repair.credit > 0 && <Notice tone="payable" title={owedToCustomerText(repair.credit)} />}
      {(stage === 'take' || stage === 'fix') && (
        <ProgressButtons repair={repair} onFixed={() => setSheet('bill')} />
      )}
      <LabPanel repair={repair} />
      {stage === 'ready' && !isTechnician && (
        <>
          <BottomBar>
            <Button
              type="button"
              full
              icon={<HandHelping size={20} />}
              text={handOverText(repair)}
              onClick={() => setSheet(isBillMissing ? 'bill first' : 'give back')}
            />
          </BottomBar>
          <Button
            type="button"
            full
            variant="secondary"
            size="md"
            text="counter.billTitle"
            onClick={() => setSheet('bill')}
          />
        </>
      )}
      {stage === 'given' && repair.status !== 'cancelled' && mayManage && (
        <Button
          type="button"
          full
          variant="secondary"
          size="md"
          icon={<Undo2 size={18} />}
          text="repair.undo.title"
          onClick={() => setSheet('undo')}
        />
      )}
      {sheet === 'bill' && <BillSheet repair={repair} onClose={closeSheet} onSaved={closeSheet} />}
      {sheet === 'bill first' && (
        <BillSheet repair={repair} onClose={closeSheet} onSaved={() => setSheet('give back')} />
      )}
      {sheet === 'give back' && <GiveBackSheet repair={repairBeforeHandOver} onClose={closeSheet} />}
      {sheet === 'undo' && <ReopenSheet repair={repair} onClose={closeSheet} />}
    </>
  )
}

function ProgressButtons({ repair, onFixed }: { repair: RepairJob; onFixed: () => void }) {
  const statusChange = useShopMutation('POST', () => `/api/v1/repairs/${repair.id}/status`)
  // While the phone is at a lab, "Fixed" is only a secondary button.
  const isMainAction = !repair.at_lab
  const fixedButton = (
    <WithHelp help="repair.steps">
      <Button
        type="button"
        full
        variant={isMainAction ? 'primary' : 'secondary'}
        icon={<Check size={20} />}
        text="counter.markReady"
        onClick={onFixed}
      />
    </WithHelp>
  )
  return (
    <>
      {isMainAction ? (
        <BottomBar>
          <div className="flex-1">{fixedButton}</div>
        </BottomBar>
      ) : (
        fixedButton
      )}
      {/*
       * If there are only two buttons, the first is twice as wide. So "Could not fix" never moves, and nobody taps it by mistake.
       */}
      <div className="grid grid-cols-3 gap-2 [&>:first-child:nth-last-child(2)]:col-span-2">
        {statusChanges
          .filter(({ status }) => status !== repair.status)
          .map(({ status, text }) => (
            <Button
              key={status}
              type="button"
              variant="secondary"
              size="sm"
              className="px-2!"
              text={text}
              loading={statusChange.isPending}
              onClick={() => statusChange.mutate({ status })}
            />
          ))}
      </div>
      <ErrorNote error={statusChange.error} />
    </>
  )
}

function ReopenSheet({ repair, onClose }: { repair: RepairJob; onClose: () => void }) {
  const reopenRepair = useShopMutation('POST', () => `/api/v1/repairs/${repair.id}/reopen`)
  return (
    <ConfirmDelete
      open
      onClose={onClose}
      title="repair.undo.title"
      name={repair.device_desc}
      hint={
        !repair.party_id
          ? 'repair.undo.forShop'
          : repair.status === 'delivered'
            ? 'repair.undo.forCustomer'
            : 'repair.undo.unrepaired'
      }
      reason
      onConfirm={(reason) => reopenRepair.mutateAsync({ reason })}
    />
  )
}
