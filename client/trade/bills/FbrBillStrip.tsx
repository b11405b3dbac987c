import { readAuthorityReason } from '../../../contract/trade/authority-reasons.ts'
import type { FbrSubmission } from '../../../contract/trade/tax-authority.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatDate } from '../../foundation/format/index.ts'
import { Button, ErrorNote, Facts, Notice } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { DoneInIris, doneInIris } from './DoneInIris.tsx'
import { FbrOutcome } from './FbrOutcome.tsx'

/** The service takes no bill back. An edited bill is filed as a new one, so its tax would count twice. */
const stillFiled = {
  en: 'This bill no longer counts here, but FBR still has it. Put it right in IRIS.',
  roman: 'Yeh bill yahan khatam ho chuka hai, magar FBR ke paas abhi darj hai. Isay IRIS mein theek karein.',
  ur: 'یہ بل یہاں ختم ہو چکا ہے، مگر FBR کے پاس ابھی درج ہے۔ اسے IRIS میں ٹھیک کریں۔',
}

/** Also where a return was undone after somebody had put the bill right. */
const stillAsItWas = {
  en: 'What is sold of this bill has changed, but FBR still has it as it was. Put it right in IRIS.',
  roman:
    'Is bill ka bika hua maal badal chuka hai, magar FBR ke paas bill abhi pehle jaisa darj hai. Isay IRIS mein theek karein.',
  ur: 'اس بل کا بکا ہوا مال بدل چکا ہے، مگر FBR کے پاس بل ابھی پہلے جیسا درج ہے۔ اسے IRIS میں ٹھیک کریں۔',
}

/** It may have turned the bill down, or never have answered: the reason stands behind it. */
const notConfirmed = {
  en: 'FBR has not confirmed this bill',
  roman: 'FBR ne is bill ki tasdeeq nahi ki',
  ur: 'FBR نے اس بل کی تصدیق نہیں کی',
}

/** The owner may have switched it off since. */
const onItsWay = {
  en: 'Not at FBR yet. While sending to FBR is on, it goes by itself.',
  roman: 'Abhi FBR ko nahi gaya. FBR ko bhejna on ho to khud chala jayega.',
  ur: 'ابھی FBR کو نہیں گیا۔ FBR کو بھیجنا آن ہو تو خود چلا جائے گا۔',
}

/** Where a bill stands with the tax authority. A bill that does not go there has no strip. */
export function FbrBillStrip({ saleId, isVoid }: { saleId: string; isVoid: boolean }) {
  const { data: submission } = useShopQuery(`/api/v1/fbr/invoice/${saleId}`, {
    watchWhile: (answer) => answer?.status === 'pending',
  })
  const send = useShopMutation('POST', () => `/api/v1/fbr/submissions/${submission?.id}/send`)
  if (!submission) return null
  return (
    <>
      <Standing submission={submission} isVoid={isVoid} send={send} />
      <FbrOutcome submission={send.data} />
    </>
  )
}

interface StandingProps {
  submission: FbrSubmission
  isVoid: boolean
  send: { error: unknown; isPending: boolean; mutate: (body: Record<string, never>) => void }
}

function Standing({ submission, isVoid, send }: StandingProps) {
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
            <Facts>{[pick(doneInIris), corrected.by, formatDate(corrected.at)]}</Facts>
          </p>
        )}
        {to_correct && <p>{pick(isVoid ? stillFiled : stillAsItWas)}</p>}
        <DoneInIris submission={submission} />
      </Notice>
    )
  const isRejected = status === 'rejected'
  return (
    <Notice tone={isRejected ? 'payable' : 'plain'} testid="fbr-strip">
      <div className="flex flex-wrap items-center justify-between gap-2">
        <span className="min-w-48 flex-1 break-words">
          {pick(isRejected ? notConfirmed : onItsWay)}
          {isRejected && last_error && (
            <>
              : <bdi>{pick(readAuthorityReason(last_error))}</bdi>
            </>
          )}
        </span>
        <Button
          type="button"
          variant="secondary"
          size="sm"
          text="fbr.sendAgain"
          loading={send.isPending}
          onClick={() => send.mutate({})}
        />
        <DoneInIris submission={submission} />
      </div>
      <ErrorNote error={send.error} />
    </Notice>
  )
}
