import { useMutation } from '@tanstack/react-query'
import { apiPost } from '../connection/requests.ts'
import { useSession } from '../connection/session.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { Button } from './Button.tsx'

/**
 * The server refuses writes while its clock is behind the last saved entry. With this button, the owner confirms that the clock
 * is right, and that the entry has a wrong time.
 */
export function ConfirmClockButton() {
  const { pick } = useUiLanguage()
  const isOwner = useSession(({ me }) => me?.user.role === 'owner')
  const confirmMutation = useMutation({ mutationFn: () => apiPost('/api/v1/shops/current/clock') })
  if (!isOwner) return null
  if (confirmMutation.isSuccess) return <p className="mt-2 font-semibold">{pick('fault.saveAgain')}</p>
  return (
    <Button
      type="button"
      size="sm"
      variant="secondary"
      className="mt-3"
      text="fault.clockIsRight"
      loading={confirmMutation.isPending}
      onClick={() => confirmMutation.mutate()}
    />
  )
}
