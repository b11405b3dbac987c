import { useState } from 'react'
import type { FbrSubmission } from '../../../contract/trade/tax-authority.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { BottomSheet, Button, Form, SaveButton, Text } from '../../foundation/kit/index.ts'

/**
 * Lets an owner or manager confirm that he has corrected a bill in the tax authority's portal. The app can't read that portal.
 */
export function MarkCorrectedInIris({ submission }: { submission: FbrSubmission }) {
  const { id, invoice_no, fbr_invoice_no, status, corrected, to_correct } = submission
  const [isConfirming, setConfirming] = useState(false)
  const markMutation = useShopMutation('POST', () => `/api/v1/fbr/submissions/${id}/corrected`)
  if (!useIsOwnerOrManager() || !(to_correct || (status === 'rejected' && !corrected))) return null
  return (
    <>
      <Button
        type="button"
        variant="secondary"
        size="sm"
        text="fbr.iris.done"
        onClick={() => setConfirming(true)}
      />
      <BottomSheet open={isConfirming} onClose={() => setConfirming(false)} title="fbr.iris.done">
        <Form onSubmit={() => markMutation.mutate({}, { onSuccess: () => setConfirming(false) })}>
          <b dir="ltr" className="number text-lg break-all">
            {[invoice_no, fbr_invoice_no].filter(Boolean).join(' · ')}
          </b>
          <Text text="fbr.iris.hint" tone="muted" />
          <SaveButton mutation={markMutation} text="fbr.iris.done" />
        </Form>
      </BottomSheet>
    </>
  )
}
