import { X } from 'lucide-react'
import { Alert, IconButton } from '../kit/index.ts'
import { fillIn } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { isRetryable } from './entries.ts'
import { clearUnseenErrors, type UnseenError, useUnseenErrors } from './unseenErrors.ts'

/** Tells which entries were not saved after their forms had been closed. */
export function UnseenErrors() {
  const { pick, ur } = useUiLanguage()
  const { errors } = useUnseenErrors()
  if (!errors.length) return null
  function describe({ label, error }: UnseenError) {
    const reason = ur ? error.messageUr : error.messageEn
    // Without an answer, the entry may have been saved.
    if (isRetryable(error)) return [label, reason].filter(Boolean).join(': ')
    return label
      ? fillIn(pick('offline.refusedLate'), { what: label, why: reason })
      : fillIn(pick('offline.refusedChange'), { why: reason })
  }
  return (
    <div className="no-print flex items-center">
      <div className="flex-1">
        <Alert text={{ en: errors.map(describe).join(' ') }} />
      </div>
      <IconButton icon={<X size={18} />} label="common.close" onClick={clearUnseenErrors} />
    </div>
  )
}
