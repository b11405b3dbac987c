import { useState } from 'react'
import { useSession } from '../connection/session.ts'
import { countUnsavedItems } from '../drafts.ts'
import { BottomSheet, Button, Text } from '../kit/index.ts'
import { withValues } from '../text/translator.ts'

/** Signs out. Asks first if phones of old stock would be lost. Put the returned `confirmation` into the page. */
export function useSignOut() {
  const logout = useSession((session) => session.logout)
  const [unsavedCount, setUnsavedCount] = useState(0)
  function signOut() {
    const count = countUnsavedItems()
    if (count) setUnsavedCount(count)
    else logout()
  }
  const confirmation = (
    <BottomSheet open={unsavedCount > 0} onClose={() => setUnsavedCount(0)} title="auth.logout">
      <div className="space-y-4">
        <Text text={withValues('opening.notSaved', { n: unsavedCount })} />
        <Button full variant="danger" text="auth.logout" onClick={logout} />
      </div>
    </BottomSheet>
  )
  return { signOut, confirmation }
}
