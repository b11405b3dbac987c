import { useState } from 'react'
import { useOnline } from '../connection/online.ts'
import { useSession } from '../connection/session.ts'
import { countUnsavedItems } from '../drafts.ts'
import { BottomSheet, Button, Text } from '../kit/index.ts'
import { withValues } from '../text/translator.ts'

/**
 * Signs out. Asks first if entries of old stock that aren't saved yet would be lost, or if nobody could sign in again because
 * there is no internet. Put the returned `confirmation` into the page.
 */
export function useSignOut() {
  const logout = useSession((session) => session.logout)
  const isOnline = useOnline()
  const [isConfirming, setConfirming] = useState(false)
  const unsavedCount = isConfirming ? countUnsavedItems() : 0
  const signOut = () => (isOnline && !countUnsavedItems() ? logout() : setConfirming(true))
  const confirmation = (
    <BottomSheet open={isConfirming} onClose={() => setConfirming(false)} title="auth.logout">
      <div className="space-y-4">
        {!isOnline && <Text text="auth.logoutOffline" />}
        {unsavedCount > 0 && <Text text={withValues('opening.notSaved', { n: unsavedCount })} />}
        <Button full variant="danger" text="auth.logout" onClick={logout} />
      </div>
    </BottomSheet>
  )
  return { signOut, confirmation }
}
