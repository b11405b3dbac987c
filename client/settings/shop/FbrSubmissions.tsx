import { translateAuthorityReason } from '../../../contract/trade/authority-reasons.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatDate } from '../../foundation/format/index.ts'
import { Button, DotSeparated, ErrorNote, HelpButton, LoadState } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { fbrTimeout, SendAgainButton } from '../../trade/bills/FbrBillStrip.tsx'
import { useScrollIfLinked } from './SettingsCard.tsx'

/**
 * Shows how many bills the tax authority has received, all bills that need attention, and the newest of those that are waiting.
 */
export function FbrSubmissions() {
  const { pick, cls } = useUiLanguage()
  const { data, error, refetch } = useShopQuery('/api/v1/fbr/submissions?limit=30', {
    pollWhile: (answer) => Boolean(answer?.counts.pending),
  })
  const sendOne = useShopMutation('POST', (id: string) => `/api/v1/fbr/submissions/${id}/send`, {
    body: () => ({}),
    timeout: fbrTimeout,
  })
  const sendAll = useShopMutation('POST', () => '/api/v1/fbr/send-pending')
  useScrollIfLinked('fbr-status', Boolean(data))
  if (!data) return error && <LoadState error={error} retry={refetch} />
  const { sent, pending, rejected } = data.counts
  if (!sent && !pending && !rejected) return null
  return (
    <div data-testid="fbr-status" className={`space-y-3 rounded-control bg-ground p-3 ${cls('md')}`}>
      <div className="flex flex-wrap items-center gap-x-4 font-semibold">
        <span>
          {pick('fbr.sent')}: {sent}
        </span>
        <span>
          {pick('fbr.waiting')}: {pending}
        </span>
        <span className={rejected ? 'text-payable' : ''}>
          {pick('fbr.rejected')}: {rejected}
        </span>
        <HelpButton term="fbr.status" size="sm" />
      </div>
      {data.rows
        .filter(({ status }) => status !== 'sent')
        .map((submission) => {
          const { id, invoice_no, created_at, status, last_error, may_be_filed } = submission
          return (
            <div key={id} className="flex items-center gap-3 border-t border-line pt-3">
              <div className="min-w-0 flex-1 break-words">
                <b dir="ltr" className="number">
                  {invoice_no} · <span className="whitespace-nowrap">{formatDate(created_at)}</span>
                </b>
                <p className={status === 'rejected' ? 'text-payable' : 'text-muted'}>
                  <DotSeparated>
                    {!may_be_filed && pick(status === 'rejected' ? 'fbr.rejected' : 'fbr.waiting')}
                    {pick(translateAuthorityReason(last_error))}
                  </DotSeparated>
                </p>
              </div>
              <SendAgainButton
                submission={submission}
                loading={sendOne.isPending}
                onClick={() => sendOne.mutate(id)}
              />
            </div>
          )
        })}
      <ErrorNote error={sendOne.error ?? sendAll.error} />
      {pending > 0 && (
        <Button
          type="button"
          full
          variant="secondary"
          size="md"
          text="fbr.sendNow"
          loading={sendAll.isPending}
          onClick={() => sendAll.mutate({})}
        />
      )}
    </div>
  )
}
