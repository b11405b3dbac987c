import { ClipboardCheck, Clock } from 'lucide-react'
import { useId, useState } from 'react'
import type { TallyAccess } from '../../../contract/stock/shelf.ts'
import { waitForRefresh } from '../../foundation/connection/queries.ts'
import { useTallyAccessQuery } from '../../foundation/connection/reads.ts'
import { apiPost } from '../../foundation/connection/requests.ts'
import { formatDateTime } from '../../foundation/format/index.ts'
import {
  Button,
  Card,
  ErrorNote,
  HelpButton,
  LabelledByContext,
  LoadState,
  Notice,
  Section,
  Text,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { PrintButtons } from '../list/PrintButtons.tsx'

/** Prints the list for counting the stock by hand. Staff get a copy without prices, and only after the owner has allowed it. */
export function TallyCard() {
  const { data: access, error, refetch } = useTallyAccessQuery()
  const actions = useTallyActions()
  // Owners and managers are allowed without a request, so their `status` is `null`.
  const hasFullAccess = access?.allowed && access.status === null
  return (
    <Card
      addsTitleToButtonNames
      title="tally.title"
      help="tally.sheet"
      hint={!access || hasFullAccess ? 'tally.hint' : 'tally.staffHint'}
      icon={<ClipboardCheck size={22} />}
      tone="stock"
      testid="tally-card"
    >
      {!access && error && <LoadState error={error} retry={refetch} />}
      {access &&
        (hasFullAccess ? (
          <OwnerTallyControls access={access} actions={actions} />
        ) : (
          <StaffTallyControls access={access} actions={actions} />
        ))}
      <ErrorNote error={actions.error} />
    </Card>
  )
}

function useTallyActions() {
  const [runningActions, setRunningActions] = useState<string[]>([])
  const [error, setError] = useState<unknown>()
  /** Returns the props of a button that sends a request and shows that the request is running. */
  const createButtonProps = (name: string, sendRequest: () => Promise<unknown>) => ({
    loading: runningActions.includes(name),
    async onClick() {
      setError(undefined)
      setRunningActions((names) => [...names, name])
      await sendRequest().then(waitForRefresh, setError)
      setRunningActions((names) => names.filter((runningName) => runningName !== name))
    },
  })
  return {
    error,
    accessRequestButtonProps: () =>
      createButtonProps('ask', () => apiPost('/api/v1/staff-access/stock_tally/request', {})),
    decisionButtonProps: (id: string, decision: 'approve' | 'reject' | 'revoke') =>
      createButtonProps(`${id} ${decision}`, () =>
        apiPost(`/api/v1/staff-access/requests/${id}/${decision}`, {}),
      ),
  }
}

interface TallyControlsProps {
  access: TallyAccess
  actions: ReturnType<typeof useTallyActions>
}

function OwnerTallyControls({ access: { requests }, actions: { decisionButtonProps } }: TallyControlsProps) {
  const { pick, cls } = useUiLanguage()
  const staffCopyId = useId()
  return (
    <>
      <TallyPrintButtons testid="tally-print" />
      <div className="space-y-2 rounded-control bg-ground p-3">
        <div className="flex items-center gap-1">
          <span id={staffCopyId}>
            <Text text="tally.staffCopy" bold />
          </span>
          <HelpButton term="tally.staff" size="sm" />
        </div>
        <Text text="tally.staffCopyHint" size="sm" tone="muted" />
        <LabelledByContext value={staffCopyId}>
          <TallyPrintButtons isStaffCopy testid="tally-print-staff" />
        </LabelledByContext>
      </div>
      {requests.length > 0 && (
        <Section title="tally.requests">
          {requests.map(({ id, name, status, requested_at, decided_at }) => (
            <div key={id} className="flex flex-wrap items-center gap-2">
              <div className="min-w-40 flex-1">
                <bdi id={id} className="font-semibold">
                  {name || '—'}
                </bdi>
                <div className={`text-muted ${cls('sm')}`}>
                  {pick(status === 'pending' ? 'tally.asked' : 'tally.allowedSince')}{' '}
                  <span className="number">
                    {formatDateTime(status === 'pending' ? requested_at : decided_at)}
                  </span>
                </div>
              </div>
              <LabelledByContext value={id}>
                {status === 'pending' ? (
                  <div className="flex gap-2">
                    <Button size="md" text="tally.approve" {...decisionButtonProps(id, 'approve')} />
                    <Button
                      size="md"
                      variant="secondary"
                      text="tally.reject"
                      {...decisionButtonProps(id, 'reject')}
                    />
                  </div>
                ) : (
                  <Button
                    size="md"
                    variant="secondary"
                    text="tally.revoke"
                    {...decisionButtonProps(id, 'revoke')}
                  />
                )}
              </LabelledByContext>
            </div>
          ))}
        </Section>
      )}
    </>
  )
}

function StaffTallyControls({ access: { allowed, status }, actions }: TallyControlsProps) {
  if (allowed) return <TallyPrintButtons isStaffCopy testid="tally-print-staff" />
  if (status === 'pending') return <Notice title="tally.waiting" icon={<Clock size={20} />} />
  return (
    <>
      {(status === 'rejected' || status === 'revoked') && <Notice tone="payable" title={`tally.${status}`} />}
      <Button full text="tally.ask" {...actions.accessRequestButtonProps()} />
    </>
  )
}

const TallyPrintButtons = ({ isStaffCopy = false, testid }: { isStaffCopy?: boolean; testid: string }) =>
  isStaffCopy ? (
    <PrintButtons
      path="/api/v1/exports/stock-tally?staff=true"
      fileName="stock-tally-staff"
      testid={testid}
    />
  ) : (
    <PrintButtons isMainButton path="/api/v1/exports/stock-tally" fileName="stock-tally" testid={testid} />
  )
