import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { Button, ErrorNote, Notice } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** The service takes no bill back. An edited bill is filed as a new one, so its tax would count twice. */
const stillFiled = {
  en: 'This bill no longer counts here, but FBR still has it. Put it right in IRIS.',
  roman: 'Yeh bill yahan khatam ho chuka hai, magar FBR ke paas abhi darj hai. Isay IRIS mein theek karein.',
  ur: 'یہ بل یہاں ختم ہو چکا ہے، مگر FBR کے پاس ابھی درج ہے۔ اسے IRIS میں ٹھیک کریں۔',
}

const stillFiledWhole = {
  en: 'Goods of this bill came back, but FBR still has it as it was. Put it right in IRIS.',
  roman:
    'Is bill ka maal wapas aa chuka hai, magar FBR ke paas bill abhi pehle jaisa darj hai. Isay IRIS mein theek karein.',
  ur: 'اس بل کا مال واپس آ چکا ہے، مگر FBR کے پاس بل ابھی پہلے جیسا درج ہے۔ اسے IRIS میں ٹھیک کریں۔',
}

/** It may have turned the bill down, or never have answered: the reason stands behind it. */
const notConfirmed = {
  en: 'FBR has not confirmed this bill',
  roman: 'FBR ne is bill ki tasdeeq nahi ki',
  ur: 'FBR نے اس بل کی تصدیق نہیں کی',
}

/** Where a bill stands with the tax authority. A bill that does not go there has no strip. */
export function FbrBillStrip({ saleId, isVoid }: { saleId: string; isVoid: boolean }) {
  const { pick } = useUiLanguage()
  const { data: submission } = useShopQuery(`/api/v1/fbr/invoice/${saleId}`, {
    watchWhile: (answer) => answer?.status === 'pending',
  })
  const send = useShopMutation('POST', () => `/api/v1/fbr/submissions/${submission?.id}/send`)
  if (!submission) return null
  const { status, fbr_invoice_no, last_error, to_correct } = submission
  if (status === 'sent')
    return (
      <Notice tone={to_correct ? 'gold' : 'ok'} help="fbr.billSent" testid="fbr-strip">
        {pick('fbr.billSent')}{' '}
        <b dir="ltr" className="number break-all">
          {fbr_invoice_no}
        </b>
        {to_correct && <p>{pick(isVoid ? stillFiled : stillFiledWhole)}</p>}
      </Notice>
    )
  const isRejected = status === 'rejected'
  return (
    <Notice tone={isRejected ? 'payable' : 'plain'} testid="fbr-strip">
      <div className="flex flex-wrap items-center justify-between gap-2">
        <span className="min-w-48 flex-1 break-words">
          {pick(isRejected ? notConfirmed : 'fbr.billWaiting')}
          {isRejected && last_error && (
            <>
              : <bdi>{last_error}</bdi>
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
      </div>
      <ErrorNote error={send.error} />
    </Notice>
  )
}
