import { translateAuthorityReason } from '../../../contract/trade/authority-reasons.ts'
import type { FbrSubmission } from '../../../contract/trade/tax-authority.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatDate } from '../../foundation/format/index.ts'
import { Button, ErrorNote, Facts, Notice } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { FbrOutcome, fbrTimeout } from './FbrOutcome.tsx'
import { MarkCorrectedInIris } from './MarkCorrectedInIris.tsx'

/** Shows whether the tax authority has accepted a bill. Bills that aren't sent there show nothing. */
export function FbrBillStrip({ saleId, isVoid }: { saleId: string; isVoid: boolean }) {
  const { data: submission } = useShopQuery(`/api/v1/fbr/invoice/${saleId}`, {
    pollWhile: (answer) => answer?.status === 'pending',
  })
  const sendMutation = useShopMutation('POST', () => `/api/v1/fbr/submissions/${submission?.id}/send`, {
    timeout: fbrTimeout,
  })
  if (!submission) return null
  return (
    <>
      <SubmissionStatus submission={submission} isVoid={isVoid} sendMutation={sendMutation} />
      <FbrOutcome submission={sendMutation.data} />
    </>
  )
}

interface SubmissionStatusProps {
  submission: FbrSubmission
  isVoid: boolean
  sendMutation: { error: unknown; isPending: boolean; mutate: (body: Record<string, never>) => void }
}

function SubmissionStatus({ submission, isVoid, sendMutation }: SubmissionStatusProps) {
  const { pick } = useUiLanguage()
  const { status, fbr_invoice_no, last_error, to_correct, corrected } = submission
  if (status === 'sent' || corrected)
    return (
      <Notice tone={to_correct ? 'gold' : 'ok'} help="fbr.billSent" testid="fbr-strip">
        {fbr_invoice_no && (
          <>
            {pick('fbr.billSent')}{' '}
            <b dir="ltr" className="number break-all">
              {fbr_invoice_no}
            </b>
          </>
        )}
        {corrected && (
          <p>
            <Facts>{[pick('fbr.iris.done'), corrected.by, formatDate(corrected.at)]}</Facts>
          </p>
        )}
        {to_correct && <p>{pick(isVoid ? 'fbr.stillFiled' : 'fbr.stillAsItWas')}</p>}
        <MarkCorrectedInIris submission={submission} />
      </Notice>
    )
  const isRejected = status === 'rejected'
  return (
    <Notice tone={isRejected ? 'payable' : 'plain'} testid="fbr-strip">
      <div className="flex flex-wrap items-center justify-between gap-2">
        <span className="min-w-48 flex-1 break-words">
          {pick(isRejected ? 'fbr.billNotConfirmed' : 'fbr.billOnItsWay')}
          {isRejected && last_error && (
            <>
              : <bdi>{pick(translateAuthorityReason(last_error))}</bdi>
            </>
          )}
        </span>
        <Button
          type="button"
          variant="secondary"
          size="sm"
          text="fbr.sendAgain"
          loading={sendMutation.isPending}
          onClick={() => sendMutation.mutate({})}
        />
        <MarkCorrectedInIris submission={submission} />
      </div>
      <ErrorNote error={sendMutation.error} />
    </Notice>
  )
}
