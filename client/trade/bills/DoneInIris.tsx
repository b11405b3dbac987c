import { useState } from 'react'
import type { FbrSubmission } from '../../../contract/trade/tax-authority.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { BottomSheet, Button, Form, SaveButton, Text } from '../../foundation/kit/index.ts'

export const doneInIris = { en: 'Done in IRIS', roman: 'IRIS mein ho gaya', ur: 'IRIS میں ہو گیا' }

const hint = {
  en: 'First put it right in IRIS, or see there that nothing is left to do. Then this bill leaves the owner’s list, and is not sent to FBR again.',
  roman:
    'Pehle isay IRIS mein theek karein, ya wahan dekh lein ke kuch karna baqi nahi. Phir yeh bill maalik ki list se nikal jata hai, aur FBR ko dobara nahi bheja jata.',
  ur: 'پہلے اسے IRIS میں ٹھیک کریں، یا وہاں دیکھ لیں کہ کچھ کرنا باقی نہیں۔ پھر یہ بل مالک کی فہرست سے نکل جاتا ہے، اور FBR کو دوبارہ نہیں بھیجا جاتا۔',
}

/** The app can't look into the authority's portal: an owner or manager says that a bill is in order there. */
export function DoneInIris({ submission }: { submission: FbrSubmission }) {
  const { id, invoice_no, fbr_invoice_no, status, corrected, to_correct } = submission
  const [isAsking, setAsking] = useState(false)
  const mark = useShopMutation('POST', () => `/api/v1/fbr/submissions/${id}/corrected`)
  if (!useIsOwnerOrManager() || !(to_correct || (status === 'rejected' && !corrected))) return null
  return (
    <>
      <Button type="button" variant="secondary" size="sm" text={doneInIris} onClick={() => setAsking(true)} />
      <BottomSheet open={isAsking} onClose={() => setAsking(false)} title={doneInIris}>
        <Form onSubmit={() => mark.mutate({}, { onSuccess: () => setAsking(false) })}>
          <b dir="ltr" className="number text-lg break-all">
            {[invoice_no, fbr_invoice_no].filter(Boolean).join(' · ')}
          </b>
          <Text text={hint} tone="muted" />
          <SaveButton write={mark} text={doneInIris} />
        </Form>
      </BottomSheet>
    </>
  )
}
