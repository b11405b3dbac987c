import { Check, HandHelping, Undo2, Wallet } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useNavigate } from 'react-router'
import type { RepairJob } from '../../../contract/repairs/repairs.ts'
import { repairStage } from '../../../contract/repairs/values.ts'
import { useIsOwnerOrManager, useSession } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import { BottomBar, Button, ErrorNote, Notice, Text, WithHelp } from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { owedToCustomerText } from './BillCard.tsx'
import { BillSheet } from './BillSheet.tsx'
import { CouldNotFixSheet } from './CouldNotFixSheet.tsx'
import { GiveBackSheet, handOverText } from './GiveBackSheet.tsx'

const statusChanges = [
  { status: 'in_progress', text: 'counter.startFix' },
  { status: 'waiting_parts', text: 'counter.waitParts' },
] as const

type Sheet = 'bill' | 'bill first' | 'give back' | 'could not fix' | 'undo'

/** Shows what can be done with a repair at its present stage. `children` are the buttons for labs, shown below. */
export function NextSteps({ repair, children }: { repair: RepairJob; children: ReactNode }) {
  const isTechnician = useSession(({ me }) => me?.user.role === 'technician')
  const mayManage = useIsOwnerOrManager()
  const [sheet, setSheet] = useState<Sheet | null>(null)
  const stage = repairStage(repair.status)
  const closeSheet = () => setSheet(null)
  // Once the phone is given back, the repair no longer contains the balance of the customer's khata. If the server's answer was
  // lost, the sheet is still open then, and would show wrong amounts. So it shows the repair as it was before.
  const [repairBeforeHandOver, setRepairBeforeHandOver] = useState(repair)
  if (repair !== repairBeforeHandOver && stage !== 'given') setRepairBeforeHandOver(repair)
  // True if the repair has no bill yet, for example because a lab has fixed the phone.
  const isUnbilled = repair.party_id !== null && repair.total === 0
  return (
    <>
      <OwedOnKhata repair={repair} />
      {(stage === 'take' || stage === 'fix') && <ProgressButtons repair={repair} onOpen={setSheet} />}
      {stage === 'ready' && !isTechnician && (
        <>
          {/* With an estimate, no warning is needed, because the button below opens the bill first. */}
          {isUnbilled && !repair.estimate && <Text text="repair.nothingBilled" tone="payable" bold />}
          <BottomBar>
            <Button
              type="button"
              full
              icon={<HandHelping size={20} />}
              text={handOverText(repair)}
              onClick={() => setSheet(isUnbilled && repair.estimate > 0 ? 'bill first' : 'give back')}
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
      {children}
      {sheet === 'bill' && <BillSheet repair={repair} onClose={closeSheet} onSaved={closeSheet} />}
      {sheet === 'bill first' && (
        <BillSheet repair={repair} onClose={closeSheet} onSaved={() => setSheet('give back')} />
      )}
      {sheet === 'give back' && <GiveBackSheet repair={repairBeforeHandOver} onClose={closeSheet} />}
      {sheet === 'could not fix' && <CouldNotFixSheet repair={repairBeforeHandOver} onClose={closeSheet} />}
      {sheet === 'undo' && <ReopenSheet repair={repair} onClose={closeSheet} />}
    </>
  )
}

/** After the phone was given back: shows what the customer or the shop still owes, with a link to the khata. */
function OwedOnKhata({ repair: { party_id, due, credit } }: { repair: RepairJob }) {
  const navigate = useNavigate()
  if (!due && !credit) return null
  return (
    <>
      {due > 0 && (
        <Notice tone="receivable" title={withValues('repair.owedByCustomer', { n: formatMoney(due) })} />
      )}
      {credit > 0 && <Notice tone="payable" title={owedToCustomerText(credit)} />}
      <BottomBar>
        <Button
          type="button"
          full
          icon={<Wallet size={20} />}
          text="repair.openKhata"
          onClick={() => navigate(`/parties/${party_id}`)}
        />
      </BottomBar>
    </>
  )
}

function ProgressButtons({ repair, onOpen }: { repair: RepairJob; onOpen: (sheet: Sheet) => void }) {
  const statusChange = useShopMutation('POST', () => `/api/v1/repairs/${repair.id}/status`)
  // If the customer has paid an advance, the sheet first says what happens to it.
  const markUnrepaired = () =>
    repair.advance ? onOpen('could not fix') : statusChange.mutate({ status: 'returned_unrepaired' })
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
        onClick={() => onOpen('bill')}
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
        <Button
          type="button"
          variant="secondary"
          size="sm"
          className="px-2!"
          text="counter.cantFix"
          loading={statusChange.isPending}
          onClick={markUnrepaired}
        />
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
