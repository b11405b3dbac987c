import { X } from 'lucide-react'
import { Alert, IconButton } from '../kit/index.ts'
import { fillIn } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { isRetryable } from './entries.ts'
import { clearLateErrors, type LateError, useLateErrors } from './lateResults.ts'

/** Tells which entries were not saved after their forms had been closed. */
export function LateErrors() {
  const { pick, ur } = useUiLanguage()
  const { errors } = useLateErrors()
  if (!errors.length) return null
  function describe({ label, error }: LateError) {
    const why = ur ? error.messageUr : error.messageEn
    // Without an answer, the entry may have been saved.
    if (isRetryable(error)) return [label, why].filter(Boolean).join(': ')
    return label
      ? fillIn(pick('offline.refusedLate'), { what: label, why })
      : fillIn(pick('offline.refusedChange'), { why })
  }
  return (
    <div className="no-print flex items-center">
      <div className="flex-1">
        <Alert text={{ en: errors.map(describe).join(' ') }} />
      </div>
      <IconButton icon={<X size={18} />} label="common.close" onClick={clearLateErrors} />
    </div>
  )
}
