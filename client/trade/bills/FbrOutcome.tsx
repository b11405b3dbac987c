import { readAuthorityReason } from '../../../contract/trade/authority-reasons.ts'
import type { FbrSubmission } from '../../../contract/trade/tax-authority.ts'
import { Alert } from '../../foundation/kit/index.ts'
import { fill } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

const outcomes = {
  sent: {
    en: 'FBR has taken bill {{no}}.',
    roman: 'FBR ne bill {{no}} le liya.',
    ur: 'FBR نے بل {{no}} لے لیا۔',
  },
  rejected: {
    en: 'Tried again. FBR has not confirmed bill {{no}}: {{why}}',
    roman: 'Dobara koshish ki. FBR ne bill {{no}} ki tasdeeq nahi ki: {{why}}',
    ur: 'دوبارہ کوشش کی۔ FBR نے بل {{no}} کی تصدیق نہیں کی: {{why}}',
  },
  pending: {
    en: 'Bill {{no}} has not reached FBR. While sending to FBR is on, it goes by itself.',
    roman: 'Bill {{no}} abhi FBR tak nahi pahuncha. FBR ko bhejna on ho to khud chala jayega.',
    ur: 'بل {{no}} ابھی FBR تک نہیں پہنچا۔ FBR کو بھیجنا آن ہو تو خود چلا جائے گا۔',
  },
}

/** What came of "Send again". Often the bill stands there with the same reason as before, as if nothing had been done. */
export function FbrOutcome({ submission }: { submission: FbrSubmission | undefined }) {
  const { pick } = useUiLanguage()
  if (!submission) return null
  const { status, invoice_no, last_error } = submission
  const text = fill(pick(outcomes[status]), { no: invoice_no, why: pick(readAuthorityReason(last_error)) })
  return (
    <Alert
      kind={status === 'sent' ? 'success' : status === 'rejected' ? 'error' : 'info'}
      text={{ en: text }}
    />
  )
}
