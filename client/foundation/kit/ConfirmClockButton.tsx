import { useMutation } from '@tanstack/react-query'
import { apiPost } from '../connection/requests.ts'
import { useSession } from '../connection/session.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { Button } from './Button.tsx'

/**
 * Lets the owner confirm that the server's clock is right. Without this, an entry with a date in the future would block the shop,
 * because the server saves nothing while its clock is behind the last entry.
 */
export function ConfirmClockButton() {
  const { pick } = useUiLanguage()
  const isOwner = useSession(({ me }) => me?.user.role === 'owner')
  const trust = useMutation({ mutationFn: () => apiPost('/api/v1/shops/current/clock') })
  if (!isOwner) return null
  if (trust.isSuccess) return <p className="mt-2 font-semibold">{pick('fault.saveAgain')}</p>
  return (
    <Button
      type="button"
      size="sm"
      variant="secondary"
      className="mt-3"
      text="fault.clockIsRight"
      loading={trust.isPending}
      onClick={() => trust.mutate()}
    />
  )
}
