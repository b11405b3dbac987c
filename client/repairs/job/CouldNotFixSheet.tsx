import type { RepairJob } from '../../../contract/repairs/jobs.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { BottomSheet, Button, ErrorNote, Notice, Text } from '../../foundation/kit/index.ts'
import { inWordsOfShop } from '../../foundation/text/goodsWords.ts'
import { above, owedToCustomer } from './BillCard.tsx'

/** The work is given up. The job ends when its owner has the phone back: now, or when he fetches it. */
export function CouldNotFixSheet({ job, onClose }: { job: RepairJob; onClose: () => void }) {
  const change = useShopMutation('POST', () => `/api/v1/repairs/${job.id}/status`)
  const giveBack = (still_here: boolean) =>
    change.mutate({ status: 'returned_unrepaired', still_here }, { onSuccess: onClose })
  // An advance pays first what he owes on other bills.
  const owed = above(job.advance + job.khata, 0)
  return (
    <BottomSheet open onClose={onClose} title="counter.cantFix">
      <div className="space-y-4">
        <Text text={inWordsOfShop(takesItNow)} bold />
        {job.advance > 0 && owed > 0 && <Notice title={owedToCustomer(owed)} />}
        <ErrorNote error={change.error} />
        <Button type="button" full text={yesNow} loading={change.isPending} onClick={() => giveBack(false)} />
        {!job.unfixed && (
          <>
            <Button
              type="button"
              full
              variant="secondary"
              text={fetchesLater}
              loading={change.isPending}
              onClick={() => giveBack(true)}
            />
            <Text
              text={inWordsOfShop(job.party_phone ? staysOpenWithMessage : staysOpen)}
              size="sm"
              tone="muted"
            />
          </>
        )}
      </div>
    </BottomSheet>
  )
}

const takesItNow = {
  en: 'Is the customer taking his phone now?',
  roman: 'Kya gahak apna phone abhi le ja raha hai?',
  ur: 'کیا گاہک اپنا موبائل ابھی لے جا رہا ہے؟',
}
const yesNow = {
  en: 'Yes, he has it back',
  roman: 'Ji, us ne wapas le liya',
  ur: 'جی، اس نے واپس لے لیا',
}
const fetchesLater = {
  en: 'No, he will fetch it',
  roman: 'Nahi, baad mein le jayega',
  ur: 'نہیں، بعد میں لے جائے گا',
}
const staysOpen = {
  en: 'Then the repair stays open until he has it back.',
  roman: 'Phir repair tab tak khuli rahegi jab tak woh apna phone le na jaye.',
  ur: 'پھر مرمت تب تک کھلی رہے گی جب تک وہ اپنا موبائل لے نہ جائے۔',
}
/** Without his number none can be. */
const staysOpenWithMessage = {
  en: 'Then the repair stays open, and a message is written that asks him to fetch the phone.',
  roman: 'Phir repair khuli rahegi, aur us ke liye phone le jane ka paighaam ban jayega.',
  ur: 'پھر مرمت کھلی رہے گی، اور اس کے لیے موبائل لے جانے کا پیغام بن جائے گا۔',
}
