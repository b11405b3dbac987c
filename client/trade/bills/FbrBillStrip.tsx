import { translateAuthorityReason } from '../../../contract/trade/authority-reasons.ts'
import type { FbrSubmission } from '../../../contract/trade/tax-authority.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { Button, ErrorNote, Notice } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** How many milliseconds the screen waits after "Send again". The server itself waits up to a minute for the tax authority. */
export const fbrTimeout = 75_000

/** Shows whether the tax authority has accepted a bill. Bills that aren't sent there show nothing. */
export function FbrBillStrip({ saleId }: { saleId: string }) {
  const { data: submission } = useShopQuery(`/api/v1/fbr/invoice/${saleId}`, {
    pollWhile: (answer) => answer?.status === 'pending',
  })
  const sendMutation = useShopMutation('POST', () => `/api/v1/fbr/submissions/${submission?.id}/send`, {
    timeout: fbrTimeout,
  })
  if (!submission) return null
  return <SubmissionStatus submission={submission} sendMutation={sendMutation} />
}

interface SubmissionStatusProps {
  submission: FbrSubmission
  sendMutation: { error: unknown; isPending: boolean; mutate: (body: Record<string, never>) => void }
}

function SubmissionStatus({ submission, sendMutation }: SubmissionStatusProps) {
  const { pick } = useUiLanguage()
  const {
    status,
    fbr_invoice_no,
    last_error,
    may_be_filed: isPossiblyFiled,
    has_changed: hasAmountChanged,
  } = submission
  if (status === 'sent')
    return (
      <Notice tone={hasAmountChanged ? 'gold' : 'ok'} help="fbr.billSent" testid="fbr-strip">
        {pick('fbr.billSent')}{' '}
        <b dir="ltr" className="number break-all">
          {/* If a user has entered the bill by hand in IRIS, the authority's portal, only IRIS knows its number. */}
          {fbr_invoice_no || 'IRIS'}
        </b>
        {hasAmountChanged && <p>{pick('fbr.changed')}</p>}
      </Notice>
    )
  const isRejected = status === 'rejected'
  return (
    <Notice tone={isRejected ? 'payable' : 'plain'} testid="fbr-strip">
      <div className="flex flex-wrap items-center justify-between gap-2">
        {/* If the bill may already be filed, don't call it rejected or waiting: show only the reason. */}
        <span className="min-w-48 flex-1 break-words">
          {!isPossiblyFiled && pick(isRejected ? 'fbr.billRejected' : 'fbr.billWaiting')}
          {isRejected && last_error && (
            <>
              {!isPossiblyFiled && ': '}
              <bdi>{pick(translateAuthorityReason(last_error))}</bdi>
            </>
          )}
        </span>
        <SendAgainButton
          submission={submission}
          loading={sendMutation.isPending}
          onClick={() => sendMutation.mutate({})}
        />
      </div>
      <ErrorNote error={sendMutation.error} />
    </Notice>
  )
}

interface SendAgainProps {
  submission: FbrSubmission
  loading: boolean
  onClick: () => void
}

/** Sends a bill to the tax authority once more. The text says if the user must first make sure that it isn't filed there yet. */
export const SendAgainButton = ({ submission, ...props }: SendAgainProps) => (
  <Button
    {...props}
    type="button"
    variant="secondary"
    size="sm"
    text={submission.may_be_filed ? 'fbr.sendUnfiled' : 'fbr.sendAgain'}
  />
)
