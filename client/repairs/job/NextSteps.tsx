import { Check, HandHelping } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { RepairJob } from '../../../contract/repairs/jobs.ts'
import { stageOf } from '../../../contract/repairs/values.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { Button, ErrorNote, WithHelp } from '../../foundation/kit/index.ts'
import { BillSheet } from './BillSheet.tsx'
import { GiveBackSheet, handOverText } from './GiveBackSheet.tsx'

const changes = [
  { status: 'in_progress', text: 'counter.startFix' },
  { status: 'waiting_parts', text: 'counter.waitParts' },
  { status: 'returned_unrepaired', text: 'counter.cantFix' },
] as const

/** What can be done with a job at its stage. The children stand between the work and the giving back. */
export function NextSteps({ job, children }: { job: RepairJob; children: ReactNode }) {
  const isTechnician = useSession(({ me }) => me?.user.role === 'technician')
  const [sheet, setSheet] = useState<'bill' | 'bill first' | 'give back' | null>(null)
  const change = useShopMutation('POST', () => `/api/v1/repairs/${job.id}/status`)
  const stage = stageOf(job.status)
  const close = () => setSheet(null)
  // A phone that a lab has fixed is ready without a bill, and would leave for free.
  const lacksBill = job.party_id !== null && job.total === 0 && job.estimate > 0
  return (
    <>
      {(stage === 'take' || stage === 'fix') && (
        <>
          <WithHelp help="repair.steps">
            <Button
              type="button"
              full
              // What a phone at a lab waits for is its way back.
              variant={job.at_lab ? 'secondary' : 'primary'}
              icon={<Check size={20} />}
              text="counter.markReady"
              onClick={() => setSheet('bill')}
            />
          </WithHelp>
          {/* "Could not fix" closes the job for good: it must not slide under the thumb that has just tapped its neighbour. */}
          <div className="grid grid-cols-3 gap-2 [&>:first-child:nth-last-child(2)]:col-span-2">
            {changes
              .filter(({ status }) => status !== job.status)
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
          </div>
          <ErrorNote error={change.error} />
        </>
      )}
      {children}
      {stage === 'ready' && !isTechnician && (
        <>
          <Button
            type="button"
            full
            icon={<HandHelping size={20} />}
            text={handOverText(job)}
            onClick={() => setSheet(lacksBill ? 'bill first' : 'give back')}
          />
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
      {sheet === 'bill' && <BillSheet job={job} onClose={close} onSaved={close} />}
      {sheet === 'bill first' && (
        <BillSheet job={job} onClose={close} onSaved={() => setSheet('give back')} />
      )}
      {sheet === 'give back' && <GiveBackSheet job={job} onClose={close} />}
    </>
  )
}
