import { X } from 'lucide-react'
import { Alert, IconButton } from '../kit/index.ts'
import { fillIn } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { hasErrorNotice, type UnseenEntry, useOutbox } from './outbox.ts'
import { useSession } from './session.ts'

/**
 * Shows why entries were not saved, if the user had closed their forms before the error came. Entries that can wait on this device
 * are in the waiting list instead.
 */
export function UnseenErrors() {
  const { pick, ur } = useUiLanguage()
  const userId = useSession(({ me }) => me?.user.id)
  const { entries, remove } = useOutbox()
  // The next user of this device must not see the names and amounts in these messages.
  const failedEntries = entries.filter((entry) => hasErrorNotice(entry) && entry.userId === userId)
  if (!failedEntries.length) return null
  function describeFailure({ label, error, errorUr, refusal }: UnseenEntry) {
    const reason = (ur && errorUr) || error!
    // Without an answer, the entry may have been saved.
    if (!refusal) return [label, reason].filter(Boolean).join(': ')
    return label
      ? fillIn(pick('offline.refusedLate'), { what: label, why: reason })
      : fillIn(pick('offline.refusedChange'), { why: reason })
  }
  return (
    <div className="no-print flex items-center">
      <div className="flex-1">
        <Alert text={{ en: failedEntries.map(describeFailure).join(' ') }} />
      </div>
      <IconButton
        icon={<X size={18} />}
        label="common.close"
        onClick={() => {
          // `false`: if the user types such an entry again, still recognize it, because it may have been saved.
          for (const { id } of failedEntries) remove(id, false)
        }}
      />
    </div>
  )
}
