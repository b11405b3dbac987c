import { Check, HandHelping, Undo2, Wallet } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useNavigate } from 'react-router'
import type { RepairJob } from '../../../contract/repairs/jobs.ts'
import { stageOf } from '../../../contract/repairs/values.ts'
import { useIsOwnerOrManager, useSession } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import { BottomBar, Button, ErrorNote, Notice, Text, WithHelp } from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { owedToCustomer } from './BillCard.tsx'
import { BillSheet } from './BillSheet.tsx'
import { CouldNotFixSheet } from './CouldNotFixSheet.tsx'
import { GiveBackSheet, handOverText } from './GiveBackSheet.tsx'

const changes = [
  { status: 'in_progress', text: 'counter.startFix' },
  { status: 'waiting_parts', text: 'counter.waitParts' },
] as const

type Sheet = 'bill' | 'bill first' | 'give back' | 'could not fix' | 'undo'

/** Shows what can be done with a repair at its present stage. `children` are the buttons for labs, shown below. */
export function NextSteps({ job, children }: { job: RepairJob; children: ReactNode }) {
  const isTechnician = useSession(({ me }) => me?.user.role === 'technician')
  const mayManage = useIsOwnerOrManager()
  const [sheet, setSheet] = useState<Sheet | null>(null)
  const stage = stageOf(job.status)
  const close = () => setSheet(null)
  // True if the repair has no bill yet, for example because a lab has fixed the phone.
  const isUnbilled = job.party_id !== null && job.total === 0
  return (
    <>
      {(job.due > 0 || job.credit > 0) && <OnKhata job={job} />}
      {job.unfixed && (
        <>
          <Notice tone="payable" title="repair.unfixed.waits" />
          {!isTechnician && (
            <BottomBar>
              <Button
                type="button"
                full
                icon={<HandHelping size={20} />}
                text={handOverText(job)}
                onClick={() => setSheet('could not fix')}
              />
            </BottomBar>
          )}
        </>
      )}
      {(stage === 'take' || stage === 'fix') && <OnTheBench job={job} onOpen={setSheet} />}
      {stage === 'ready' && !isTechnician && (
        <>
          {/* With an estimate, no warning is needed, because the button below opens the bill first. */}
          {isUnbilled && !job.estimate && <Text text="repair.nothingBilled" tone="payable" bold />}
          <BottomBar>
            <Button
              type="button"
              full
              icon={<HandHelping size={20} />}
              text={handOverText(job)}
              onClick={() => setSheet(isUnbilled && job.estimate > 0 ? 'bill first' : 'give back')}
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
      {stage === 'given' && job.status !== 'cancelled' && mayManage && (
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
      {sheet === 'bill' && <BillSheet job={job} onClose={close} onSaved={close} />}
      {sheet === 'bill first' && (
        <BillSheet job={job} onClose={close} onSaved={() => setSheet('give back')} />
      )}
      {sheet === 'give back' && <GiveBackSheet job={job} onClose={close} />}
      {sheet === 'could not fix' && <CouldNotFixSheet job={job} onClose={close} />}
      {sheet === 'undo' && <UndoSheet job={job} onClose={close} />}
    </>
  )
}

/** After the phone was given back: shows what the customer or the shop still owes, with a link to the khata, where it is paid. */
function OnKhata({ job: { party_id, due, credit } }: { job: RepairJob }) {
  const navigate = useNavigate()
  return (
    <>
      <Notice
        tone={due ? 'receivable' : 'payable'}
        title={due ? withValues('repair.owedByCustomer', { n: formatMoney(due) }) : owedToCustomer(credit)}
      />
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

function OnTheBench({ job, onOpen }: { job: RepairJob; onOpen: (sheet: Sheet) => void }) {
  const change = useShopMutation('POST', () => `/api/v1/repairs/${job.id}/status`)
  // The shop's own phone returns to stock immediately, because no customer has to collect it.
  const giveUp = () =>
    job.party_id ? onOpen('could not fix') : change.mutate({ status: 'returned_unrepaired' })
  // False if the phone is at a lab or could not be fixed. "Fixed" is then only a secondary button.
  const isNext = !job.at_lab && !job.unfixed
  const fixed = (
    <WithHelp help="repair.steps">
      <Button
        type="button"
        full
        variant={isNext ? 'primary' : 'secondary'}
        icon={<Check size={20} />}
        text="counter.markReady"
        onClick={() => onOpen('bill')}
      />
    </WithHelp>
  )
  return (
    <>
      {isNext ? (
        <BottomBar>
          <div className="flex-1">{fixed}</div>
        </BottomBar>
      ) : (
        fixed
      )}
      {/*
       * If there are only two buttons, the first is twice as wide. So "Could not fix" never moves, and nobody taps it by mistake.
       */}
      <div className="grid grid-cols-3 gap-2 [&>:first-child:nth-last-child(2)]:col-span-2">
        {changes
          .filter(({ status }) => status !== job.status || job.unfixed)
          .map(({ status, text }) => (
            <Button
              key={status}
              type="button"
              variant="secondary"
              size="sm"
              className="px-2!"
              text={text}
              loading={change.isPending}
              onClick={() => change.mutate({ status })}
            />
          ))}
        {!job.unfixed && (
          <Button
            type="button"
            variant="secondary"
            size="sm"
            className="px-2!"
            text="counter.cantFix"
            loading={change.isPending}
            onClick={giveUp}
          />
        )}
      </div>
      <ErrorNote error={change.error} />
    </>
  )
}

function UndoSheet({ job, onClose }: { job: RepairJob; onClose: () => void }) {
  const reopen = useShopMutation('POST', () => `/api/v1/repairs/${job.id}/reopen`)
  return (
    <ConfirmDelete
      open
      onClose={onClose}
      title="repair.undo.title"
      name={job.device_desc}
      hint={
        !job.party_id
          ? 'repair.undo.forShop'
          : job.status === 'delivered'
            ? 'repair.undo.forCustomer'
            : 'repair.undo.unrepaired'
      }
      reason
      onConfirm={(reason) => reopen.mutateAsync({ reason })}
    />
  )
}
