import { onPageVisible } from '../today.ts'
import { apiGet } from './requests.ts'
import { initialShopId, useSession } from './session.ts'

/** Reads the user's own record when the app starts, when he returns to the page, and when he switches shops. */
export function keepMeFresh() {
  void refreshMe()
  onPageVisible(() => void refreshMe())
  useSession.subscribe((now, before) => {
    const onlySwitched = now.activeShopId !== before.activeShopId && now.me === before.me
    if (onlySwitched) void refreshMe()
  })
}

/** Loads the record of the signed-in user and his shops again. If that fails, the old record stays. */
export async function refreshMe() {
  const asked = useSession.getState()
  if (!asked.accessToken) return
  const me = await apiGet('/api/v1/me').catch(() => null)
  const now = useSession.getState()
  // Ignore the answer if the user or the shop has changed since the request.
  if (!me || now.me !== asked.me || now.activeShopId !== asked.activeShopId) return
  now.setMe(me)
  if (!me.shops.some(({ id }) => id === now.activeShopId)) now.setActiveShop(initialShopId(me))
}
