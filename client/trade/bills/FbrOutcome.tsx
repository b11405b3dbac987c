import { translateAuthorityReason } from '../../../contract/trade/authority-reasons.ts'
import type { FbrSubmission } from '../../../contract/trade/tax-authority.ts'
import { Alert } from '../../foundation/kit/index.ts'
import { fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** How many milliseconds the screen waits after "Send again". The server itself waits up to a minute for the tax authority. */
export const fbrTimeout = 75_000

/** Shows the result of "Send again". */
export function FbrOutcome({ submission }: { submission: FbrSubmission | undefined }) {
  const { pick } = useUiLanguage()
  if (!submission) return null
  const { status, invoice_no, last_error } = submission
  const text = fillIn(pick(`fbr.outcome.${status}`), {
    no: invoice_no,
    why: pick(translateAuthorityReason(last_error)),
  })
  return (
    <Alert
      kind={status === 'sent' ? 'success' : status === 'rejected' ? 'error' : 'info'}
      text={{ en: text }}
    />
  )
}
