import { onPageVisible } from '../today.ts'
import { apiGet } from './requests.ts'
import { initialShopId, useSession } from './session.ts'

/** Reads the user's own record when the app starts, when he returns to the page, and when he switches shops. */
export function autoRefreshMe() {
  void refreshMe()
  onPageVisible(() => void refreshMe())
  useSession.subscribe((session, previousSession) => {
    const hasOnlyShopChanged =
      session.activeShopId !== previousSession.activeShopId && session.me === previousSession.me
    if (hasOnlyShopChanged) void refreshMe()
  })
}

/** Loads the record of the signed-in user and his shops again. If that fails, the old record stays. */
export async function refreshMe() {
  const initialSession = useSession.getState()
  if (!initialSession.accessToken) return
  const me = await apiGet('/api/v1/me').catch(() => null)
  const latestSession = useSession.getState()
  // Ignore the answer if the user or the shop has changed since the request.
  if (
    !me ||
    latestSession.me !== initialSession.me ||
    latestSession.activeShopId !== initialSession.activeShopId
  )
    return
  latestSession.setMe(me)
  if (!me.shops.some(({ id }) => id === latestSession.activeShopId))
    latestSession.setActiveShop(initialShopId(me))
}
